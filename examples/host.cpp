/*
 * Connects a command-line program to the encoder library: options become settings, coded chunks go
 * to a file, and messages go to standard error. run_program wraps a host's whole work and turns a
 * thrown Failure into a printed line and exit code 1. Inside it, the arguments are parsed, files
 * opened, fields applied to the settings, and the encoder started on a FileStream whose callbacks
 * the library then calls. Those callbacks can't throw to the host, so they record a failed write
 * in the stream, and check() or close() reports it later. Message state is global because the
 * library's printers take no context.
 */
#include "host.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <csignal>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <utility>

#include "h264outvideo/settings_fields.h"

namespace {

constexpr char kCommonUsage[] =
    "  --set FIELD=VALUE   change a field of the settings; FIELD[N] for one element of a list\n"
    "  --performance N     speed against quality of the pictures that the library codes itself:\n"
    "                      0 fastest, 9 the default, 15 most thorough\n"
    "  --quiet             say nothing but errors\n"
    "  --help              show this and end\n"
    "The fields and their values are described in include/h264outvideo/settings.h.";
constexpr int kMostThorough = 15;

Talk g_talk = Talk::Everything;
// Held for a whole line, so that messages and progress from several threads don't mix. It also
// guards g_progress_shown.
std::mutex g_line_mutex;
bool g_progress_shown = false;  // and its line not ended

volatile std::sig_atomic_t g_stopped = 0;
// Both are set before the handler is installed, which leaves it nothing to open.
int g_input = -1, g_end_of_file = -1;

// Puts /dev/null under the input's descriptor number, so the next read from it finds the end of
// the file. Bytes that stdio has already buffered are still delivered. The default actions are
// restored first, which lets a second signal end the program.
void end_input(int) {
  g_stopped = 1;
  std::signal(SIGINT, SIG_DFL);
  std::signal(SIGTERM, SIG_DFL);
  dup2(g_end_of_file, g_input);
}

void print_arguments(const char* format, va_list arguments) {
  const std::lock_guard lock(g_line_mutex);
  // A progress text stands on an unfinished line; end it once, or the message would be glued to
  // it.
  if (std::exchange(g_progress_shown, false)) std::fputc('\n', stderr);
  std::vfprintf(stderr, format, arguments);
  std::fputc('\n', stderr);
}

void print_note(const char* format, ...) {
  if (g_talk != Talk::Everything) return;
  va_list arguments;
  va_start(arguments, format);
  print_arguments(format, arguments);
  va_end(arguments);
}

void print_warning(const char* format, ...) {
  if (g_talk == Talk::Errors) return;
  va_list arguments;
  va_start(arguments, format);
  print_arguments(format, arguments);
  va_end(arguments);
}

void print_nothing(const char*, ...) {}

// The downcast holds because start_encoder hands the library nothing but a FileStream.
FileStream& file_of(OutputStream* stream) { return *static_cast<FileStream*>(stream); }
// The same buffer is handed out every time, so its content must be confirmed before the next
// request. After a failed write the answer is null.
void* request(OutputStream* stream, uint32_t) {
  return file_of(stream).failed ? nullptr : file_of(stream).buffer;
}
void confirm(OutputStream* stream, uint32_t size) {
  FileStream& s = file_of(stream);
  if (std::fwrite(s.buffer, 1, size, s.file) != size) s.failed = true;
  s.bytes += size;
}
int32_t chunk_size(OutputStream*) { return FileStream::kChunk; }
// Statistics are the only information used here. The count is stored before the callback runs,
// which may therefore read `frames`.
int32_t aux_info(OutputStream* stream, uint32_t, uint32_t id, void* data, uint32_t) {
  if (id != H264_AUX_STATISTICS) return 0;
  FileStream& s = file_of(stream);
  s.frames = static_cast<AuxStatisticsInfo*>(data)->frames_coded;
  if (s.on_picture) s.on_picture();
  return 0;
}

// False when the text isn't a number that the type can hold.
template <class Number>
bool read_number(const std::string& text, Number& number) {
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number);
  // Both tests are needed: from_chars accepts "12x" and merely stops at the x, while an empty text
  // or 256 for a uint8_t gives an error.
  return error == std::errc() && stop == end;
}

// Puts a number into an element of a field.
template <class Number>
bool store(uint8_t* field, long element, const std::string& text) {
  Number number{};
  if (!read_number(text, number)) return false;
  // Reached only with a valid number, so a refused text leaves the field as it was. The offset
  // counts in elements of Number, which must match the field's declared type.
  std::memcpy(field + element * sizeof number, &number, sizeof number);
  return true;
}

void set_field(OutVideoSettings& settings, const std::string& field_and_element, const std::string& value) {
  const std::string name = field_and_element.substr(0, field_and_element.find('['));
  const auto* field = std::find_if(std::begin(kOutVideoFields), std::end(kOutVideoFields),
                                   [&](const OutVideoField& f) { return name == f.name; });
  if (field == std::end(kOutVideoFields)) throw Failure("the settings have no field '" + name + "'");
  long element = 0;
  if (name != field_and_element) {
    // Compares whole texts instead of parsing the index: for "f[2]" it tries "f[0]" and "f[1]",
    // then stops at element 2. "f[02]", "f[2" and an index past the end all run up to count and
    // are refused. A name without brackets means element 0.
    while (element < field->count && field_and_element != name + "[" + std::to_string(element) + "]")
      ++element;
    if (element == field->count)
      throw Failure(name + " has elements [0] to [" + std::to_string(field->count - 1) + "]");
  }
  uint8_t* base = reinterpret_cast<uint8_t*>(&settings) + field->offset;
  const bool stored = field->type == H264_FIELD_F64   ? store<double>(base, element, value)
                      : field->type == H264_FIELD_I64 ? store<int64_t>(base, element, value)
                      : field->type == H264_FIELD_U32 ? store<uint32_t>(base, element, value)
                      : field->type == H264_FIELD_U8  ? store<uint8_t>(base, element, value)
                                                      : store<int32_t>(base, element, value);
  if (!stored)
    throw Failure("--set " + field_and_element + ": '" + value + "' is not a number that the field can hold");
}

FieldValue parse_field_value(const std::string& text) {
  // Splits at the first '=', so a later one belongs to the value.
  const size_t equals = text.find('=');
  if (equals == std::string::npos) throw Failure("--set wants FIELD=VALUE, not '" + text + "'");
  return {text.substr(0, equals), text.substr(equals + 1)};
}

// The next file opened would take the place of a closed standard stream, and its messages. A folder takes it
// first: it can't be read or written, not even as /dev/stdout. O_PATH, for not everybody may list it.
void fill_closed_streams() {
  // Goes upwards because open() returns the lowest free descriptor, which is then the closed
  // stream itself.
  for (int stream = STDIN_FILENO; stream <= STDERR_FILENO; ++stream)
    if (fcntl(stream, F_GETFD) < 0 && open("/", O_PATH) < 0)
      throw Failure(std::string("a standard stream is closed, and nothing can take its place: ") +
                    std::strerror(errno));
}

}  // namespace

int run_program(const char* name, const std::function<void()>& work) {
  std::signal(SIGPIPE, SIG_IGN);  // a closed pipe is an output that can't be written
  try {
    // Has to come before any other file is opened.
    fill_closed_streams();
    work();
    return 0;
  } catch (const std::exception& e) {
    print_line("%s: %s", name, e.what());
    return 1;
  }
}

// ---- Messages ----

void set_talk(Talk talk) { g_talk = talk; }

void* silence(const char* name) {
  // Null for other names, so only the printers are replaced.
  return std::strstr(name, "_printf") ? reinterpret_cast<void*>(&print_nothing) : nullptr;
}

void* resources(const char* name) {
  if (!std::strcmp(name, "err_printf")) return reinterpret_cast<void*>(&print_line);
  if (!std::strcmp(name, "wrn_printf")) return reinterpret_cast<void*>(&print_warning);
  if (!std::strcmp(name, "inf_printf")) return reinterpret_cast<void*>(&print_note);
  return nullptr;
}

void show_progress(const std::string& text) {
  static const bool terminal = isatty(STDERR_FILENO);
  if (g_talk == Talk::Errors || !terminal) return;
  const std::lock_guard lock(g_line_mutex);
  std::fprintf(stderr, "\r%s", text.c_str());
  g_progress_shown = true;
}

void print_line(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print_arguments(format, arguments);
  va_end(arguments);
}

// ---- Files ----

std::string quote_for_shell(const std::string& name) {
  std::string quoted = "'";
  // A single quote can't stand inside single quotes, so the text is closed, an escaped quote
  // added, and the text reopened: it's becomes 'it'\''s'.
  for (const char c : name) quoted += c == '\'' ? "'\\''" : std::string(1, c);
  return quoted + "'";
}

std::FILE* open_input(const std::string& name) {
  std::FILE* file = name == "-" ? stdin : std::fopen(name.c_str(), "rb");
  if (!file) throw Failure("can't open " + name + ": " + std::strerror(errno));
  return file;
}

void end_on_signal(std::FILE* input) {
  g_input = fileno(input);
  g_end_of_file = open("/dev/null", O_RDONLY | O_CLOEXEC);
  for (const int signal : {SIGINT, SIGTERM})
    if (std::signal(signal, end_input) == SIG_IGN) std::signal(signal, SIG_IGN);
}

bool was_stopped() { return g_stopped; }

std::optional<uint64_t> bytes_left(std::FILE* input) {
  struct stat status;
  if (fstat(fileno(input), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
  // With 1000 bytes and the position at 300 this gives 700; a file that has shrunk below the
  // position gives 0.
  return std::max(status.st_size - std::ftell(input), 0L);
}

void refuse_same_file(const std::string& name, std::FILE* file, const char* role) {
  struct stat named, open;
  const bool exists = (name == "-" ? fstat(STDOUT_FILENO, &named) : stat(name.c_str(), &named)) == 0;
  if (!exists || S_ISCHR(named.st_mode) || S_ISSOCK(named.st_mode)) return;  // nothing there to be lost
  // Device and inode together identify a file, whatever name or link leads to it.
  if (fstat(fileno(file), &open) == 0 && named.st_dev == open.st_dev && named.st_ino == open.st_ino)
    throw Failure("won't write to " + name + ": it is " + role);
}

std::FILE* open_output(const std::string& name, std::FILE* input) {
  // Must precede fopen, since "wb" empties the file at once.
  refuse_same_file(name, input, "the input");
  std::FILE* file = name == "-" ? stdout : std::fopen(name.c_str(), "wb");
  if (!file) throw Failure("can't write " + name + ": " + std::strerror(errno));
  if (isatty(fileno(file))) throw Failure("won't write to " + name + ": it is a terminal");
  return file;
}

FileStream::FileStream(const std::string& name, std::FILE* input) : file(open_output(name, input)) {
  static constexpr OutputStreamFunctions kFunctions = {nullptr, request,    confirm,
                                                       nullptr, chunk_size, aux_info};
  functions = &kFunctions;
}

void FileStream::check() const {
  if (failed) throw Failure("the output can't be written");
}

void FileStream::close() {
  // Buffered bytes may meet a full disk only here, so success is known only after the flush and
  // the close. Standard output is flushed but left open. Call this once, after the last write.
  if (std::fflush(file) != 0) failed = true;
  if (file != stdout && std::fclose(file) != 0) failed = true;
  check();
}

// ---- The command line ----

CommandLine::CommandLine(int argc, char** argv, const char* own_usage)
    : arguments_(argv + 1, argv + argc), usage_(std::string(own_usage) + kCommonUsage) {}

// Options and files may come in any order, and a lone "-" counts as a file. take_own may call
// value() or number(), which move next_ past the option's argument.
void CommandLine::parse(CommonOptions& options, const std::function<bool(const std::string&)>& take_own) {
  std::vector<std::string> files;
  while (next_ < arguments_.size()) {
    const std::string& argument = arguments_[next_++];
    if (argument.size() < 2 || argument[0] != '-') {
      files.push_back(argument);
    } else if (argument == "--set") {
      options.fields.push_back(parse_field_value(value()));
    } else if (argument == "--performance") {
      options.performance = number(kMostThorough);
    } else if (argument == "--quiet") {
      options.quiet = true;
    } else if (argument == "--help" || argument == "-h") {
      std::puts(usage_.c_str());
      std::exit(0);
    } else if (!take_own(argument)) {
      throw Failure("unknown option " + argument + "\n" + usage_);
    }
  }
  if (files.size() != 2) throw Failure("an input and an output are needed\n" + usage_);
  options.input = files[0];
  options.output = files[1];
}

std::string CommandLine::value() {
  // Nothing is left, so the last argument is the option itself.
  if (next_ == arguments_.size()) throw Failure(arguments_.back() + " needs a value");
  return arguments_[next_++];
}

int CommandLine::number(int maximum) {
  // The option's name is taken first, because value() moves next_.
  const std::string option = arguments_[next_ - 1], text = value();
  int number = 0;
  if (!read_number(text, number) || number < 0 || number > maximum)
    throw Failure(option + " takes a number from 0 to " + std::to_string(maximum) + ", not '" + text + "'");
  return number;
}

// ---- The encoder ----

void set_fields(OutVideoSettings& settings, const FieldValues& fields) {
  // Applied in order, so the last value given for a field wins. A refused one leaves those before
  // it applied.
  for (const auto& [field, value] : fields) set_field(settings, field, value);
}

void apply_fields(OutVideoSettings& settings, const FieldValues& fields) {
  set_fields(settings, fields);
  // Without H264_CHECK_CORRECT: nobody gets other settings than the ones that were asked for.
  if (h264OutVideoChkSettings(resources, &settings, 0) == 1) throw Failure("the settings were refused");
}

// Only ever raises. At 4,000,000 bits per second, 25 pictures per second and room for 10 pictures,
// the buffer needs 10 * 4,000,000 / 25 = 1,600,000 bits, or 200,000 when vbv_buffer_units is 0 and
// the division by 8 applies. A result too large for int32_t leaves the field alone.
void make_room_for(double bit_rate, double pictures, OutVideoSettings& settings) {
  const auto raise = [](int32_t& field, double least) {
    if (least > field && least <= INT32_MAX) field = static_cast<int32_t>(least);
  };
  raise(settings.max_bit_rate, bit_rate);
  raise(settings.bit_rate_buffer_size,
        pictures * bit_rate / settings.frame_rate / (settings.vbv_buffer_units ? 1 : 8));
}

// The library keeps writing to `stream` from its own thread, so the stream must outlive the
// encoder. If the start fails, the unique_ptr frees the handle as the exception leaves.
Encoder start_encoder(const OutVideoSettings& settings, FileStream& stream) {
  Encoder encoder(h264OutVideoNew(resources, &settings));
  if (!encoder) throw Failure("the encoder can't be created");
  if (h264OutVideoInit(encoder.get(), &stream, 0, nullptr) != 0)
    throw Failure("the encoder can't be started");
  return encoder;
}

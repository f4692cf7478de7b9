#include "host.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdarg>
#include <cstring>

#include "h264outvideo/settings_fields.h"

namespace {

bool g_quiet = false;

void print_error(const char* format, ...) {
  va_list args;
  va_start(args, format);
  std::vfprintf(stderr, format, args);
  va_end(args);
  std::fputc('\n', stderr);
}
void print_note(const char* format, ...) {
  if (g_quiet) return;
  va_list args;
  va_start(args, format);
  std::vfprintf(stderr, format, args);
  va_end(args);
  std::fputc('\n', stderr);
}

void print_nothing(const char*, ...) {}

FileStream& file_of(OutputStream* stream) { return *static_cast<FileStream*>(stream); }
void* request(OutputStream* stream, uint32_t) {
  return file_of(stream).failed ? nullptr : file_of(stream).buffer;
}
void confirm(OutputStream* stream, uint32_t size) {
  FileStream& s = file_of(stream);
  if (std::fwrite(s.buffer, 1, size, s.file) != size) s.failed = true;
  s.bytes += size;
}
int32_t chunk_size(OutputStream*) { return FileStream::kChunk; }
int32_t aux_info(OutputStream* stream, uint32_t, uint32_t id, void* data, uint32_t) {
  if (id == H264_AUX_STATISTICS) file_of(stream).frames = static_cast<AuxStatisticsInfo*>(data)->frames_coded;
  return 0;
}

// Puts a number into an element of a field. False when the text isn't a number that the type can hold.
template <class Number>
bool store(uint8_t* field, long element, const std::string& text) {
  const char* end = text.data() + text.size();
  Number number{};
  const auto [stop, error] = std::from_chars(text.data(), end, number);
  std::memcpy(field + element * sizeof number, &number, sizeof number);
  return error == std::errc() && stop == end;
}

void set_field(OutVideoSettings& settings, const std::string& field_and_element, const std::string& value) {
  const std::string name = field_and_element.substr(0, field_and_element.find('['));
  const auto* field = std::find_if(std::begin(kOutVideoFields), std::end(kOutVideoFields),
                                   [&](const OutVideoField& f) { return name == f.name; });
  if (field == std::end(kOutVideoFields)) throw Failure("the settings have no field '" + name + "'");
  long element = 0;
  if (name != field_and_element) {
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

}  // namespace

void* silence(const char* name) {
  return std::strstr(name, "_printf") ? reinterpret_cast<void*>(&print_nothing) : nullptr;
}

void* resources(const char* name) {
  if (!std::strcmp(name, "err_printf")) return reinterpret_cast<void*>(&print_error);
  if (!std::strcmp(name, "wrn_printf") || !std::strcmp(name, "inf_printf"))
    return reinterpret_cast<void*>(&print_note);
  return nullptr;
}

void set_quiet(bool quiet) { g_quiet = quiet; }

std::FILE* open_input(const std::string& name) {
  std::FILE* file = name == "-" ? stdin : std::fopen(name.c_str(), "rb");
  if (!file) throw Failure("can't open " + name + ": " + std::strerror(errno));
  return file;
}

FileStream::FileStream(const std::string& name) {
  static constexpr OutputStreamFunctions kFunctions = {nullptr, request,    confirm,
                                                       nullptr, chunk_size, aux_info};
  functions = &kFunctions;
  file = name == "-" ? stdout : std::fopen(name.c_str(), "wb");
  if (!file) throw Failure("can't write " + name + ": " + std::strerror(errno));
}

void FileStream::close() {
  if (std::fflush(file) != 0) failed = true;
  if (file != stdout && std::fclose(file) != 0) failed = true;
  if (failed) throw Failure("the output can't be written");
}

std::string option_value(int argc, char** argv, int& i) {
  if (i + 1 >= argc) throw Failure(std::string(argv[i]) + " needs a value");
  return argv[++i];
}

FieldValue parse_field_value(const std::string& text) {
  const size_t equals = text.find('=');
  if (equals == std::string::npos) throw Failure("--set wants FIELD=VALUE, not '" + text + "'");
  return {text.substr(0, equals), text.substr(equals + 1)};
}

void apply_fields(OutVideoSettings& settings, const FieldValues& fields) {
  for (const auto& [field, value] : fields) set_field(settings, field, value);
  // Without H264_CHECK_CORRECT: nobody gets other settings than the ones that were asked for.
  if (h264OutVideoChkSettings(resources, &settings, 0) == 1) throw Failure("the settings were refused");
}

Encoder start_encoder(const OutVideoSettings& settings, FileStream& stream) {
  Encoder encoder(h264OutVideoNew(resources, &settings));
  if (!encoder) throw Failure("the encoder can't be created");
  if (h264OutVideoInit(encoder.get(), &stream, 0, nullptr) != 0)
    throw Failure("the encoder can't be started");
  return encoder;
}

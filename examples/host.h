// What the example hosts share: messages, files, the output stream and the command line.
#pragma once

#include <atomic>
#include <cstdio>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "h264outvideo/h264outvideo.h"

// Ends the program with its text.
struct Failure : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// All of main(): returns its result.
int run_program(const char* name, const std::function<void()>& work);

// ---- Messages, on the standard error stream ----

enum class Talk { Errors, Progress, Everything };  // the second with warnings, the last with notes too
void set_talk(Talk talk);

// Resource callbacks, with printers that talk and that don't.
void* resources(const char* name);
void* silence(const char* name);

// Only on a terminal; each text replaces the one before. From any thread, as the next one.
void show_progress(const std::string& text);
void print_line(const char* format, ...) __attribute__((format(printf, 1, 2)));

// ---- Files; the name "-" is the standard input or output ----

std::string quote_for_shell(const std::string& name);
std::FILE* open_input(const std::string& name);
// The first SIGINT or SIGTERM ends the input, also where the program waits for more of it: what was read can
// still become a whole stream. The second one ends the program.
void end_on_signal(std::FILE* input);
bool was_stopped();
std::optional<uint64_t> bytes_left(std::FILE* input);  // of a pipe nobody knows

// Fails when writing to `name` would write to the open `file`, through links too. `role` names that file.
void refuse_same_file(const std::string& name, std::FILE* file, const char* role);
// Refuses the input, and a terminal.
std::FILE* open_output(const std::string& name, std::FILE* input);

// The coded stream goes to a file.
struct FileStream : OutputStream {
  static constexpr uint32_t kChunk = 1 << 16;

  FileStream(const std::string& name, std::FILE* input);
  void check() const;  // fails when the output couldn't be written
  void close();        // too

  std::FILE* file = nullptr;
  std::atomic<bool> failed{false};  // the library writes from its own thread
  uint64_t bytes = 0;               // so far, as the next one
  uint32_t frames = 0;
  std::function<void()> on_picture;  // called when `frames` is up to date
  char buffer[kChunk];
};

// ---- The command line ----

struct FieldValue {
  std::string field, value;
};
using FieldValues = std::vector<FieldValue>;

// What every host takes: two files, --set, --performance, --quiet and --help.
struct CommonOptions {
  std::string input, output;
  FieldValues fields;
  std::optional<int> performance;
  bool quiet = false;
};

class CommandLine {
 public:
  // `own_usage` is the host's part of the help.
  CommandLine(int argc, char** argv, const char* own_usage);

  // `take_own` gets each option that isn't a common one, and says whether it knows it.
  void parse(CommonOptions& options, const std::function<bool(const std::string&)>& take_own);

  // The argument behind the current option.
  std::string value();
  int number(int maximum);

 private:
  std::vector<std::string> arguments_;
  size_t next_ = 0;
  std::string usage_;
};

// ---- The encoder ----

void set_fields(OutVideoSettings& settings, const FieldValues& fields);
// The same, and has the library check the settings.
void apply_fields(OutVideoSettings& settings, const FieldValues& fields);
// Raises the peak to a bit rate, and the buffer to that many pictures of it.
void make_room_for(double bit_rate, double pictures, OutVideoSettings& settings);

struct HandleDelete {
  void operator()(EncoderHandle* handle) const { h264OutVideoFree(handle); }
};
using Encoder = std::unique_ptr<EncoderHandle, HandleDelete>;

Encoder start_encoder(const OutVideoSettings& settings, FileStream& stream);

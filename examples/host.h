// What the example hosts share: printers, a file as the output stream, settings from the command line.
#pragma once

#include <atomic>
#include <cstdio>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "h264outvideo/h264outvideo.h"

// Ends the program with its text.
struct Failure : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Resource callbacks: messages go to the standard error stream, or nowhere.
void* resources(const char* name);
void* silence(const char* name);
void set_quiet(bool quiet);  // `resources` prints nothing but errors

std::FILE* open_input(const std::string& name);  // "-": the standard input

// The coded stream goes to a file; "-" is the standard output.
struct FileStream : OutputStream {
  static constexpr uint32_t kChunk = 1 << 16;

  explicit FileStream(const std::string& name);
  void close();

  std::FILE* file = nullptr;
  std::atomic<bool> failed{false};  // the library writes from its own thread
  uint64_t bytes = 0;               // so far, as the next one
  uint32_t frames = 0;
  char buffer[kChunk];
};

// The argument behind the option argv[i]; steps over it.
std::string option_value(int argc, char** argv, int& i);

struct FieldValue {
  std::string field, value;
};
using FieldValues = std::vector<FieldValue>;

FieldValue parse_field_value(const std::string& text);  // FIELD=VALUE
// Changes the settings, and has the library check them.
void apply_fields(OutVideoSettings& settings, const FieldValues& fields);

struct HandleDelete {
  void operator()(EncoderHandle* handle) const { h264OutVideoFree(handle); }
};
using Encoder = std::unique_ptr<EncoderHandle, HandleDelete>;

Encoder start_encoder(const OutVideoSettings& settings, FileStream& stream);

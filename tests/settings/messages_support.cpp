/*
 * Hands out one printf-like function under three printer names and gathers each formatted message,
 * one a line, in a string shared by the whole process, until a test takes the text and so empties
 * it.
 */
#include "settings/messages_support.h"

#include <cstdarg>
#include <cstdio>
#include <string_view>

namespace h264::testing {
namespace {

std::string messages;

void remember(const char* format, ...) {
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  // A message is cut at 1023 characters rather than running past the buffer.
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  messages += text;
  messages += '\n';
}

}  // namespace

void* listen(const char* name) {
  const std::string_view printer = name;
  const bool known = printer == "err_printf" || printer == "wrn_printf" || printer == "inf_printf";
  return known ? reinterpret_cast<void*>(remember) : nullptr;
}

std::string take_messages() {
  std::string taken;
  // The swap returns the text and leaves the store empty.
  taken.swap(messages);
  return taken;
}

}  // namespace h264::testing

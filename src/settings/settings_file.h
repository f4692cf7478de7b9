// The encoder's settings as text: a file with lines of "Key = value", or the same as a list of strings.
//
// Keys may be written in any case, "=" stands alone. A number is decimal, in a file also hexadecimal (0x...).
// A value with blanks or commas stands in double quotes. One of #;|> starts a comment, wherever it stands.
//
// No exported function reaches these operations.
#pragma once

#include "settings/enc_settings.h"

namespace h264 {

// File names and a frame range, for tools that keep them beside the settings.
struct SessionFiles {
  char SourceFileName[1024];
  char TargetFileName[1024];
  char ReconstFileName[1024];
  char ConfigFileName[1024];
  char StatFileName[1024];
  i32 StartFrame;
  i32 FramesCount;
};

// Everything that a text can set.
struct SettingsRecords {
  EncSettings& settings;
  PictureFormat& format;
  SessionFiles& files;
};

// Return 0, or -1 for a file that can't be used or an entry that can't be read; what stands before it is
// taken over.
int read_settings_file(const char* name, const SettingsRecords& records);
int read_settings_args(const char* const* arguments, const SettingsRecords& records);  // ends with a null
int write_settings_file(const char* name, const SettingsRecords& records);

}  // namespace h264

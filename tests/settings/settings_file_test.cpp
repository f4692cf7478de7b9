/*
 * Writes setting entries to a temporary file, or lists them as arguments, reads them into a
 * fixture that starts from the defaults, and checks the return code and the values. An entry that
 * is skipped therefore shows as a default left in place. The last test goes the other way: it
 * writes the values out and reads them into a second set.
 */
#include "settings/settings_file.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace h264 {
namespace {

class SettingsFile : public ::testing::Test {
 protected:
  void SetUp() override {
    char name[] = "/tmp/h264_settings_XXXXXX";
    const int file = mkstemp(name);
    ASSERT_GE(file, 0);
    close(file);
    path_ = name;
    set_default_settings(&s, &format);
  }
  void TearDown() override { std::filesystem::remove(path_); }

  int read(const std::string& text) {
    // The unnamed stream closes at the semicolon, so the text is in the file before it is read.
    // Values from an earlier read in the same test stay.
    std::ofstream(path_) << text;
    return read_settings_file(path_.c_str(), {s, format, files});
  }

  std::string path_;
  EncSettings s{};
  PictureFormat format;
  SessionFiles files{};
};

TEST_F(SettingsFile, ReadsEntries) {
  EXPECT_EQ(read("width = 720  # comment = 5\n Level = 0x28,Lambda = -7\nheight=99\n"
                 "StatFile = \"my stats, 1.log\"\n\"Deinterlace source\" = 3 ColorSpace = 5 QuantI = 9"),
            0);
  EXPECT_EQ(format.Width, 720);
  // The default: height=99, without spaces around the sign, sets nothing.
  EXPECT_EQ(format.Height, 288);
  EXPECT_EQ(s.Level, 40);
  EXPECT_EQ(s.Lambda, -7);
  EXPECT_STREQ(s.StatFile, "my stats, 1.log");
  EXPECT_EQ(s.DeinterlaceSource, 3);
  EXPECT_EQ(s.QuantI, 9);
}

TEST_F(SettingsFile, RefusesWhatItCannotRead) {
  EXPECT_EQ(read("QuantI = 1 QuantP 2 QuantB = 3"), -1);
  // Entries ahead of the error stay in force, those behind it are not reached.
  EXPECT_EQ(s.QuantI, 1);
  EXPECT_EQ(s.QuantB, 28);
  EXPECT_EQ(read("Level = high"), -1);
  EXPECT_EQ(read("QuantI ="), -1);
  EXPECT_EQ(read(std::string(60001, ' ')), -1);
  // 60000 bytes are the most a file may hold; a word that is no setting is passed over without an
  // error.
  EXPECT_EQ(read(std::string(60000, 'x')), 0);
  EXPECT_EQ(read_settings_file("/nowhere/at/all", {s, format, files}), -1);
}

TEST_F(SettingsFile, ReadsArguments) {
  const char* arguments[] = {"-x", "Level", "=", "0x28", "profile", "=", "100", nullptr};
  EXPECT_EQ(read_settings_args(arguments, {s, format, files}), 0);
  EXPECT_EQ(s.Level, 0);  // decimal only
  EXPECT_EQ(s.Profile, 100);
  const char* cut_off[] = {"Level", "=", nullptr};
  EXPECT_EQ(read_settings_args(cut_off, {s, format, files}), -1);
  EXPECT_EQ(read_settings_args(nullptr, {s, format, files}), -1);
}

TEST_F(SettingsFile, WritesWhatItReads) {
  s.AvgBitrate = 123456;
  s.NormalizeDTS = 1;
  format.Height = 1080;
  std::snprintf(files.TargetFileName, sizeof files.TargetFileName, "a clip.264");
  ASSERT_EQ(write_settings_file(path_.c_str(), {s, format, files}), 0);

  std::ifstream file(path_);
  const std::string text(std::istreambuf_iterator<char>(file), {});
  EXPECT_NE(text.find("\nVideoType                   = 2\n"), std::string::npos);
  EXPECT_NE(text.find("ColorSpace                  = unknown type\n"), std::string::npos);

  EncSettings again{};
  PictureFormat again_format;
  SessionFiles again_files{};
  set_default_settings(&again, &again_format);
  ASSERT_EQ(read_settings_file(path_.c_str(), {again, again_format, again_files}), 0);
  // memcmp also sees the bytes behind a name's end, so both sides start zeroed.
  EXPECT_EQ(std::memcmp(&again, &s, sizeof s), 0);
  EXPECT_EQ(std::memcmp(&again_format, &format, sizeof format), 0);
  EXPECT_EQ(std::memcmp(&again_files, &files, sizeof files), 0);
}

}  // namespace
}  // namespace h264

// What the encoder object offers beside a session.
#include "api/encoder.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <string>

#include "api/quality.h"
#include "api/session_statistics.h"

namespace {

using namespace h264;

// Uses the encoder object and its statistics directly, with no pictures going through. Printed
// summaries are caught in a temporary file, rewound and read back as text of up to 1023
// characters, then compared letter by letter. The other tests count pictures into the statistics,
// apply performance levels to settings, and take settings from arguments through the check into a
// file and back. Settings are passed by reference and changed in place, so a test that needs an
// untouched set keeps a copy or fetches the defaults again.
std::string summary(const EncoderStatistics& statistics, int mode, int lines) {
  char text[1024] = {};
  std::FILE* file = std::tmpfile();
  for (int i = 0; i < lines; ++i) print_encoding_summary(file, statistics, mode, 3);
  std::rewind(file);
  text[std::fread(text, 1, sizeof text - 1, file)] = 0;
  std::fclose(file);
  return text;
}

TEST(Encoder, SumsUpItsWork) {
  EncoderStatistics s;
  s.frame_rate = 25;
  s.frames_coded = 50;
  s.total_time = 2500;
  s.encoding_time = 2000;
  s.average_bit_rate = 1234567;
  s.qp_sum = 1300;
  s.overall_psnr = {40.5, 42, 43.25, 41};
  s.average_psnr = {40.75, 42.5, 43.5, 0};
  s.average_ssim.y = 0.98765;
  // Time per picture and speed come from the total time, not the pure encoding time: 2500 ms / 50
  // = 50 ms, and 50 pictures in 2.5 s are 20 a second. The quantiser is 1300 / 50 = 26. The
  // average PSNR has no line for (A).
  EXPECT_EQ(summary(s, 0, 1),
            "\n\nSummary information: 3\n"
            "Number of coded frames   50\n"
            "Total encoding time      2500 ms\n"
            "Pure encoding time       2000 ms\n"
            "Average time per frame   50.000 ms\n"
            "Average speed achieved   20.0 fps \n"
            "Average bitrate          1234.57 kbit/sec @ 25.000 Hz\n"
            "Overall Average QP       26.00\n"
            "\nOverall PSNR (Y)        40.500 dB\n"
            "Overall PSNR (U)        42.000 dB\n"
            "Overall PSNR (V)        43.250 dB\n"
            "Overall PSNR (A)        41.000 dB\n"
            "\nAverage PSNR (Y)        40.750 dB\n"
            "Average PSNR (U)        42.500 dB\n"
            "Average PSNR (V)        43.500 dB\n"
            "\nOverall SSIM (Y)        0.9877\n");
  const std::string line = "    50  20.0  1234.6 25.000 40.500 42.000 43.250 41.000\n";
  // Two calls in mode 2 give two lines but one heading.
  EXPECT_EQ(summary(s, 2, 2),
            "Frames Speed BitRate(Desired)  FRate  YPSNR  UPSNR  VPSNR  OPSNR\n" + line + line);
}

// The mean quantiser of a session that lasts for months: two pictures stand for all of them.
TEST(Encoder, SumsUpMonths) {
  const EncSettings settings{};
  const SpsValues sps{};
  CodingContext coding;
  // The context holds only pointers, so settings and parameter set have to outlive the statistics.
  coding.settings = &settings, coding.sps = &sps;
  SessionStatistics statistics(coding, CExtAllacator());
  EncFrameContext c;
  // One such value still fits in 32 unsigned bits, which end at 4294967295; the sum of two,
  // 8000000000, doesn't.
  c.average_qp = 4e9;
  for (int i = 0; i < 2; ++i) statistics.CountPicture(c, 1);
  EXPECT_EQ(statistics.Get().qp_by_type[kPictureI].sum, 8000000000);
}

TEST(Encoder, TradesSpeedForQuality) {
  const CVideoEncoderAVC encoder(host_printers(nullptr, CExtAllacator()));
  EncSettings s{};
  PictureFormat format;
  encoder.GetDefaultSettings(s, format);
  format.Width = 1920;
  format.Height = 1080;
  s.Profile = 100;
  s.InterlaceMode = 0;
  s.PerformanceOff = 0;
  // Applying a level overwrites the settings, so the second level starts from this copy.
  const EncSettings base = s;

  s.PerformanceLevel = 0;
  EXPECT_EQ(encoder.ApplyPerformanceLevel(s, format), 0);
  EXPECT_EQ(s.EntropyMode, 0);
  EXPECT_EQ(s.NumRefFrames, 1);
  EXPECT_EQ(s.BFramesCount, 0);
  EXPECT_EQ(s.SearchPattern, 0);
  EXPECT_EQ(s.DeblockMode, 1);

  s = base;
  s.PerformanceLevel = 15;
  EXPECT_EQ(encoder.ApplyPerformanceLevel(s, format), 0);
  EXPECT_EQ(s.EntropyMode, 1);
  EXPECT_EQ(s.RDOMode, 3);
  EXPECT_EQ(s.SearchPattern, 511);

  // With PerformanceOff set, a level is answered with 1 instead of 0.
  s.PerformanceOff = 1;
  EXPECT_EQ(encoder.ApplyPerformanceLevel(s, format), 1);
}

TEST(Encoder, TakesItsSettingsFromText) {
  const PrinterTable printers = host_printers(nullptr, CExtAllacator());
  const CVideoEncoderAVC encoder(printers);
  EncSettings settings{};
  PictureFormat format;
  SessionFiles files{};
  encoder.GetDefaultSettings(settings, format);
  // Name, equals sign and value are separate arguments, and a null pointer ends the list.
  const char* const arguments[] = {"Width", "=", "640", "QuantI", "=", "99", nullptr};
  ASSERT_EQ(encoder.ReadSettingsArgs(arguments, {settings, format, files}), 0);
  EXPECT_EQ(format.Width, 640);
  EXPECT_EQ(encoder.CheckSettings(settings, format), 0);
  // 51 is the highest quantiser for 8-bit video, so the 99 from above has to be limited by now.
  EXPECT_EQ(settings.QuantI, 51);

  // The process number keeps test processes that run side by side from sharing the file.
  const std::string name = testing::TempDir() + "encoder_settings_" + std::to_string(getpid()) + ".txt";
  ASSERT_EQ(encoder.WriteSettingsFile(name.c_str(), {settings, format, files}), 0);
  // Starts from defaults again, so that 640 and 51 can come only from the file.
  EncSettings read{};
  PictureFormat read_format;
  encoder.GetDefaultSettings(read, read_format);
  EXPECT_EQ(encoder.ReadSettingsFile(name.c_str(), {read, read_format, files}), 0);
  std::remove(name.c_str());
  EXPECT_EQ(read_format.Width, 640);
  EXPECT_EQ(read.QuantI, 51);
}

}  // namespace

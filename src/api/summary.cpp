// What a session reports when it ends.
#include <algorithm>
#include <array>
#include <cstdio>

#include "api/instance.h"
#include "api/quality.h"
#include "settings/check/checks.h"

namespace h264 {
namespace {

using QpRecord = EncoderStatistics::QpRecord;

struct Name {
  i32 value;
  const char* text;
};
// The last entry stands for every other value.
constexpr Name kProfiles[] = {{66, "Baseline"}, {77, "Main"},     {88, "Extended"}, {100, "High"},
                              {110, "High10"},  {122, "High422"}, {144, "High444"}, {-1, "UnknownP"}};
constexpr Name kLevels[] = {{10, "1.0"},           {11, "1.1"},     {12, "1.2"}, {13, "1.3"}, {16, "1.0b"},
                            {20, "2.0"},           {21, "2.1"},     {22, "2.2"}, {30, "3.0"}, {31, "3.1"},
                            {32, "3.2"},           {40, "4.0"},     {41, "4.1"}, {42, "4.2"}, {50, "5.0"},
                            {51, "5.1"},           {52, "5.2"},     {60, "6.0"}, {61, "6.1"}, {62, "6.2"},
                            {100, "Unrestricted"}, {-1, "UnknownL"}};
constexpr Name kChromaFormats[] = {{0, "4:0:0"}, {1, "4:2:0"}, {2, "4:2:2"}, {3, "4:4:4"}, {-1, "Unknown"}};

// N comes from the array's type, so rows can be added freely as long as the catch-all stays last.
template <size_t N>
const char* name_of(const Name (&names)[N], i32 value) {
  // The walk stops at the last row without comparing it. In kProfiles the value 100 stops at i =
  // 3, "High", while 99 runs on to i = 7, "UnknownP".
  size_t i = 0;
  while (i + 1 < N && names[i].value != value) ++i;
  return names[i].text;
}

// Both rules are passed to inf_printf as the format itself, so neither may contain a percent sign.
constexpr char kSeparator[] =
    "\n--------------------------------------------------------------------------------";
constexpr char kClosing[] =
    "\n--------------------------------------------------------------------------------\n";

// The text is returned by value, so data() of the temporary holds until the end of the statement
// that made the call.
std::array<char, 96> qp_text(u64 sum, u64 count, u32 minimum, u32 maximum) {
  std::array<char, 96> text{"QP avg = NA       QP min = NA   QP max = NA"};
  // An empty record keeps the NA text and is never divided by. Otherwise a sum of 2650 over a
  // count of 100 gives 26.500.
  if (count)
    std::snprintf(text.data(), text.size(), "QP avg = %6.3f   QP min = %2u   QP max = %2u",
                  double(float(sum) / float(count)), minimum, maximum);
  return text;
}

// The two kinds of B pictures as one.
QpRecord joined(const QpRecord& a, const QpRecord& b) {
  // An empty record is passed over, so that its minimum and maximum don't enter the result.
  if (!a.count) return b;
  if (!b.count) return a;
  // The values follow the order of QpRecord's fields. A sum of 250 over 10 and one of 480 over 20
  // become 730 over 30, so the average is weighted by frames: 24.333.
  return {std::min(a.minimum, b.minimum), std::max(a.maximum, b.maximum), a.sum + b.sum, a.count + b.count};
}

void print_qps(const PrinterTable& out, const EncoderStatistics& s) {
  const QpRecord i = s.qp_by_type[0], p = s.qp_by_type[1], b = joined(s.qp_by_type[2], s.qp_by_type[3]);
  const auto text = [](const QpRecord& r) { return qp_text(r.sum, r.count, r.minimum, r.maximum); };
  out.inf_printf("  I frames:       %s", text(i).data());
  out.inf_printf("  P frames:       %s", text(p).data());
  out.inf_printf("  B frames:       %s", text(b).data());
  // A type without frames must not decide the overall range. 52 lies above 51, the highest QP of
  // 8-bit H.264, so it can't lower the minimum, and 0 can't raise the maximum.
  const auto low = [](const QpRecord& r) { return r.count ? r.minimum : 52; };
  const auto high = [](const QpRecord& r) { return r.count ? r.maximum : 0; };
  out.inf_printf("All frames:       %s",
                 qp_text(i.sum + p.sum + b.sum, i.count + p.count + b.count,
                         std::min({i.minimum, low(p), low(b)}), std::max({i.maximum, high(p), high(b)}))
                     .data());
}

void print_format(const PrinterTable& out, const EncSettings& s, const PictureFormat& format) {
  // Frames per second: 30000 over 1001 gives 29.97. A divisor of 0 is raised to 1.
  const double rate = double(s.TimeScale) / std::max(s.NumUnitsInTick, 1);
  const bool fields = s.InterlaceMode == 1;
  // Interlaced output is given in fields per second, so 29.97 frames are shown as 59.94i.
  out.inf_printf("  Format:     %s %s@%s, %dx%d@%.2f%c %d:%d", preset_name(s.VideoType),
                 name_of(kProfiles, s.Profile), name_of(kLevels, s.Level), format.Width, format.Height,
                 fields ? 2 * rate : rate, fields ? 'i' : 'p', s.PAR_Width, s.PAR_Height);
  // HssRate is the ceiling in VBR and the rate itself in CBR. Other modes get no bit rate line.
  if (s.RCMode == static_cast<i32>(RateMode::Vbr))
    out.inf_printf("  Bitrate:    VBR %.2f (max. %.2f) Mbps, CPB %.2f Mbit", s.AvgBitrate / 1e6,
                   s.HssRate / 1e6, s.CpbSize / 1e6);
  else if (s.RCMode == static_cast<i32>(RateMode::Cbr))
    out.inf_printf("  Bitrate:    CBR %.2f Mbps, CPB %.2f Mbit", s.HssRate / 1e6, s.CpbSize / 1e6);
  out.inf_printf("  Chroma:     %s", name_of(kChromaFormats, s.ChromaFormat));
  out.inf_printf("  Bitdepth:   %d bit", s.BitDepthLuma);
}

void print_size(const PrinterTable& out, double bytes) {
  static constexpr struct {
    double unit;
    const char* name;
  } kUnits[] = {{1073741824, "GB"}, {1048576, "MB"}, {1024, "KB"}};
  // Units run from large to small, so the first that fits is the largest. The test is strict: 1536
  // bytes are also shown as 1.50 KB, but exactly 1024 get the plain line below.
  for (const auto& u : kUnits)
    if (bytes > u.unit)
      return out.inf_printf("  Total size: %.f bytes (%.2f %s)", bytes, bytes / u.unit, u.name);
  out.inf_printf("  Total size: %.f bytes", bytes);
}

}  // namespace

void print_session_summary(EncoderHandle& handle, bool aborted) {
  const PrinterTable& out = handle.printers;
  const auto [settings, format, links] = handle.encoder.GetSettings();
  EncoderStatistics s;
  handle.encoder.GetStatistics(s);
  const u32 frames = s.frames_coded;

  out.inf_printf(kSeparator);
  out.inf_printf("  H.264 Encoding %s.", aborted ? "Aborted" : "Done");
  print_format(out, settings, format);
  out.inf_printf(kSeparator);
  // A session can end before a picture is coded. The averages over frames are then given as 0.
  const double bits_per_picture = frames ? s.total_bits / frames : 0;
  out.inf_printf("  Bits/pic:   avg = %9u", static_cast<u32>(bits_per_picture));
  out.inf_printf("  Bits/sec:   avg = %9.f", s.average_bit_rate);
  // CalcQuality is a set of bits: 3 prints both lines, 0 neither.
  if (settings.CalcQuality & 1)
    out.inf_printf("  PSNR (dp):  overall = %.4f,   y = %.4f,   u = %.4f,   v = %.4f", s.overall_psnr.all,
                   s.overall_psnr.y, s.overall_psnr.u, s.overall_psnr.v);
  if (settings.CalcQuality & 2)
    out.inf_printf("  SSIM:       overall = %.4f,   y = %.4f,   u = %.4f,   v = %.4f", s.average_ssim.all,
                   s.average_ssim.y, s.average_ssim.u, s.average_ssim.v);
  out.inf_printf(kClosing);
  print_qps(out, s);
  out.inf_printf(kClosing);
  print_size(out, s.total_bits / 8);

  const double total = s.total_time / 1000.0, pure = s.encoding_time / 1000.0;
  // Whole seconds, from milliseconds. 93784005 ms give n = 93784, which is split into days, hours,
  // minutes and seconds as 01:02:03:04.005.
  const u64 n = s.total_time / 1000;
  out.inf_printf("  Total time: %02d:%02d:%02d:%02d.%03d, time per frame: %.3f (%.3f) seconds",
                 static_cast<int>(n / 86400), static_cast<int>(n / 3600 % 24), static_cast<int>(n / 60 % 60),
                 static_cast<int>(n % 60), static_cast<int>(s.total_time % 1000), frames ? total / frames : 0,
                 frames ? pure / frames : 0);
  out.inf_printf(kSeparator);
  out.inf_printf("  Frames (incoming/encoding): %d/%d", s.frames_received, frames);
  out.inf_printf("  Speed  (incoming/encoding): %.2f/%.2f(%.2f) fps", 0.0, total > 0 ? frames / total : 0,
                 pure > 0 ? frames / pure : 0);
  out.inf_printf("  Load   (average):           %.2f", 0.0);
  out.inf_printf(kSeparator);
}

// From mode 2 up, one row is added to a table that can grow from run to run; below that, a block
// of text is written. The file stays open for the caller.
void print_encoding_summary(std::FILE* file, const EncoderStatistics& s, int mode, int number) {
  // At least 1 ms, so that the speed stays finite. 300 frames in 6000 ms give 50 fps.
  const double ms = std::max<double>(s.total_time, 1);
  const double speed = s.frames_coded * 1000.0 / ms;
  // Serves as a divisor only; the printed count is s.frames_coded, which may be 0.
  const u32 frames = std::max(s.frames_coded, 1u);
  if (mode >= 2) {
    // The position at the end is the file's size, so only an empty file gets the heading.
    std::fseek(file, 0, SEEK_END);
    if (std::ftell(file) == 0)
      std::fputs("Frames Speed BitRate(Desired)  FRate  YPSNR  UPSNR  VPSNR  OPSNR\n", file);
    std::fprintf(file, "%6d %5.1f %7.1f %6.3f", s.frames_coded, speed, s.average_bit_rate / 1000,
                 s.frame_rate);
    // Without a PSNR the row ends early. The order is the heading's: Y, U, V, overall.
    if (s.overall_psnr.all > 0)
      std::fprintf(file, " %6.3f %6.3f %6.3f %6.3f", s.overall_psnr.y, s.overall_psnr.u, s.overall_psnr.v,
                   s.overall_psnr.all);
    std::fputs("\n", file);
    return;
  }
  std::fprintf(file, "\n\nSummary information: %d\n", number);
  std::fprintf(file, "Number of coded frames   %d\n", s.frames_coded);
  std::fprintf(file, "Total encoding time      %llu ms\n", static_cast<unsigned long long>(s.total_time));
  std::fprintf(file, "Pure encoding time       %llu ms\n", static_cast<unsigned long long>(s.encoding_time));
  std::fprintf(file, "Average time per frame   %2.3f ms\n", double(s.total_time) / frames);
  std::fprintf(file, "Average speed achieved   %.1f fps \n", speed);
  std::fprintf(file, "Average bitrate          %.2f kbit/sec @ %.3f Hz\n", s.average_bit_rate / 1000,
               s.frame_rate);
  std::fprintf(file, "Overall Average QP       %.2f\n", s.qp_sum / frames);
  const auto decibels = [file](const char* kind, char plane, double value) {
    std::fprintf(file, "%s PSNR (%c)        %6.3f dB\n", kind, plane, value);
  };
  // The Y value decides for the whole block, the other planes included.
  if (s.overall_psnr.y > 0) {
    std::fputs("\n", file);
    decibels("Overall", 'Y', s.overall_psnr.y);
    decibels("Overall", 'U', s.overall_psnr.u);
    decibels("Overall", 'V', s.overall_psnr.v);
    if (s.overall_psnr.all != 0) decibels("Overall", 'A', s.overall_psnr.all);
  }
  if (s.average_psnr.y > 0) {
    std::fputs("\n", file);
    decibels("Average", 'Y', s.average_psnr.y);
    decibels("Average", 'U', s.average_psnr.u);
    decibels("Average", 'V', s.average_psnr.v);
  }
  if (s.average_ssim.y > 0) std::fprintf(file, "\nOverall SSIM (Y)        %6.4f\n", s.average_ssim.y);
}

}  // namespace h264

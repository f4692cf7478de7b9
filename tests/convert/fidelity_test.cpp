// How near the converter's coarse arithmetic comes to exact arithmetic, and to the referee's scaler.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <numeric>

#include "convert/model_plane_support.h"
#include "convert/picture_support.h"
#include "convert/preview.h"
#include "h264outvideo/h264outvideo.h"
#include "referee/referee.h"

namespace h264 {
namespace {

using namespace format;
using referee::Bytes;

// Bounds the distance between converted samples and values worked out in double precision or taken
// from the referee. The range and colour tests convert synthetic ramps and flat patches; the
// footage tests convert one decoded picture to YUV or scale it. Differences go into an Error,
// whose largest value or PSNR passes through shown into the expectation. Planes are numbered Y,
// Cr, Cb throughout, whereas the coded bytes and the referee's pictures hold Cb before Cr.
class Error {
 public:
  void add(double difference) {
    largest_ = std::max(largest_, std::abs(difference));
    squares_ += difference * difference;
    ++count_;
  }
  double largest() const { return largest_; }
  // A mean square of 1 gives 48.1 dB. Samples that all agree make the quotient infinite and pass
  // any lower bound; an Error that nothing was added to yields NaN, which fails the comparison.
  double psnr() const { return 10 * std::log10(255 * 255 * count_ / squares_); }  // of 8 bits

 private:
  double largest_ = 0, squares_ = 0, count_ = 0;
};

// For the log.
double shown(const std::string& what, double value) {
  std::printf("%s: %.2f\n", what.c_str(), value);
  return value;
}

// ---- Ranges and colours ----

struct Range {
  // At 10 bits the video range is 64 to 940 for luma and 64 to 960 for chroma. Depths below 8
  // would shift by a negative count.
  Range(int bits, bool full, bool chroma)
      : low(full ? 0 : 16 << (bits - 8)), high(full ? (1 << bits) - 1 : (chroma ? 240 : 235) << (bits - 8)) {}
  double low, high;
};

double remap_error(int from_bits, bool from_full, int to_bits, bool to_full) {
  const int codes = 1 << from_bits;
  TestPicture from(yuv444(from_bits), codes, 1), to(yuv444(to_bits), codes, 1);
  // Column x holds code x in all three planes, so one row tries each code once; at 4:4:4 no chroma
  // filter has to mix neighbours.
  from.fill([](int, int x, int) { return x; });
  from.set_flag(kFullRange, from_full);
  to.set_flag(kFullRange, to_full);
  EXPECT_EQ(kConverted, Converter()(to, from));
  Error error;
  for (int k = 0; k < 3; ++k) {
    const Range in(from_bits, from_full, k > 0), out(to_bits, to_full, k > 0);
    // Codes outside the nominal source range are converted but not judged. From 8-bit video to
    // 10-bit full range, luma 16 has to land near 0 and 235 near 1023.
    for (int x = static_cast<int>(in.low); x <= in.high; ++x)
      error.add(to.sample(k, x, 0) - std::lerp(out.low, out.high, (x - in.low) / (in.high - in.low)));
  }
  return error.largest();
}

TEST(Fidelity, RangeAndDepthFollowTheStraightLine) {
  double from_8_into_10 = 0, others = 0;
  for (int from_bits = 8; from_bits <= 16; ++from_bits)
    for (const int to_bits : {8, 10})
      for (const int ranges : {0, 1, 2, 3}) {
        // Bit 0 of ranges makes the source full range, bit 1 the destination. Going from 8 into 10
        // bits keeps its own worst case because its bound is looser: 4 codes there equal one 8-bit
        // code.
        double& worst = from_bits == 8 && to_bits == 10 ? from_8_into_10 : others;
        worst = std::max(worst, remap_error(from_bits, ranges & 1, to_bits, ranges & 2));
      }
  EXPECT_LE(shown("codes off from 8 into 10 bits", from_8_into_10), 4);
  EXPECT_LE(shown("codes off otherwise", others), 2);
}

using Colour = std::array<double, 3>;
constexpr double kKr = 0.2126, kKb = 0.0722, kKg = 1 - kKr - kKb;  // BT.709

// Full-range R, G, B to the codes of Y, Cr, Cb in the video range of 8 bits, and back.
Colour to_yuv(const Colour& rgb) {
  const double y = kKr * rgb[0] + kKg * rgb[1] + kKb * rgb[2];
  return {16 + y * 219 / 255, 128 + (rgb[0] - y) / (1 - kKr) * 112 / 255,
          128 + (rgb[2] - y) / (1 - kKb) * 112 / 255};
}

// Red and blue follow from luma and one difference each; green is then solved from the luma
// equation, so it comes last. Nothing is clamped here, and rounded codes can lead slightly outside
// 0 to 255.
Colour to_rgb(const Colour& yuv) {
  const double y = (yuv[0] - 16) * 255 / 219;
  const double r = y + (yuv[1] - 128) * (1 - kKr) * 255 / 112, b = y + (yuv[2] - 128) * (1 - kKb) * 255 / 112;
  return {r, (y - kKr * r - kKb * b) / kKg, b};
}

// A lattice through the RGB cube, with its corners. Pictures hold each colour in a flat patch.
constexpr int kSteps = 18, kColours = kSteps * kSteps * kSteps, kPatch = 8;

// Reads index as three digits to base 18, red the lowest. Levels are 15 apart, hence whole
// numbers: index 343 = 1 + 18 + 324 is the grey 15, 15, 15, and index 5831 is white.
Colour lattice(int index) {
  const auto level = [](int i) { return i % kSteps * 255. / (kSteps - 1); };
  return {level(index), level(index / kSteps), level(index / kSteps / kSteps)};
}

TEST(Fidelity, FlatColoursComeInAsBt709) {
  TestPicture bgra(kBGRA, kColours * kPatch, 2);
  bgra.fill([](int, int x, int) { return x % 4 == 3 ? 255 : int(lattice(x / 4 / kPatch)[2 - x % 4]); });
  for (const auto& [bits, demand] : {std::pair{8, 2}, {10, 6}}) {
    TestPicture yuv(yuv420(bits), bgra.width, 2);
    yuv.set_flag(kFullRange, false);
    ASSERT_EQ(kConverted, Converter()(yuv, bgra));
    Error error;
    // Samples are taken mid-patch, luma at column 8i + 4 and chroma at 4i + 2, away from the
    // borders where a chroma filter mixes two colours. The exact codes are multiplied by 4 at 10
    // bits.
    for (int i = 0; i < kColours; ++i)
      for (int k = 0; k < 3; ++k)
        error.add(yuv.sample(k, (i * kPatch + kPatch / 2) / (k ? 2 : 1), 0) -
                  to_yuv(lattice(i))[k] * (1 << (bits - 8)));
    EXPECT_LE(shown("codes off at " + std::to_string(bits) + " bits", error.largest()), demand);
  }
}

TEST(Fidelity, FlatColoursGoOutAsBt709) {
  constexpr int kWidth = kColours * kPatch;
  const auto code = [](int i, int k) { return std::round(to_yuv(lattice(i))[k]); };
  Bytes coded;  // 4:2:0 of two rows: Y, Y, Cb, Cr
  for (const int k : {0, 0, 2, 1})
    for (int i = 0; i < kColours; ++i)
      coded.insert(coded.end(), k ? kPatch / 2 : kPatch, static_cast<u8>(code(i, k)));
  Converter converter;
  PreviewRequest request;
  request.picture8 = coded.data();
  request.width = kWidth, request.height = 2, request.chroma_format = 1, request.progressive = true;
  request.converter = converter.context();
  TestPicture bgra(kBGRA, kWidth, 2);
  PreviewFrame frame{kWidth, 2, fourcc("BGRA"), 0, {bgra.plane[0]}, {bgra.stride[0]}, nullptr};
  ASSERT_EQ(0, preview_convert(request, frame));

  const auto sample = [&](int i, int k) { return bgra.sample(0, 4 * (i * kPatch + kPatch / 2) + 2 - k, 0); };
  Error error;
  for (int k = 0; k < 3; ++k) {
    // The reference starts from the rounded codes, so the loss of rounding them to 8 bits isn't
    // charged to the converter.
    for (int i = 0; i < kColours; ++i)
      error.add(sample(i, k) - std::clamp(to_rgb({code(i, 0), code(i, 1), code(i, 2)})[k], 0., 255.));
    // Black and white, the first and last colours, must be exact; the bound of 3 below would let
    // them drift.
    EXPECT_EQ(0, sample(0, k));
    EXPECT_EQ(255, sample(kColours - 1, k));
  }
  EXPECT_LE(shown("codes off", error.largest()), 3);
}

// ---- Footage ----

struct ExactPlane {
  int width, height;
  std::vector<double> samples;

  ExactPlane transposed() const {
    ExactPlane out{height, width, samples};
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x) out.samples[x * height + y] = samples[y * width + x];
    return out;
  }

  // With the converter's steps and weights, and no rounding.
  ExactPlane with_height(int rows, Range range) const {
    ExactPlane in = *this;
    for (const int size : model::scaling_steps(height, rows)) {
      ExactPlane out{width, size, std::vector<double>(width * size)};
      for (int y = 0; y < size; ++y) {
        const auto [first, weights] = model::scaler_window(in.height, size, y);
        for (int x = 0; x < width; ++x) {
          double sum = 0;
          for (int k = 0; k < std::ssize(weights); ++k)
            sum += weights[k] * in.samples[std::clamp(first + k, 0, in.height - 1) * width + x];
          // Dividing by the sum keeps flat areas at their level. Should negative weights overshoot
          // the range, the clamp stops that from reaching the next pass.
          out.samples[y * width + x] =
              std::clamp(sum / std::reduce(weights.begin(), weights.end()), range.low, range.high);
        }
      }
      in = out;
    }
    return in;
  }

  // Works on rows first when the height shrinks, on columns first otherwise. The order can show in
  // the result because each pass clamps: 720x480 goes rows first, 1024x768 columns first.
  ExactPlane scaled(int columns, int rows, Range range) const {
    if (rows < height) return with_height(rows, range).transposed().with_height(columns, range).transposed();
    return transposed().with_height(columns, range).transposed().with_height(rows, range);
  }
};

ExactPlane luma_of(const TestPicture& picture) {
  ExactPlane plane{picture.layout.columns(0), picture.layout.rows(0), {}};
  for (int y = 0; y < plane.height; ++y)
    for (int x = 0; x < plane.width; ++x) plane.samples.push_back(picture.sample(0, x, y));
  return plane;
}

Error error_of(const TestPicture& picture, int k, auto expected_at) {
  Error error;
  for (int y = 0; y < picture.layout.rows(k); ++y)
    for (int x = 0; x < picture.layout.columns(k); ++x)
      error.add(picture.sample(k, x, y) - expected_at(y * picture.layout.columns(k) + x));
  return error;
}

// The first picture of a street scene from Debian's opencv-doc.
class LongFootage : public testing::Test {
 protected:
  // These must agree with the 768x576 spelled out in by_referee.
  static constexpr int kWidth = 768, kHeight = 576;
  static constexpr std::pair<int, int> kScaledSizes[] = {{192, 144}, {256, 192},  {384, 288},  {512, 384},
                                                         {720, 480}, {1024, 768}, {1536, 1152}};

  void SetUp() override {
    std::ifstream file("/usr/share/doc/opencv-doc/examples/data/vtest.avi", std::ios::binary);
    // Without the footage the tests skip on a developer's machine, but where CI is set they reach
    // the assertion and fail.
    if (!file && !std::getenv("CI")) GTEST_SKIP() << "opencv-doc isn't installed";
    ASSERT_TRUE(file) << "opencv-doc isn't installed";
    footage_.assign(std::istreambuf_iterator<char>(file), {});
  }

  Bytes first_picture(const std::string& format) const {
    return referee::unpack(footage_, "-f avi", format + " -frames:v 1");
  }

  static Bytes by_referee(const Bytes& picture, const std::string& format, const std::string& scaling) {
    return referee::unpack(picture, "-f rawvideo -video_size 768x576 -pixel_format " + format,
                           "yuv420p -vf scale=" + scaling);
  }

  // The luma of the picture in video range, at a depth.
  static void fill(TestPicture& picture, const Bytes& yuv) {
    // Chroma is a flat, neutral 128, and luma is held to 16 to 235 before the shift, so 235
    // becomes 940 at 10 bits.
    picture.set_flag(kFullRange, false);
    picture.fill([&](int k, int x, int y) {
      return (k ? 128 : std::clamp<int>(yuv.at(y * kWidth + x), 16, 235)) << (picture.layout.bits[0] - 8);
    });
  }

 private:
  Bytes footage_;
};

TEST_F(LongFootage, FromRgbEqualsTheReferees) {
  const Bytes rgb = first_picture("bgra");
  const Bytes expected = by_referee(
      rgb, "bgra", "flags=bicubic+accurate_rnd+full_chroma_inp:out_color_matrix=bt709:out_range=tv");
  TestPicture bgra(kBGRA, kWidth, kHeight), yuv(kI420, kWidth, kHeight);
  bgra.fill([&](int, int x, int y) { return rgb.at(4 * kWidth * y + x); });
  yuv.set_flag(kFullRange, false);
  ASSERT_EQ(kConverted, Converter()(yuv, bgra));
  // The referee stores Cb right after luma and Cr a quarter of kLuma further on. Plane 1 is Cr
  // here, so it takes the later start, 552960.
  constexpr int kLuma = kWidth * kHeight, kStarts[] = {0, kLuma * 5 / 4, kLuma};
  for (int k = 0; k < 3; ++k) {
    const Error error = error_of(yuv, k, [&](int i) { return expected.at(kStarts[k] + i); });
    EXPECT_GE(shown("dB in plane " + std::to_string(k), error.psnr()), k ? 44 : 50);
  }
}

// Single samples of 8 bits may be far off, for taps may be sixteenths.
TEST_F(LongFootage, ScaledEqualsTheRefereesAndTheExactWeights) {
  const Bytes yuv = first_picture("yuv420p");
  for (const int bits : {8, 10}) {
    TestPicture source(yuv420(bits), kWidth, kHeight);
    fill(source, yuv);
    for (const auto& [width, height] : kScaledSizes) {
      const std::string size = std::to_string(width) + "x" + std::to_string(height);
      TestPicture scaled(yuv420(bits), width, height);
      scaled.set_flag(kFullRange, false);
      ASSERT_EQ(kConverted, Converter()(scaled, source));
      const ExactPlane exact = luma_of(source).scaled(width, height, Range(bits, false, false));
      const Error error = error_of(scaled, 0, [&](int i) { return exact.samples[i]; });
      // Pictures of 10 bits stop here: psnr assumes a peak of 255, and the referee is told that
      // its input has 8 bits.
      if (bits == 10) {
        EXPECT_LE(shown(size + ", codes off the exact weights at 10 bits", error.largest()), 2);
        continue;
      }
      EXPECT_GE(shown(size + ", dB to the exact weights", error.psnr()), 45);
      // The referee gets the source after fill has clamped its luma, so both scalers start from
      // the same samples. Its output is clamped too, since scaled is in video range.
      const Bytes theirs = by_referee(source.bytes(), "yuv420p", size + ":flags=lanczos+accurate_rnd");
      const Error to_referee =
          error_of(scaled, 0, [&](int i) { return std::clamp<int>(theirs.at(i), 16, 235); });
      EXPECT_GE(shown(size + ", dB to the referee", to_referee.psnr()), 42);
    }
  }
}

}  // namespace
}  // namespace h264

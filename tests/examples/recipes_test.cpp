// The recipes of docs/recipes.md do what it says of them.
#include "examples/recipes.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "api/host_support.h"
#include "referee/referee.h"
#include "referee/stream_reader.h"

namespace {

using test_host::Bytes;
using test_host::Host;

const test_host::Clip kClip;
constexpr int kHigh = 5, kRate = 192000, kFrames = 50;
// Ticks of a 27 MHz clock for one picture at 25 a second: 1080000. shown_as divides by it to turn
// a display time into a picture index.
constexpr int64_t kFrameTime = 27000000 / 25;

// Change runs on the preset before the settings are checked. A failed check is reported but
// doesn't stop the test, and the settings are returned all the same.
template <class Change>
OutVideoSettings settings_with(Change change) {
  OutVideoSettings s = test_host::preset_settings(kHigh, kClip);
  s.write_settings_info = 0;
  change(&s);
  EXPECT_EQ(h264OutVideoChkSettings(test_host::resources(), &s, 0), 0)
      << testing::PrintToString(test_host::take_messages());
  return s;
}

OutVideoSettings at_constant_rate(int rate) {
  return settings_with([&](OutVideoSettings* s) { use_constant_rate(s, rate); });
}

// Holds only for a stream of kFrames pictures. At 25 pictures a second, 48000 bytes give 8 * 48000
// * 25 / 50 = 192000 bits a second.
double rate_of(const Bytes& stream) { return 8.0 * stream.size() * kClip.rate / kFrames; }
int shown_as(const test_host::Unit& unit) { return static_cast<int>(unit.timestamps().pts / kFrameTime); }

struct Sample {
  uint32_t bytes;
  int64_t dts, pts;
};
// close_sample has no argument for a caller's own data, so the samples are gathered in a global.
// Each test run has to clear it first.
std::vector<Sample> g_samples;

TEST(Recipes, ConstantRate) {
  // 40 Mbit/s is more than level 4 allows, so the recipe has to let the level rise to 4.1 or
  // above.
  EXPECT_GE(at_constant_rate(40'000'000).level_id, 41);
  constexpr int kAmple = 20 * kRate;  // the pictures can't use it up
  for (const int rate : {kRate, kAmple}) {
    const Bytes stream = test_host::encode(at_constant_rate(rate), kClip, kFrames, false).stream;
    const referee::Hrd hrd = referee::read_stream(stream)[0].sps().vui.nal_hrd;
    EXPECT_TRUE(hrd.schedules[0].cbr_flag);
    EXPECT_EQ(hrd.bit_rate(), rate);
    EXPECT_EQ(hrd.cpb_size(), rate);
    // The clip lasts 50 / 25 = 2 seconds and the buffer holds one second of data, so the measured
    // rate can be off by half.
    EXPECT_NEAR(rate_of(stream), rate, rate / 2) << "one buffer in two seconds";
  }
}

TEST(Recipes, ShortDelay) {
  Host host(settings_with([](OutVideoSettings* s) { use_constant_rate(s, kRate), use_short_delay(s); }),
            kClip);
  ASSERT_EQ(host.init(), 0);
  for (size_t frames = 1; frames <= 10; ++frames) {
    ASSERT_EQ(host.put(), 0);
    // One unit after each put means that the encoder holds no picture back.
    ASSERT_EQ(host.sink.units.size(), frames);
  }
  ASSERT_EQ(host.done(), 0);
  const auto period = host.sink.units[0].get<AuxBufferingPeriodInfo>(H264_AUX_BUFFERING_PERIOD);
  // The delay counts ticks of 90 kHz: 0.18 seconds are 16200 of them, and 450 either way are
  // accepted.
  EXPECT_NEAR(period.initial_cpb_removal_delay / 90000.0, 0.18, 0.005);
  EXPECT_EQ(referee::check(host.sink.stream, host.recon()), "");
}

TEST(Recipes, TwoPasses) {
  Host host(settings_with([](OutVideoSettings* s) { s->bit_rate = kRate; }), kClip, test_host::resources());
  // It captures nothing, so that it converts to the plain function pointer that code_twice takes.
  const auto put_clip = [](EncoderHandle* encoder) {
    // Results are combined with |=, so one failed picture makes the pass fail, though the
    // remaining pictures are still put.
    int failed = 0;
    for (int i = 0; i < kFrames; ++i)
      failed |= h264OutVideoPutFrame(encoder, kClip.frame(i).data(), kClip.stride(), kClip.width,
                                     kClip.height, kClip.fourcc(), 0, nullptr);
    return failed;
  };
  test_host::Sink draft;
  // Drops messages left from before, so that the check below sees only those of code_twice.
  test_host::take_messages();
  ASSERT_EQ(code_twice(host.encoder, &draft, &host.sink, put_clip), 0);
  EXPECT_EQ(test_host::take_messages(), std::vector<std::string>()) << "the second pass found its statistics";
  EXPECT_NE(host.sink.stream, draft.stream);
  EXPECT_NEAR(rate_of(host.sink.stream), kRate, 0.05 * kRate);
}

struct Muxed {
  Bytes stream;
  std::vector<Sample> samples;
};

// Encodes whatever feed puts into the host and returns the stream with the samples reported for
// it.
template <class Feed>
Muxed mux(Feed feed) {
  const auto use_intra_pictures = [](OutVideoSettings* s) { s->idr_interval = 8, s->idr_frequency = 2; };
  Host host(settings_with([&](OutVideoSettings* s) { use_muxer(s), use_intra_pictures(s); }), kClip);
  // A copy of the sink's table with only aux_info replaced, so the other calls still reach the
  // sink. It has to stay alive until done has returned.
  OutputStreamFunctions functions = *host.sink.functions;
  functions.aux_info = muxer_aux_info;
  host.sink.functions = &functions;
  g_samples.clear();
  EXPECT_EQ(host.init(), 0);
  feed(host);
  EXPECT_EQ(host.done(), 0);
  return {host.sink.stream, g_samples};
}

// Steps through the stream by the reported sizes, so one wrong size would shift all later samples;
// the ASSERT stops before that. It leaves only this function, not the calling test.
void expect_key_frames(const Muxed& muxed) {
  const std::vector<referee::AccessUnit> units = referee::read_stream(muxed.stream);
  ASSERT_EQ(muxed.samples.size(), units.size());
  const uint8_t* sample = muxed.stream.data();
  for (size_t i = 0; i < units.size(); ++i) {
    ASSERT_EQ(muxed.samples[i].bytes, units[i].size);
    EXPECT_EQ(is_key_frame(sample, units[i].size), units[i].slices[0].idr) << i;
    sample += units[i].size;
  }
}

TEST(Recipes, TimesForAMuxer) {
  const Muxed coded = mux([](Host& host) { host.put_frames(kFrames); });
  expect_key_frames(coded);
  for (size_t i = 0; i < coded.samples.size(); ++i) {
    // One picture lasts 90000 / 25 = 3600 ticks, so sample 3 is due at 10800.
    EXPECT_EQ(coded.samples[i].dts, static_cast<int64_t>(i) * 90000 / 25);
    EXPECT_GE(coded.samples[i].pts, coded.samples[i].dts);
  }
  EXPECT_FALSE(std::ranges::is_sorted(coded.samples, {}, &Sample::pts)) << "the clip has B pictures";

  for (const ReencodeMode mode : {H264_REENCODE_PASS_THROUGH, H264_REENCODE_TRANSRATE}) {
    const Muxed again = mux([&](Host& host) {
      const uint8_t* bytes = coded.stream.data();
      for (const Sample& s : coded.samples) {
        // Times are taken from the first sample's pts, which removes the reordering delay. If that
        // is 7200, a pts of 21600 gives (21600 - 7200) * 25 / 90000 = 4.
        const auto frame = static_cast<uint32_t>((s.pts - coded.samples[0].pts) * 25 / 90000);
        ASSERT_EQ(put_compressed(host.encoder, mode, bytes, static_cast<int32_t>(s.bytes), frame), 0);
        bytes += s.bytes;
      }
    });
    expect_key_frames(again);
    for (size_t i = 0; i < coded.samples.size(); ++i) {
      // A failed ASSERT in expect_key_frames doesn't end this test, so at() guards against a
      // shorter list.
      EXPECT_EQ(again.samples.at(i).dts, coded.samples[i].dts);
      EXPECT_EQ(again.samples.at(i).pts, coded.samples[i].pts);
    }
  }
}

// The recipe asks for the stream's reordering_delay, which doesn't tell how its B pictures are ordered.
TEST(Recipes, CompressedInputForAMuxer) {
  const auto use_seven_b = [](OutVideoSettings* s) { s->reordering_delay = 8, s->adaptive_b_frames = 0; };
  const OutVideoSettings pyramid = settings_with([&](OutVideoSettings* s) {
    use_seven_b(s), s->b_slice_reference = s->b_slice_pyramid = 1, s->write_seq_end_code = 0;
  });
  const test_host::Result input = test_host::encode(pyramid, kClip, kFrames, false);
  // The encoder gets the same reordering_delay as the input but not its pyramid settings, so the
  // times must hold for an order these settings don't describe.
  Host host(settings_with([&](OutVideoSettings* s) { use_muxer(s), use_seven_b(s); }), kClip);
  OutputStreamFunctions functions = *host.sink.functions;
  functions.aux_info = muxer_aux_info;
  host.sink.functions = &functions;
  g_samples.clear();
  ASSERT_EQ(host.init(), 0);
  for (const test_host::Unit& unit : input.units)
    ASSERT_EQ(put_compressed(host.encoder, H264_REENCODE_PASS_THROUGH, unit.bytes.data(),
                             static_cast<int32_t>(unit.bytes.size()), shown_as(unit)),
              0);
  ASSERT_EQ(host.done(), 0);
  ASSERT_EQ(g_samples.size(), size_t{kFrames});
  EXPECT_EQ(g_samples[0].dts, 0);
  for (size_t i = 0; i < g_samples.size(); ++i) {
    EXPECT_LE(g_samples[i].dts, g_samples[i].pts) << i;
    if (i) {
      // Decoding times must rise strictly; two equal ones would fail as well.
      EXPECT_GT(g_samples[i].dts, g_samples[i - 1].dts) << i;
    }
  }
}

TEST(Recipes, Captions) {
  constexpr int kRegisteredUserData = 4, kCaptioned = 8;
  Host host(at_constant_rate(kRate), kClip);
  ASSERT_EQ(host.init(), 0);
  for (uint8_t i = 0; i < kCaptioned; ++i) {
    Bytes picture = kClip.frame(i);
    InputVideoFrame frame{};
    frame.plane[0] = {picture.data(), kClip.stride(), kClip.width, kClip.height};
    frame.fourcc = kClip.fourcc();
    // The middle byte carries the input index, which lets the check below tell the pictures apart.
    const uint8_t triple[] = {0xFC, i, 0x80};
    ASSERT_EQ(put_with_captions(host.encoder, &frame, triple, 1), 0);
  }
  ASSERT_EQ(host.done(), 0);

  const std::vector<referee::AccessUnit> units = referee::read_stream(host.sink.stream);
  for (int i = 0; i < kCaptioned; ++i) {
    const referee::SeiMessage* message = units.at(i).find_sei(kRegisteredUserData);
    ASSERT_TRUE(message);
    // Units arrive in coded order, so the index comes from the display time and not from i. This
    // shows that a caption stays with its own picture.
    const auto frame = static_cast<uint8_t>(shown_as(host.sink.units[i]));
    EXPECT_EQ(message->payload,
              (Bytes{0xB5, 0, 0x31, 'G', 'A', '9', '4', 3, 0x41, 0xFF, 0xFC, frame, 0x80, 0xFF}));
  }
}

TEST(Recipes, RgbAndScaledInput) {
  constexpr int kWidth = 200, kHeight = 110;
  Bytes pixels;
  for (int i = 0; i < kWidth * kHeight; ++i) pixels.insert(pixels.end(), {255, 0, 0, 255});
  Host host(settings_with(use_rgb), kClip);
  ASSERT_EQ(host.init(), 0);
  ASSERT_EQ(put_rgba(host.encoder, pixels.data(), kWidth, kHeight), 0);
  ASSERT_EQ(host.done(), 0);

  const referee::Video video = referee::decode(host.sink.stream);
  const size_t luma = kClip.width * kClip.height;
  ASSERT_EQ(video.samples.size(), luma * 3 / 2);
  // Red, by BT.709 in video range.
  EXPECT_NEAR(video.samples[0], 63, 1);
  // The first Cb sample follows the luma plane: 128 - 224 * 0.2126 / 1.8556 is about 102. The last
  // sample of all is Cr, which pure red drives to its upper end, 240.
  EXPECT_NEAR(video.samples[luma], 102, 1);
  EXPECT_NEAR(video.samples.back(), 240, 1);
  EXPECT_EQ(referee::read_stream(host.sink.stream)[0].sps().vui.matrix_coefficients, 1);
}

TEST(Recipes, CompressedInput) {
  constexpr int kPictures = 8;
  const test_host::Result input = test_host::encode(at_constant_rate(kRate), kClip, kPictures);
  for (const ReencodeMode mode : {H264_REENCODE_PASS_THROUGH, H264_REENCODE_TRANSRATE}) {
    // With a target of 20 times the input's rate, transrating too is expected to keep the
    // pictures: both modes must decode to input.recon.
    Host host(at_constant_rate(20 * kRate), kClip);
    ASSERT_EQ(host.init(), 0);
    for (int i = 0; i < kPictures; ++i) {
      const Bytes& bytes = input.units[i].bytes;
      const auto size = static_cast<int32_t>(bytes.size());
      ASSERT_EQ(put_compressed(host.encoder, mode, bytes.data(), size, shown_as(input.units[i])), 0);
    }
    ASSERT_EQ(host.done(), 0);
    EXPECT_EQ(referee::check(host.sink.stream, input.recon), "");
    for (int i = 0; i < kPictures; ++i) {
      EXPECT_EQ(host.sink.units.at(i).timestamps().pts, input.units[i].timestamps().pts);
      EXPECT_EQ(host.sink.units.at(i).timestamps().dts, input.units[i].timestamps().dts);
    }
  }
}

}  // namespace

// Stands outside the unnamed namespace because it defines the function that recipes.h declares
// with C linkage.
void close_sample(OutputStream*, uint32_t bytes, int64_t dts, int64_t pts) {
  g_samples.push_back({bytes, dts, pts});
}

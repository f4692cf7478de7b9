/*
 * Sends H.264 streams through an encoder host as compressed side information and judges what comes
 * out with the referee's reader and decoder. run() is the centre: it starts a host, feeds the
 * stream in chunks, ends it, and gathers return codes, messages, output and the pictures that the
 * preview hook showed. The stream helpers turn bytes into units or frames and back, so that tests
 * can edit a unit and join the rest around it. The expect functions build on both and compare the
 * output with the input's bytes or pictures.
 */
#include "compressed/road_support.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "settings/parameter_parser.h"
#include "syntax/headers/parameter_sets.h"

namespace test_road {
namespace {

// A larger picture is kept only in part, and has_frame() can't match it then.
constexpr size_t kMostKept = 4 << 20;  // a damaged header can claim a huge picture
// The hook finds its target here. It is the list of the RoadHost constructed last, so only one
// host at a time can collect pictures, and it must outlive the calls.
std::vector<Shown>* g_shown;

void keep_picture(const DecodedPictureInfo* info, int32_t time, int32_t bit_depth, int32_t) {
  // The top byte of the fourcc is its last character. For 64 x 48 in I420 the size is 3072 * 3 / 2
  // = 4608 bytes, and twice that above 8 bits.
  const int halves = info->fourcc >> 24 == '0' ? 3 : 4;  // "I420"; of the others as much as "I422" has
  const auto* samples = static_cast<const uint8_t*>(info->picture);
  const size_t size = size_t(info->width) * info->height * halves / 2 << (bit_depth > 8);
  g_shown->push_back({*info, time, bit_depth, Bytes(samples, samples + std::min(size, kMostKept))});
}

OutVideoSettings host_settings(const Fields& fields, const Clip& clip) {
  return test_host::make_settings(kHigh, clip,
                                  Fields{{"write_seq_end_code", 0}, {"num_threads", 1}} + fields);
}

// As rate control takes it: the host's where the stream has no VUI.
double frame_rate_of(const h264::SpsValues& sps) {
  // A tick is the time of a field, hence the 2: a time_scale of 50 with 1 unit in a tick is 25
  // frames per second.
  return sps.vui_parameters_present_flag ? sps.vui.time_scale / (2.0 * sps.vui.num_units_in_tick)
                                         : Clip().rate;
}

h264::SpsValues read_sps(const Bytes& unit) {
  h264::RbspReader reader{std::span(unit).subspan(5)};
  h264::SpsValues sps{};
  EXPECT_TRUE(parse_sps(reader, sps));
  return sps;
}

// The stream must hold an SPS.
h264::SpsValues first_sps(const Bytes& stream) {
  const Units units = split(stream);
  return read_sps(*std::ranges::find(units, 7, type_of));
}

// The first access unit of each frame or pair, and the bytes of the whole.
std::vector<std::pair<referee::AccessUnit, size_t>> frames_with_sizes(const Bytes& stream) {
  std::vector<std::pair<referee::AccessUnit, size_t>> frames;
  bool second_field = false;
  for (referee::AccessUnit& unit : referee::read_stream(stream)) {
    const bool field = unit.slices.at(0).field_pic_flag;
    if (const size_t size = unit.size; second_field)
      frames.back().second += size;
    else
      frames.emplace_back(std::move(unit), size);
    // A field opens a pair and the next unit closes it, so for field, field, frame the flag goes
    // true, false, false. Fields must therefore come in pairs.
    second_field = field && !second_field;
  }
  return frames;
}

double luma_psnr(const referee::Video& a, const referee::Video& b, int frame) {
  const int bytes = a.depth > 8 ? 2 : 1, count = a.width * a.height;
  const auto sample = [&](const referee::Video& v, int i) {
    const uint8_t* at = &v.samples[frame * v.frame_size() + i * bytes];
    return bytes == 1 ? at[0] : at[0] | at[1] << 8;
  };
  // Not 0, so that equal pictures give a large finite value (about 173 dB for 64 x 48 at 8 bits)
  // and no division by zero.
  double error = 1e-9;
  for (int i = 0; i < count; ++i) error += (sample(a, i) - sample(b, i)) * (sample(a, i) - sample(b, i));
  return 10 * std::log10(count * std::pow((1 << a.depth) - 1, 2) / error);
}

Units cut_into_chunks(const Bytes& stream, size_t size) {
  if (size == kAtOnce) return {stream};
  if (size == kByFrames) return split_frames(stream);
  Units chunks;
  for (size_t at = 0; at < stream.size(); at += size)
    chunks.emplace_back(stream.begin() + at, stream.begin() + std::min(at + size, stream.size()));
  return chunks;
}

Outcome run_whole(int mode, const Bytes& stream, const Fields& fields, size_t chunk_size = kAtOnce,
                  bool may_miss_rate = false) {
  Outcome outcome = run(mode, stream, fields, chunk_size);
  if (may_miss_rate)
    std::erase_if(outcome.messages,
                  [](const std::string& m) { return m.find("above the bit_rate") != m.npos; });
  EXPECT_TRUE(outcome.whole);
  EXPECT_EQ(outcome.messages, Messages());
  return outcome;
}

}  // namespace

// Also true if there are no samples at all.
bool Shown::blank() const {
  return std::ranges::all_of(samples, [](uint8_t byte) { return byte == 0; });
}

RoadHost::RoadHost(const Fields& fields, const Clip& clip, HostResourceCallback get_rc)
    : Host(host_settings(fields, clip), clip, get_rc) {
  g_shown = &shown;
}

// The hook travels as an integer word, and has to be set before the first chunk for its picture to
// be kept.
int RoadHost::start() { return init(H264_INIT_PREVIEW_HOOK, {reinterpret_cast<uintptr_t>(&keep_picture)}); }

int RoadHost::put_chunk(int mode, std::span<const uint8_t> bytes, uint32_t tag, uint32_t options,
                        std::vector<uintptr_t> words) {
  const Bytes copy(bytes.begin(), bytes.end());  // so that the sanitizers see a read behind it
  ReencodeInputChunk chunk{tag, int32_t(copy.size()), copy.data()};
  ReencodeSideInfo info{H264_SIDE_COMPRESSED, uint16_t(mode), 0, &chunk, nullptr};
  // The words follow the order of the options, and the side information comes behind those of the
  // caller.
  words.push_back(reinterpret_cast<uintptr_t>(&info));
  options |= H264_FRAME_SIDE_INFO;
  if (mode == kExtract) return put(options, words);
  return h264OutVideoPutFrame(encoder, nullptr, 0, 0, 0, 0, options, words.data());
}

Outcome run(int mode, const Bytes& stream, const Fields& fields, size_t chunk_size) {
  RoadHost host(fields);
  Outcome outcome;
  EXPECT_EQ(host.start(), 0);
  for (const Bytes& chunk : cut_into_chunks(stream, chunk_size))
    outcome.whole &= host.put_chunk(mode, chunk) == 0;
  outcome.whole &= host.done() == 0;
  // The messages are taken after done(), which can still complete and refuse the last picture.
  return {outcome.whole, test_host::take_messages(), std::move(host.sink.stream), std::move(host.sink.units),
          std::move(host.shown)};
}

Fields at_rate(double bit_rate, bool cabac) {
  return {{"bit_rate", bit_rate}, {"entropy_coding_mode", cabac}};
}

// Callers compare the whole list, so a second line fails as well as a wrong text.
Messages dropped_for(const std::string& cause) {
  return {"H.264/AVC Error: compressed input was dropped because of " + cause + "."};
}

// ---- Streams ---------------------------------------------------------------------------------------

Fields operator+(Fields a, const Fields& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

Bytes encode(const Fields& fields, int frames, const Clip& clip, int preset) {
  const Fields plain = {{"write_seq_end_code", 0}, {"num_threads", 1}};
  return test_host::encode(test_host::make_settings(preset, clip, plain + fields), clip, frames, false)
      .stream;
}

Units split(const Bytes& stream) {
  Units units;
  for (const referee::NalUnit& unit : referee::split_units(stream)) {
    const auto start = stream.begin() + unit.offset;
    // Every start code becomes four bytes long: 00 00 01 67 turns into 00 00 00 01 67. The search
    // for the first 1 skips however many zeros the unit had. Code that indexes bytes 4 and 5 of a
    // unit relies on this.
    units.push_back({0, 0, 0});
    units.back().insert(units.back().end(), std::find(start, stream.end(), 1), start + unit.size);
  }
  return units;
}

Bytes join(const Units& units) {
  Bytes stream;
  for (const Bytes& unit : units) stream.insert(stream.end(), unit.begin(), unit.end());
  return stream;
}

Bytes bytes_of(h264::BitWriter& writer) {
  const uint8_t* bytes = writer.bytes();
  return {bytes, bytes + writer.bytes_written()};
}

Units split_frames(const Bytes& stream) {
  Units frames;
  for (const auto& [first, size] : frames_with_sizes(stream))
    frames.emplace_back(stream.begin() + first.offset, stream.begin() + first.offset + size);
  return frames;
}

Bytes edit_sps(const Bytes& stream, const std::function<void(h264::SpsValues&)>& edit) {
  Units units = split(stream);
  // SEI goes, because the syntax of its buffering and timing messages depends on the SPS that is
  // being changed.
  std::erase_if(units, [](const Bytes& unit) { return type_of(unit) == 6; });
  for (Bytes& unit : units) {
    if (type_of(unit) != 7) continue;
    h264::SpsValues sps = read_sps(unit);
    edit(sps);
    h264::BitWriter scratch, out;
    write_sps_nal(scratch, out, sps, 1);
    unit = bytes_of(out);
  }
  return join(units);
}

Bytes with_high_hrd_rate(const Bytes& stream) {
  return edit_sps(stream, [](h264::SpsValues& sps) {
    sps.vui_parameters_present_flag = sps.vui.nal_hrd_parameters_present_flag = 1;
    // The rate is stored in steps of 64 bits per second, as value * 2^(6 + scale) with a scale of
    // 0.
    sps.vui.nal_hrd = {0, 0, 0, {kAmpleRate >> 6}, {1 << 16}, {0}, 23, 23, 23, 0};
  });
}

// ---- Proofs ----------------------------------------------------------------------------------------

bool has_frame(const referee::Video& video, const Bytes& samples) {
  // Searches all frames, since the hook shows pictures in decoding order and the video has them in
  // output order. Samples of another size never match.
  for (int i = 0; i < video.frames && samples.size() == video.frame_size(); ++i)
    if (std::equal(samples.begin(), samples.end(), &video.samples[i * samples.size()])) return true;
  return false;
}

void expect_passes_through(const Bytes& stream, size_t chunk_size) {
  const Outcome outcome = run_whole(kPass, stream, {}, chunk_size);
  const Units frames = split_frames(stream);
  ASSERT_EQ(outcome.units.size(), frames.size());
  ASSERT_EQ(outcome.shown.size(), frames.size());
  for (size_t i = 0; i < frames.size(); ++i) {
    Units expected = split(frames[i]);
    // End of sequence (10), end of stream (11) and types above 12 aren't passed on; filler data
    // (12) is.
    std::erase_if(expected,
                  [](const Bytes& u) { return type_of(u) == 10 || type_of(u) == 11 || type_of(u) > 12; });
    ASSERT_TRUE(outcome.units[i].bytes == join(expected)) << "frame " << i;
    EXPECT_TRUE(outcome.shown[i].blank());
  }
}

void expect_same_pictures(const Bytes& stream, const referee::Video& pictures, bool cabac) {
  const h264::SpsValues sps = first_sps(stream);
  const Units frames = split_frames(stream);
  // The rate that the largest frame would need if all were as large: 10000 bytes at 25 frames per
  // second make 2 Mbit/s. Asking for twice the peak leaves no need to requantize, so the samples
  // must stay the same.
  double peak = 8 * frame_rate_of(sps) * std::ranges::max(frames, {}, &Bytes::size).size();
  if (const h264::HrdParameters& hrd = sps.vui.nal_hrd; sps.vui.nal_hrd_parameters_present_flag)
    peak = std::max(peak, std::ldexp(hrd.bit_rate_value[0], 6 + hrd.bit_rate_scale));
  const Outcome outcome = run_whole(kTransrate, stream, at_rate(2 * peak, cabac));
  EXPECT_EQ(referee::check(outcome.stream, pictures.samples), "") << (cabac ? "to CABAC" : "to CAVLC");
  EXPECT_EQ(outcome.units.size(), frames.size());
  for (const referee::AccessUnit& unit : referee::read_stream(outcome.stream))
    ASSERT_EQ(unit.pps().entropy_coding_mode_flag, cabac);
}

Bytes expect_sound_at_half_rate(const Bytes& stream, const referee::Video& pictures, bool cabac) {
  constexpr double kLeastPsnr = 25;
  // The stream's mean rate: 60000 bytes in 6 frames at 25 per second are 2 Mbit/s, so 1 Mbit/s is
  // asked for.
  const double rate = 8.0 * stream.size() * frame_rate_of(first_sps(stream)) / pictures.frames;
  const Outcome outcome = run_whole(kTransrate, stream, at_rate(rate / 2, cabac), kAtOnce, true);
  const referee::Video output = referee::decode(outcome.stream);
  const auto frames = frames_with_sizes(stream);
  EXPECT_EQ(output.error, "");
  EXPECT_EQ(output.frames, pictures.frames);
  EXPECT_EQ(outcome.shown.size(), frames.size());
  // The loops below index both lists by these counts.
  if (output.frames != pictures.frames || outcome.shown.size() != frames.size()) return outcome.stream;

  for (size_t i = 0; i < frames.size(); ++i) {
    const bool reference = frames[i].first.slices[0].nal_ref_idc;
    // A reference picture must be shown just as the output decodes; for any other the hook must
    // get a blank one.
    if (reference ? has_frame(output, outcome.shown[i].samples) : outcome.shown[i].blank()) continue;
    ADD_FAILURE() << "the hook saw something else of frame " << i << " in decoding order";
    break;
  }
  double worst = 99;
  // Takes the worst frame, as a mean could hide a single broken picture.
  for (int i = 0; i < output.frames; ++i) worst = std::min(worst, luma_psnr(output, pictures, i));
  EXPECT_GT(worst, kLeastPsnr);
  return outcome.stream;
}

}  // namespace test_road

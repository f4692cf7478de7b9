// Input that can't be transrated: the frames before it arrive, one line names the cause, and the next IDR
// picture starts anew.
#include <gtest/gtest.h>

#include "compressed/road_support.h"
#include "reencode/syntax/slice_parser.h"
#include "syntax/headers/parameter_sets.h"
#include "syntax/headers/slice_header.h"

namespace {

using namespace test_road;
using h264::BitWriter;
using h264::ReencodeSliceHeader;
using h264::SpsValues;

// SPS, PPS, and three pictures of two slices each, in CAVLC.
Units good_units(const Fields& fields = {}, const Clip& clip = {64, 48}) {
  Units units = split(encode(kNoB + Fields{{"slice_arg", 2}, {"entropy_coding_mode", 0}} + fields, 3, clip));
  // SEI (6) and access unit delimiters (9) go, so that the places are fixed: 0 is the SPS, 1 the
  // PPS, and picture n has its slices at 2 + 2n and 3 + 2n. With two fields to a frame, frame n
  // starts at 2 + 4n.
  std::erase_if(units, [](const Bytes& unit) { return type_of(unit) == 6 || type_of(unit) == 9; });
  return units;
}

Bytes framed(BitWriter& rbsp, const h264::NalUnitHeader& header) {
  BitWriter out;
  write_rbsp_trailing_bits(rbsp);
  write_nal_unit(rbsp, out, header);
  return bytes_of(out);
}

// Slice `index` gets another header, and keeps its data. Returns its PPS, as the edit has left it.
Bytes edit_slice(Units& units, int index,
                 const std::function<void(ReencodeSliceHeader&, h264::PpsRecord&)>& edit) {
  // A unit from split() has four bytes of start code: the store reads from the NAL header at byte
  // 4, the slice reader from behind it at byte 5.
  h264::ParameterStore sets;
  sets.add_sps(std::span(units[0]).subspan(4));
  const int id = sets.add_pps(std::span(units[1]).subspan(4)).id;
  h264::RbspReader reader{std::span(units[index]).subspan(5)};
  ReencodeSliceHeader header;
  EXPECT_EQ(reencode_parse_slice_header(reader, units[index][4], sets, header), h264::SliceParseResult::kOk);
  // The header refers to this same PPS, so a change here also shapes the header written next, such
  // as the id that it names.
  edit(header, sets.pps(id)->values);
  BitWriter rbsp;
  // The rest is copied bit by bit, as the new header may end at another bit position. That works
  // for CAVLC only, since CABAC data must start on a byte boundary.
  write_slice_header(rbsp, header, header.nal);
  while (reader.more_rbsp_data()) rbsp.put(reader.flag(), 1);
  units[index] = framed(rbsp, header.nal);
  BitWriter pps;
  write_pps_nal(rbsp, pps, *header.sps, *header.pps, 1);
  return bytes_of(pps);
}

Bytes pps_with_slice_groups() {
  BitWriter w;
  w.put(0b1100, 4);  // ids 0, CAVLC
  write_ue(w, 1);    // two groups,
  write_ue(w, 1);    // dispersed
  w.put(0b11000111100, 11);
  return framed(w, {3, 8});
}

struct Refusal {
  const char* name;
  const char* cause;
  size_t frames_before;
  void (*spoil)(Units& units);
};

// Member and Value are template arguments, so the lambda captures nothing and each instance fits
// the plain function pointer in Refusal.
template <auto Member, int Value>
void set_in_sps(Units& units) {
  units = split(edit_sps(join(units), [](SpsValues& sps) { sps.*Member = Value; }));
}

// Pictures 0, 1 and 2 take units 2-3, 4-5 and 6-7, so damage at unit 4 leaves one frame before it
// and damage at unit 6 two.
const Refusal kRefusals[] = {
    {"SliceGroups", "slice groups", 0, [](Units& u) { u[1] = pps_with_slice_groups(); }},
    {"SliceOrder", "a missing slice or arbitrary slice order", 1, [](Units& u) { std::swap(u[4], u[5]); }},
    {"Redundant", "redundant slices", 1,
     [](Units& u) {
       Bytes set = edit_slice(
           u, 4, [](auto& h, auto& pps) { pps.redundant_pic_cnt_present_flag = h.redundant_pic_cnt = 1; });
       // The changed PPS goes right before the edited slice, as the first picture's headers lack
       // redundant_pic_cnt and must still be read with the old set.
       u.insert(u.begin() + 4, std::move(set));
     }},
    {"Partitions", "data partitions", 1, [](Units& u) { u[4][4] = 0x42; }},
    {"Switching", "SP and SI slices", 2,
     [](Units& u) {
       // The bits 1 and 00101 read as first_mb_in_slice 0 and slice_type 4, which is SI.
       u[6] = {0,    0,    0,    1,    0x01, 0b10010111,
               0xff, 0xff, 0xff, 0xff, 0xff, 0xff};  // SI, and ones for the rest
     }},
    {"Grey", "chroma formats other than 4:2:0 and 4:2:2", 0, set_in_sps<&SpsValues::chroma_format_idc, 0>},
    {"FullChroma", "chroma formats other than 4:2:0 and 4:2:2", 0,
     set_in_sps<&SpsValues::chroma_format_idc, 3>},
    {"Deep", "more than 10 bits a sample", 0, set_in_sps<&SpsValues::bit_depth_luma_minus8, 4>},
    {"Depths", "unequal depths of luma and chroma", 0, set_in_sps<&SpsValues::bit_depth_chroma_minus8, 1>},
    {"Lossless", "lossless coding", 0, set_in_sps<&SpsValues::qpprime_y_zero_transform_bypass_flag, 1>},
    {"Huge", "pictures beyond the largest level", 0,
     [](Units& u) {
       // 500 x 500 gives 250000 macroblocks, where the highest levels allow 139264 in a frame.
       set_in_sps<&SpsValues::pic_width_in_mbs_minus1, 499>(u);
       set_in_sps<&SpsValues::pic_height_in_map_units_minus1, 499>(u);
     }},
    {"Crowded", "more reference frames than the largest level holds", 0,
     [](Units& u) {
       // 512 x 272 is exactly 139264 macroblocks, so the size itself is allowed, but the 696320
       // macroblocks of the largest picture buffer hold five such frames, not six.
       set_in_sps<&SpsValues::pic_width_in_mbs_minus1, 511>(u);
       set_in_sps<&SpsValues::pic_height_in_map_units_minus1, 271>(u);
       set_in_sps<&SpsValues::max_num_ref_frames, 6>(u);
     }},
    {"NegativeQp", "a QP below 0", 1,
     [](Units& u) {
       u = split(
           edit_sps(join(u), [](SpsValues& s) { s.bit_depth_luma_minus8 = s.bit_depth_chroma_minus8 = 2; }));
       // The new QP is old - (old + 3) = -3. Only the higher bit depth set above makes that legal:
       // at 10 bits the range goes down to -12.
       edit_slice(u, 4, [](auto& h, auto&) { h.slice_qp_delta -= h.slice_qp() + 3; });
     }},
    {"LoneField", "a field without its partner", 1,
     [](Units& u) {
       u = good_units({{"interlace_mode", 1}}, {352, 300});
       // Units 6 to 9 are the second frame, and this takes its second field.
       u.erase(u.begin() + 8, u.begin() + 10);
     }},
    {"LastFieldAlone", "a field without its partner", 2,
     [](Units& u) {
       u = good_units({{"interlace_mode", 1}}, {352, 300});
       u.erase(u.end() - 2, u.end());
     }},
    {"MixedPps", "slices of one picture with different picture parameter sets", 1,
     [](Units& u) {
       // The slice is edited before the insertion shifts it. Its PPS goes in front of all
       // pictures, so id 200 is known and only the mix of sets is wrong.
       Bytes set = edit_slice(u, 5, [](auto&, auto& pps) { pps.pic_parameter_set_id = 200; });
       u.insert(u.begin() + 2, std::move(set));
     }},
    {"Gap", "a gap in frame_num", 1, [](Units& u) { u.erase(u.begin() + 4, u.begin() + 6); }},
    {"NewSequence", "a new sequence parameter set without an IDR picture", 2,
     [](Units& u) { u.insert(u.begin() + 6, edit_sps(u[0], [](SpsValues& sps) { sps.level_idc = 40; })); }},
    {"NoPps", "a missing parameter set", 2,
     [](Units& u) { edit_slice(u, 6, [](auto&, auto& pps) { pps.pic_parameter_set_id = 9; }); }},
    {"DamagedSps", "a damaged parameter set", 2,
     [](Units& u) { u.insert(u.begin() + 6, Bytes(u[0].begin(), u[0].begin() + 8)); }},
    {"CutHeader", "a damaged slice header", 0, [](Units& u) { u[2].resize(6); }},
    {"CutSlice", "a damaged or incomplete picture", 0, [](Units& u) { u[3].resize(u[3].size() / 2); }},
    {"LostLastSlice", "a damaged or incomplete picture", 2, [](Units& u) { u.pop_back(); }},
    {"LongSlice", "too many bytes in one piece", 1, [](Units& u) { u[5].resize(14'155'777, 0x55); }},
};

void PrintTo(const Refusal& refusal, std::ostream* out) { *out << refusal.name; }

class Refusals : public testing::TestWithParam<Refusal> {};

TEST_P(Refusals, CostThePicturesUpToTheNextIdrPicture) {
  const Bytes good = join(good_units());
  Units spoilt = good_units();
  GetParam().spoil(spoilt);
  const Outcome outcome = run(kTransrate, join({join(spoilt), good}), at_rate(4'000'000));
  EXPECT_FALSE(outcome.whole);
  EXPECT_EQ(outcome.messages, dropped_for(GetParam().cause));
  // The 3 are the pictures of the good stream. This has to be an ASSERT, as last[-3] below needs
  // that many units.
  ASSERT_EQ(outcome.units.size(), GetParam().frames_before + 3);
  const auto last = outcome.units.end();
  EXPECT_EQ(
      referee::check(join({last[-3].bytes, last[-2].bytes, last[-1].bytes}), referee::decode(good).samples),
      "");
}

// Passing through needs less of the input: only data partitions and the overlong slice are lost,
// and the other damage must come out byte for byte.
TEST_P(Refusals, PassThrough) {
  Units spoilt = good_units();
  GetParam().spoil(spoilt);
  const Outcome outcome = run(kPass, join(spoilt));
  const std::string name = GetParam().name;
  const bool lost = name == "Partitions" || name == "LongSlice";
  EXPECT_EQ(outcome.whole, !lost);
  EXPECT_EQ(outcome.messages, lost ? dropped_for(GetParam().cause) : Messages());
  // Partitions loses unit 4 alone and keeps the picture's other slice; LongSlice loses both, 4 and
  // 5.
  if (lost) spoilt.erase(spoilt.begin() + 4, spoilt.begin() + (name == "LongSlice" ? 6 : 5));
  EXPECT_TRUE(outcome.stream == join(spoilt));
}

INSTANTIATE_TEST_SUITE_P(Input, Refusals, testing::ValuesIn(kRefusals),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(Refusal, ADamagedFirstSliceDoesntSplitItsPicture) {
  Units units = good_units();
  units[4].resize(6);
  EXPECT_EQ(run(kPass, join(units)).units.size(), 3u);
}

TEST(Refusal, EachStreamGetsItsLine) {
  Units units = good_units();
  units[1] = pps_with_slice_groups();
  RoadHost host;
  ASSERT_EQ(host.start(), 0);
  for (int stream = 0; stream < 2; ++stream) {
    // Each stream holds the bad sequence twice yet gives one line. After the flush, the next
    // stream on the same host reports again.
    EXPECT_EQ(host.put_chunk(kTransrate, join({join(units), join(units)})), 1);
    host.flush(true);
    EXPECT_EQ(test_host::take_messages(), dropped_for("slice groups"));
  }
}

TEST(Refusal, EveryCallThatDropsAPictureSaysSo) {
  const Units frames = split_frames(encode(kNoB, 6));
  RoadHost host(at_rate(1'000'000));
  ASSERT_EQ(host.start(), 0);
  std::vector<int> results;
  // Frame 2 is left out both times, so frame 3 follows a gap. The calls that complete frames 3, 4
  // and 5 return 1, those that complete the second 0 and 1 return 0, and done() completes the last
  // 3 and returns 1.
  for (int i : {0, 1, 3, 4, 5, 0, 1, 3}) results.push_back(host.put_chunk(kTransrate, frames[i]));
  results.push_back(host.done());
  // A frame is complete with the chunk behind it.
  EXPECT_EQ(results, (std::vector{0, 0, 0, 1, 1, 1, 0, 0, 1}));
  EXPECT_EQ(test_host::take_messages().size(), 2u);
  EXPECT_EQ(host.sink.units.size(), 4u);
}

}  // namespace

/*
 * Holds deblock_picture to the results of a plain filter, on random pictures whose macroblock
 * records follow a case's structure, depth, chroma format and slice type. RandomPicture draws the
 * records and planes from a seed, and FrameBuffer lays the planes out in memory with margins, as
 * whole frames or as one field. The plain filter works in place on the planes, so the unfiltered
 * buffer is copied out first and the expected one afterwards. Each SIMD tier, with and without
 * worker threads, then filters a fresh copy that must match the expected buffer sample for sample.
 */
#include "deblock/deblock.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "deblock/plain_filter_support.h"
#include "runtime/cpu.h"

namespace h264 {
namespace {

enum Structure { kFrame, kFieldPicture, kMbaffFrame };

struct Case {
  const char* name;
  Structure structure;
  int depth, chroma_format;
  SliceType slice_type;
  DeblockMode mode = kFilterAll;
  bool foreign = false;  // as other encoders write: slices of their own kind each, motion for each 4x4 block
};

// The height must be even, since MBAFF takes macroblocks in vertical pairs.
constexpr int kWidth = 7, kHeight = 6;  // macroblocks of the picture
constexpr int kMargin = 32;             // samples beside each line that nobody may touch

// Macroblock records as an encoder could have written them, in slices that start anywhere.
class RandomPicture {
 public:
  // All choices come from one generator, so a seed and a case fix the whole picture, and a new
  // draw anywhere changes all that follow. fill_records() goes first because it appends to
  // slices_, which pic takes over only once complete. pic points into this object, so the object
  // must outlive its use.
  RandomPicture(const Case& c, int seed) : case_(c), random_(seed) {
    fill_records();
    pic.slices = slices_;
    pic.mbs = records_.data();
    pic.mb_width = kWidth, pic.mb_height = kHeight;
    pic.mbaff = c.structure == kMbaffFrame;
    pic.chroma_format = c.chroma_format;
    pic.chroma_qp_offset[0] = one_of(25) - 12;
    pic.chroma_qp_offset[1] = one_of(25) - 12;
    pic.bit_depth = c.depth;
    fill_planes();
  }

  DeblockPicture pic;
  PlainPlane planes[3];

 private:
  int one_of(int n) { return static_cast<int>(random_() % n); }
  bool maybe() { return one_of(2); }

  void add_slice() {
    DeblockSlice& s = slices_.emplace_back();
    s.slice_type = case_.foreign ? one_of(3) : case_.slice_type;
    s.mode = case_.foreign ? one_of(3) : case_.mode;
    // Even offsets from -6 to 6.
    s.filter_offset_a = 2 * one_of(7) - 6;
    s.filter_offset_b = 2 * one_of(7) - 6;
    // Each set names two pictures of its own: 100 and 101, then 102 and 103, then 104 and 105.
    // With turn 0, list 0 of the first set reads 100, 101, 100, 100 and list 1 reads 101, 100,
    // 100, 101, so different indices, also across the lists, can mean the same picture.
    const int turn = one_of(3);
    for (int set = 0; set < 3; ++set)
      for (int list = 0; list < 2; ++list)  // entries repeat each other, as explicit weights need it
        for (int i = 0; i < 4; ++i) s.set_reference(set, list, i, 100 + 2 * set + (turn + list + i) % 3 % 2);
  }

  void fill_records() {
    add_slice();
    const int pair = case_.structure == kMbaffFrame ? 2 : 1;
    u32 slice = 0;
    bool field = case_.structure == kFieldPicture;
    int qp = 30;
    for (int address = 0; address < kWidth * kHeight; ++address) {
      // Slice and field mode change only at the first macroblock of a pair, because both halves of
      // an MBAFF pair must share them.
      if (address % pair == 0) {
        slice += one_of(9) == 0;
        // The number grows by one at most, so one new entry is enough. Cases that are not foreign
        // keep the single entry made at the start.
        if (case_.foreign && slice == slices_.size()) add_slice();
        if (pair == 2) field = maybe();
      }
      // A drift of up to 4 a step gives neighbours different quantisers, from 20 up to the
      // highest, 51.
      qp = std::clamp(qp + one_of(9) - 4, 20, 51);
      MbRecord& mb = records_[address];
      mb.mb_addr = address;
      mb.slice = slice;
      mb.flags = field ? u32{kMbField} : 0;
      // Frame macroblocks use set 0 and those of a field picture set 1. In an MBAFF field pair the
      // top one uses set 1 and the bottom one set 2.
      mb.list_set = !field ? 0 : pair == 2 ? 1 + address % 2 : 1;
      mb.qp_y = static_cast<u8>(qp);
      if (slices_.back().slice_type == kSliceI || one_of(6) == 0)
        fill_intra(mb);
      else
        fill_inter(mb);
    }
  }

  void fill_intra(MbRecord& mb) {
    constexpr u32 kKinds[] = {kMbIntraNxN, kMbIntraNxN | kMbTransform8x8, kMbIntra16x16, kMbPcm};
    mb.flags |= kKinds[one_of(4)];
    // Bits 1 to 16 stand for the 4x4 blocks; bit 0 is drawn for intra macroblocks only, as the
    // masks in fill_inter() leave it out.
    mb.luma_cbf = random_() & 0x1FFFF;
  }

  // Draws a partition and then motion that agrees with it: quarters of one partition copy the
  // first one's entries, so no false motion edge arises inside it. A skipped or direct macroblock
  // in a B slice may have different motion in each quarter, a skipped one in a P slice has one
  // motion for all.
  void fill_inter(MbRecord& mb) {
    const bool b_slice = slices_.back().slice_type == kSliceB;
    const int kind = one_of(6);  // four partitions, skip, direct
    mb.partition = static_cast<u8>(kind < 4 ? kind : 0);
    mb.flags |= kind == 4 ? kMbSkip : kind == 5 && b_slice ? kMbDirect : kind == 3 ? kMbInter8x8 : kMbInter;
    const bool derived = b_slice && mb.flags & (kMbSkip | kMbDirect);
    for (int k = 0; k < 4; ++k) {
      // The quarter whose motion this one shares.
      const int like = derived || kind == 3        ? k
                       : mb.partition == kPart16x8 ? k & 2
                       : mb.partition              ? k & 1
                                                   : 0;
      // A mask of the lists in use: 1 for list 0, 2 for list 1, 3 for both. P slices have list 0
      // only, and an entry of an unused list keeps its default.
      const int lists = b_slice ? 1 + one_of(3) : 1;
      for (int l = 0; l < 2; ++l) {
        // Horizontal vectors of 0, 3 or 6 quarter samples differ by 3 or 6, on either side of the
        // standard's limit of 4 for filtering an edge.
        MotionEntry& e = mb.motion[4 * l + k];
        if (like != k)
          e = mb.motion[4 * l + like];
        else if (lists >> l & 1)
          e = {{i16(3 * one_of(3)), i16(one_of(3))}, one_of(8) ? 0 : one_of(4)};
      }
    }
    if (case_.foreign && (derived || kind == 3) && maybe()) {
      // fine_ has its full size from the start, so the pointer stored in the record stays valid.
      FineMotion& fine = fine_[mb.mb_addr];
      // Only blocks whose quarter uses the list get a vector. The horizontal steps of 2 reach a
      // difference of exactly 4.
      for (int l = 0; l < 2; ++l)
        for (int b = 0; b < 16; ++b)
          if (mb.motion[4 * l + quarter_of_block(b)].ref_idx >= 0)
            fine.mv[l][b] = {i16(2 * one_of(3)), i16(one_of(3))};
      mb.fine = &fine;
    }
    if (mb.flags & kMbSkip || maybe()) return;
    if (maybe()) {
      mb.flags |= kMbTransform8x8;
      // An 8x8 transform marks all four of its blocks at once. For the first quarter the mask is 2
      // * 0x33 = 0x66, bits 1, 2, 5 and 6, which are blocks 0, 1, 4 and 5 in raster order.
      for (int first : {0, 2, 8, 10}) mb.luma_cbf |= maybe() ? 2u * 0x33 << first : 0;
    } else {
      // Two draws combined set each bit with a chance of one in four, so many blocks stay without
      // coefficients.
      mb.luma_cbf = random_() & random_() & 0x1FFFE;
    }
  }

  // Blocks with steps between them, from gentle to hard, some of them at the ends of the range.
  void fill_planes() {
    const int scale = 1 << (case_.depth - 8), maximum = (1 << case_.depth) - 1;
    for (int p = 0; p < 3; ++p) {
      PlainPlane& plane = planes[p];
      // Chroma has 8x8 samples a macroblock in 4:2:0, 8x16 in 4:2:2 and 16x16 in 4:4:4.
      plane.width = kWidth * (p && case_.chroma_format != 3 ? 8 : 16);
      plane.height = kHeight * (p && case_.chroma_format == 1 ? 8 : 16);
      plane.samples.resize(size_t(plane.width) * plane.height);
      const int base = maybe() ? 128 : maybe() ? 4 : 250;
      for (int y = 0; y < plane.height; y += 4)
        for (int x = 0; x < plane.width; x += 4) {
          // The levels of the blocks spread over 2, 14 or 26 values, so some edges are faint and
          // others are steps that the filter may have to leave alone.
          const int level = base + one_of(2 + 12 * one_of(3)), noise = 1 + one_of(4);
          for (int i = 0; i < 16; ++i)
            plane.at(x + i % 4, y + i / 4) =
                std::clamp((level + one_of(noise)) * scale + one_of(scale), 0, maximum);
        }
    }
  }

  const Case& case_;
  std::mt19937 random_;
  std::vector<MbRecord> records_ = std::vector<MbRecord>(kWidth * kHeight);
  std::vector<FineMotion> fine_ = std::vector<FineMotion>(kWidth * kHeight);
  std::vector<DeblockSlice> slices_;
};

// The planes as the encoder holds them: a field has every other line of its frame.
template <class Pel>
struct FrameBuffer {
  std::vector<Pel> lines[3];
  int stride[3], first[3], step;

  // A field case uses the lower field: its first sample lies one line down and its lines are two
  // strides apart. The value 77 fills the margins and the other field, where a stray write then
  // shows.
  FrameBuffer(const PlainPlane planes[3], bool field) : step(1 + field) {
    for (int p = 0; p < 3; ++p) {
      stride[p] = planes[p].width + 2 * kMargin;
      first[p] = kMargin + (field ? stride[p] : 0);
      lines[p].assign(size_t(stride[p]) * planes[p].height * step, Pel(77));
      for (int y = 0; y < planes[p].height; ++y)
        std::copy_n(&planes[p].samples[size_t(y) * planes[p].width], planes[p].width,
                    &lines[p][first[p] + size_t(y) * step * stride[p]]);
    }
  }

  // The picture comes by value, so the pointers and strides set here do not reach the caller's
  // copy.
  void filter(DeblockPicture pic, SimdTier tier, Wavefront& rows, SharedThreadPool* pool) {
    for (int p = 0; p < 3; ++p) pic.planes.origin[p] = &lines[p][first[p]];
    pic.luma_stride = step * stride[0];
    pic.chroma_stride = step * stride[1];
    pic.tier = tier;
    deblock_picture(pic, rows, pool, pool ? pool->GetThreadCount() + 1 : 1);
  }
};

class Deblock : public testing::TestWithParam<Case> {
 protected:
  template <class Pel>
  void compare(int seed) {
    static const CExtAllacator heap;
    static SharedThreadPool pool(heap, 3, 1);
    Wavefront rows;
    ASSERT_TRUE(rows.init(kHeight, heap));

    RandomPicture picture(GetParam(), seed);
    const bool field = GetParam().structure == kFieldPicture;
    // This must come before plain_deblock(), which overwrites the planes.
    const FrameBuffer<Pel> coded(picture.planes, field);
    plain_deblock(picture.pic, picture.planes);
    const FrameBuffer<Pel> expected(picture.planes, field);
    for (int p = 0; p < 3; ++p) planes_changed_ += coded.lines[p] != expected.lines[p];
    for (int tier = 0; tier <= int(simd_tier(0)); ++tier)
      for (SharedThreadPool* workers : {static_cast<SharedThreadPool*>(nullptr), &pool}) {
        FrameBuffer<Pel> filtered = coded;
        filtered.filter(picture.pic, SimdTier(tier), rows, workers);
        for (int p = 0; p < 3; ++p) {
          // The comparison runs over the whole buffer, so it also covers the margins and the lines
          // of the other field.
          const auto [at, other] =
              std::mismatch(filtered.lines[p].begin(), filtered.lines[p].end(), expected.lines[p].begin());
          const int i = int(at - filtered.lines[p].begin());
          ASSERT_TRUE(at == filtered.lines[p].end())
              << "seed " << seed << ", tier " << tier << (workers ? ", workers" : "") << ", plane " << p
              << ", x " << i % filtered.stride[p] - kMargin << ", line " << i / filtered.stride[p] << ": "
              << int(*at) << " for " << int(*other);
        }
      }
  }

  int planes_changed_ = 0;
};

TEST_P(Deblock, EqualsThePlainFilter) {
  constexpr int kPictures = 60;
  for (int seed = 0; seed < kPictures && !HasFatalFailure(); ++seed)
    GetParam().depth == 8 ? compare<u8>(seed) : compare<u16>(seed);
  // The 60 pictures have 180 planes, and more than 120 must change, or equal results would prove
  // little.
  EXPECT_GT(planes_changed_, 2 * kPictures) << "too little to filter";
}

constexpr Case kCases[] = {
    {"FrameI420", kFrame, 8, 1, kSliceI},
    {"FrameP420", kFrame, 8, 1, kSliceP},
    {"FrameB420", kFrame, 8, 1, kSliceB},
    {"FrameP420WithinSlices", kFrame, 8, 1, kSliceP, kFilterWithinSlices},
    {"FrameB422Of10Bits", kFrame, 10, 2, kSliceB},
    {"FrameP420Of9Bits", kFrame, 9, 1, kSliceP},
    {"FrameB444", kFrame, 8, 3, kSliceB},
    {"FieldP420", kFieldPicture, 8, 1, kSliceP},
    {"FieldB422Of10Bits", kFieldPicture, 10, 2, kSliceB},
    {"MbaffI420", kMbaffFrame, 8, 1, kSliceI},
    {"MbaffP420", kMbaffFrame, 8, 1, kSliceP},
    {"MbaffB420Of10Bits", kMbaffFrame, 10, 1, kSliceB},
    {"MbaffB422", kMbaffFrame, 8, 2, kSliceB},
    {"MbaffB422Of10BitsWithinSlices", kMbaffFrame, 10, 2, kSliceB, kFilterWithinSlices},
    {"MbaffP444Of10Bits", kMbaffFrame, 10, 3, kSliceP},
    {"ForeignFrame420", kFrame, 8, 1, kSliceB, kFilterAll, true},
    {"ForeignField422Of10Bits", kFieldPicture, 10, 2, kSliceB, kFilterAll, true},
    {"ForeignMbaff420", kMbaffFrame, 8, 1, kSliceB, kFilterAll, true},
};
// The case names become part of the test names, so they must be unique and made of letters, digits
// and underscores.
INSTANTIATE_TEST_SUITE_P(Pictures, Deblock, testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace h264

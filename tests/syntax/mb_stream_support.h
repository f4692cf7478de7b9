// Streams of random macroblocks: records as the analysis would leave them, and the least of headers round
// them.
#pragma once

#include <random>
#include <vector>

#include "records/slice.h"
#include "syntax/bitstream/bit_writer.h"
#include "syntax/bitstream/cabac.h"

namespace h264 {

enum class Structure { Frame, Field, Mbaff };

struct StreamShape {
  Structure structure = Structure::Frame;
  int chroma_format_idc = 1;
  int bit_depth = 8;
  bool transform_8x8 = true;
  int pictures = 30;  // frames, or fields
};

// The levels of a macroblock in scan order, as a decoder of either entropy code has to see them.
struct RandomLevels {
  i16 luma_dc[16] = {};
  i16 luma[16][16] = {};  // blocks in raster order; AC blocks from entry 1 on
  i16 luma8[4][64] = {};
  i16 chroma_dc[2][16] = {};
  i16 chroma[2][16][15] = {};  // likewise; two blocks a row but for 4:4:4
  i16 pcm[kLevelsPerMb] = {};
  bool operator==(const RandomLevels&) const = default;
};

struct RandomSlice {
  int type = kSliceI;
  int qp = 26;
  int cabac_init_idc = 0;
  int first_mb = 0, end_mb = 0;  // in coding order; whole pairs in MBAFF frames
  int active_refs[2] = {};
};

struct RandomPicture {
  std::vector<RandomSlice> slices;
  std::vector<MbRecord> records;  // in coding order
  std::vector<RandomLevels> levels;
};

class RandomStream {
 public:
  static constexpr int kWidth = 6, kHeight = 6;  // macroblocks of a frame

  RandomStream(const StreamShape& shape, unsigned seed);

  const StreamShape shape;
  std::vector<RandomPicture> pictures;

 private:
  int any(int n) { return static_cast<int>(random_() % n); }
  bool chance(int percent) { return any(100) < percent; }
  void make_picture(int index);
  void make_macroblock(RandomPicture& picture, const RandomSlice& slice, int mb);
  void make_intra(MbRecord& mb, int slice_type, bool interior);
  void make_inter(MbRecord& mb, const RandomSlice& slice);
  void make_levels(MbRecord& mb, RandomLevels& levels);
  void fill(i16* levels, int count, int limit);
  int active_refs(const MbRecord& mb, const RandomSlice& slice, int list) const;

  std::mt19937 random_;
};

// Called round every macroblock with the writing context.
struct MacroblockObserver {
  virtual ~MacroblockObserver() = default;
  virtual void before(const MbWriterContext&) {}
  virtual void after(const MbWriterContext&, i32 /*bits*/) {}
  virtual void slice_done(const SliceEncoder&, i64 /*data_bits*/) {}
};

// The stream with either entropy code.
std::vector<u8> write_stream(const RandomStream& stream, bool cabac, MacroblockObserver* observer = nullptr);

}  // namespace h264

// What every coding folder needs of an instance: settings, derived parameters, geometry, cost tables and the
// kernel tables that the instance chose. Filled when a session starts, read-only while pictures are coded,
// except for the intra-refresh position, which the encoding loop moves.
#pragma once

#include "kernels/kernel_table.h"
#include "runtime/host.h"
#include "runtime/types.h"
#include "settings/enc_settings.h"
#include "settings/stream_params.h"

namespace h264 {

template <class Pel>
struct KernelTableIntra;
template <class Pel>
struct KernelTableTq;

// The shape of one plane. Sizes count samples.
struct PlaneGeometry {
  i32 width = 0, height = 0;
  i32 aligned_width = 0, aligned_height = 0;
  i32 padding = 0;      // border columns on each side; border rows too (doubled when coding interlaced)
  i32 stride = 0;       // aligned_width + 2 x padding
  i32 plane_size = 0;   // aligned_width x aligned_height
  i32 buffer_size = 0;  // borders included
};

struct SearchPoint {
  i16 x = 0, y = 0;  // whole samples
};

// Costs of motion vectors and the step patterns of the motion search. Built by init_me_tables.
struct MvCostTables {
  static constexpr int kMaxDelta = 16382;
  const u8* cost[52][4] = {};  // centre of a table valid for -kMaxDelta..kMaxDelta: by QP and lambda variant
  SearchPoint coarse[64];
  i32 coarse_count = 0;
  i32 pattern_index = 0;
  i32 pattern_offset[2][9] = {};  // y x stride + x; [1] with the stride of a field
  i32 small_offset[2][5] = {};
  i32 pattern_count = 0;
  i32 small_count = 5;
  const SearchPoint* pattern = nullptr;  // the last point of both lists is the centre
  const SearchPoint* small = nullptr;
};

// The band of macroblock rows that is refreshed with intra macroblocks.
struct IntraRefreshWindow {
  i32 start = 0;  // first row
  i32 split = 0;  // AIRMode 4: every split-th row from start on
  i32 width = 0;  // rows a picture
};

struct CodingContext {
  const EncSettings* settings = nullptr;
  const SettingsLinks* links = nullptr;
  const PictureFormat* format = nullptr;
  const SpsValues* sps = nullptr;
  const AuxPictureValues* aux = nullptr;
  const PlaneGeometry* luma = nullptr;
  const PlaneGeometry* chroma = nullptr;  // all zero without chroma
  const PlaneGeometry* mb_map = nullptr;

  i32 rd_lambda[52] = {};
  MvCostTables mv_cost;

  IntraRefreshWindow refresh;         // moved by the encoding loop when it fetches a picture
  u16 denoise_threshold[2][64] = {};  // luma, chroma: source denoising, by coefficient

  // The block for the settings message; another one may come with an IDR picture.
  const u8* settings_info = nullptr;
  i32 settings_info_size = 0;
  bool monitor_open = false;  // somebody reads the quality monitor

  CExtAllacator alloc;

  // Chosen by the instance; those of the other sample width stay null.
  SimdTier tier = SimdTier::Portable;
  i32 bit_depth = 8;  // 8, 9 or 10, luma and chroma
  const KernelTable<u8>* kernels8 = nullptr;
  const KernelTable<u16>* kernels16 = nullptr;
  const KernelTableIntra<u8>* intra8 = nullptr;
  const KernelTableIntra<u16>* intra16 = nullptr;
  const KernelTableTq<u8>* tq8 = nullptr;
  const KernelTableTq<u16>* tq16 = nullptr;

  template <class Pel>
  const KernelTable<Pel>& kernels() const {
    if constexpr (sizeof(Pel) == 1)
      return *kernels8;
    else
      return *kernels16;
  }
  template <class Pel>
  const KernelTableIntra<Pel>& intra() const {
    if constexpr (sizeof(Pel) == 1)
      return *intra8;
    else
      return *intra16;
  }
  template <class Pel>
  const KernelTableTq<Pel>& tq() const {
    if constexpr (sizeof(Pel) == 1)
      return *tq8;
    else
      return *tq16;
  }

  bool field_pictures() const { return sps->field_pictures; }
  bool mbaff() const { return sps->mb_adaptive_frame_field_flag; }
  bool deep() const { return bit_depth > 8; }
  i32 mb_width() const { return mb_map->width; }    // macroblocks a row
  i32 mb_height() const { return mb_map->height; }  // macroblock rows of a frame
};

}  // namespace h264

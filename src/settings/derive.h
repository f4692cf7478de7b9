// From settings to everything that the parameter sets say and the coding folders need: one pure function,
// used when a session starts, when a change of settings is adopted and when a host asks for the headers
// alone.
#pragma once

#include "settings/coding_context.h"
#include "settings/enc_settings.h"
#include "settings/stream_params.h"

namespace h264 {

struct StreamParams {
  PlaneGeometry luma;
  PlaneGeometry chroma;  // all zero without chroma
  PlaneGeometry mb_map;
  SpsValues sps{};
  AuxPictureValues aux{};
  PpsList pps;
  i32 sei_mask = 0;  // belongs into EncSettings::SeiMask
};

// `settings` have passed validate_settings. `sequence` counts the restarts of a stream: each one gives all
// parameter sets new ids, so that a decoder can't mix them up with those before.
StreamParams derive_stream_params(const EncSettings& settings, const PictureFormat& format, i32 sequence = 0);

// The three geometries alone.
void derive_geometry(const EncSettings& settings, const PictureFormat& format, StreamParams& params);

// Table E-1, aspect_ratio_idc 1 to 16.
inline constexpr i32 kSarTable[][2] = {{1, 1},    {12, 11}, {10, 11}, {16, 11}, {40, 33}, {24, 11},
                                       {20, 11},  {32, 11}, {80, 33}, {18, 11}, {15, 11}, {64, 33},
                                       {160, 99}, {4, 3},   {3, 2},   {2, 1}};

struct AspectRatio {
  i32 idc;  // aspect_ratio_idc; 255 with the two sizes
  i32 width;
  i32 height;
};
AspectRatio derive_aspect_ratio(const EncSettings& settings, const PictureFormat& format);

// The lists in force for these settings and, in `lists`, what a parameter set that carries them says.
void derive_scaling_lists(const EncSettings& settings, ScalingLists& lists);

// Fills in the weights of every list that isn't given entry by entry (Table 7-2). `sequence`: the lists that
// a picture parameter set falls back on, null for those of a sequence.
void resolve_scaling_lists(ScalingLists& lists, const ScalingLists* sequence);

}  // namespace h264

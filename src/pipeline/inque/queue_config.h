// What the input queue takes from the settings: copied when a session starts, so that a change of settings
// can't reach pictures under way.
#pragma once

#include "settings/coding_context.h"

namespace h264 {

struct SourceQueueConfig {
  // Pictures.
  PlaneGeometry luma, chroma;  // chroma all zero for 4:0:0
  i32 mb_width = 0, mb_height = 0;
  i32 bit_depth = 8;
  i32 chroma_format = 1;
  bool field_coding = false;  // every picture is coded as two fields
  i32 interlace_mode = 0;     // 0 progressive, 1 field pictures, 2 mixed
  bool top_field_first = false;
  i32 pixel_range_conversion = 0;
  i32 deinterlace_mode = 0;
  i32 colour_table_index[3] = {2, 2, 2};  // codes of H.264: primaries, transfer, matrix
  const KernelTable<u8>* kernels8 = nullptr;
  const KernelTable<u16>* kernels16 = nullptr;

  // Key frames; distances in frames.
  i32 idr_interval = 0;
  i32 min_idr_interval = 0;
  bool idr_on_multiples = false;  // a frame number that the interval divides is a key frame too
  i32 idr_frequency = 1;          // every n-th key frame is an IDR picture
  bool scene_detection = false;
  bool mark_end_of_sequence = false;

  // B frames and references.
  i32 b_frames = 0;
  bool b_reference = false;  // a flat group with a reference among its B frames
  bool b_pyramid = false;
  bool adaptive_b = false;
  bool leading_pictures = false;  // B frames before a key frame follow it as its leading pictures
  i32 weighted_pred_mode = 0;     // 1 in P slices, 2 in B slices

  // Sizes; all count frames.
  i32 buffering_frames = 0;
  i32 lookahead_depth = 0;  // must be queued behind a frame before it is handed out; 0 when synchronous
  i32 pictures_in_flight = 1;
  bool synchronous = false;  // put-frame returns when the frame is coded
  i32 num_threads = 1;

  // Time.
  i32 display_wait = 0;  // frames from decoding to display, without pulldown
  i32 pulldown_mode = 0;
  i32 pulldown_delay_cap = 0;  // fields; where the host chooses how long frames last

  // Analysis and masking.
  bool intra_only = false;
  i32 search_range = 0, search_mode = 0;
  u16 analysis_weights[64] = {};  // weights of 8x8 coefficients
  i32 masking_strengths[3] = {};  // luma, contrast, complexity
  i32 fgo_strength = 0;           // 0: no grain estimate

  bool deep() const { return bit_depth > 8; }
  i32 mb_count() const { return mb_width * mb_height; }
  i32 ring_depth() const { return pictures_in_flight + buffering_frames + b_frames + 3; }

  template <class Pel>
  const KernelTable<Pel>& kernels() const {
    if constexpr (sizeof(Pel) == 1)
      return *kernels8;
    else
      return *kernels16;
  }
};

// Frames that the encoding side knows behind each picture.
i32 lookahead_depth(const EncSettings& settings, i32 pictures_in_flight);

// Range, deinterlacing and colours of the import. Only the host thread reads them, so they can follow a
// change.
void fill_conversion(SourceQueueConfig& config, const EncSettings& settings, const SpsValues& sps);

// analysis_weights: 64 weights, row 0 of the intra luma multipliers for 8x8 blocks.
SourceQueueConfig fill_queue_config(const CodingContext& coding, i32 pictures_in_flight,
                                    const u16* analysis_weights);

}  // namespace h264

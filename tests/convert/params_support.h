// The parameter block that the engine would give a format pair, for tests that call row kernels directly.
#pragma once

#include "convert/format_params.h"

namespace h264 {

// Pictures count for their colour descriptions only; the default is BT.709.
struct PairOptions {
  bool full_range = true;
  bool use_float = false;
  TransferCurves curves = {};
  PictureDescriptor source = {}, destination = {};
};

inline PictureDescriptor with_luma_weights(float kr, float kb) {
  return {.matrix = kCustomMatrix, .kr = kr, .kb = kb};
}

struct PairBlock {
  PairBlock(PixelFormat from, PixelFormat to, const PairOptions& options = {}) { derive(from, to, options); }

  // Again, with the same tables.
  void derive(PixelFormat from, PixelFormat to, PairOptions options) {
    FormatDescription source, destination;
    cc_describe_format(source, from, 1, options.full_range);
    cc_describe_format(destination, to, 1, options.full_range);
    cc_resolve_colour_description(options.source);
    cc_resolve_colour_description(options.destination);
    FormatStageArgs args{source,        destination, options.source, options.destination, options.use_float,
                         options.curves};
    result = cc_fill_format_params(params, args, tables);
    use_float = args.use_float;
  }

  TransferTables tables;
  FormatParams params = {};
  int result = kConverted;
  bool use_float = false;
};

}  // namespace h264

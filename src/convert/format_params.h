// Derives the parameter block of a step between two pixel formats.
//
//   FormatStageArgs args{from, to, source_picture, destination_picture, entry.force_float};
//   if (const int error = cc_fill_format_params(params, args, tables)) return error;
//   ... take the entry's float records if args.use_float, else the fixed-point ones
#pragma once

#include "convert/format_description.h"
#include "convert/kernels/params.h"
#include "convert/transfer_tables.h"

namespace h264 {

struct FormatStageArgs {
  const FormatDescription &source, &destination;                  // of the step
  const PictureDescriptor &source_picture, &destination_picture;  // of the conversion, colours resolved
  bool use_float = false;  // the caller's wish; also set here for weights that fixed point can't hold
  TransferCurves curves = {};
};

// Returns kConverted, kConvertNoMemory, or kConvertBadArgument for a degenerate colour description or
// luminance. The block may point into `tables`, and holds until they are prepared for another shape.
int cc_fill_format_params(FormatParams& params, FormatStageArgs& args, TransferTables& tables);

}  // namespace h264

// A stage makes one row of its output planes from a few rows of its input planes.
//
// It is built once for a plan, keeps nothing from row to row and serves all slices at the same time, so the
// samples can't depend on where a slice begins. Finding the rows, also at the picture's edges, is the
// engine's business (slice.h).
#pragma once

#include "convert/kernels/row.h"
#include "convert/options.h"
#include "convert/route.h"
#include "runtime/host.h"

namespace h264 {

class TransferTables;

inline constexpr int kMaxWindowRows = 8;

// The input rows first, first + step, and so on. They may lie outside the plane: the nearest row inside
// stands in, with a step of 2 the nearest of the same field if that field has a row.
struct RowWindow {
  int first = 0;
  int rows = 1;  // more than one only in a stage with one input plane
  int step = 1;
};

class ConversionStage {
 public:
  virtual ~ConversionStage() = default;

  // Rows count from the top of their plane.
  virtual RowWindow window(int row) const { return {row}; }
  // `dst` has a row of each output plane; `src` one of each input plane, or the window. They never overlap.
  virtual void make_row(u8* const dst[], const u8* const src[], int row) const = 0;
};

using StagePtr = HostPtr<ConversionStage>;

// All that a builder may ask. The references last only for the call; the tables last as long as the stage.
struct StageRequest {
  const RouteStep& step;
  const PictureDescriptor &source, &destination;  // of the whole conversion, colours resolved
  const ConvertOptions& options;
  DeinterlaceMethod method;  // that of the options in a plane's first vertical resampling step, else Off
  bool fields_apart;         // vertical filters take each field by itself
  SimdTier tier;             // Portable: no vector record is used
  TransferTables& tables;
  CExtAllacator allocator;
};

// A builder returns a ConvertResult, or throws std::bad_alloc.
using StageBuilder = int(const StageRequest& request, StagePtr& stage);

StageBuilder cc_build_format_stage;
StageBuilder cc_build_matrix_stage;
StageBuilder cc_build_brightness_stage;
StageBuilder cc_build_sharpness_stage;
StageBuilder cc_build_mask_stage;
StageBuilder cc_build_vresample_stage;  // also deinterlaces
StageBuilder cc_build_hresample_stage;
StageBuilder cc_build_hscale_stage;
StageBuilder cc_build_vscale_stage;
StageBuilder cc_build_remap_stage;
StageBuilder cc_build_swap_stage;

// The two kernels of an entry that share a row: the vector kernel has the whole steps, the portable one the
// rest.
class BoundKernels {
 public:
  // For a step that makes a row from one row of each input, and counts the samples of its first input plane.
  BoundKernels(const ConverterEntry& entry, Precision precision, const RouteStep& step);

  void operator()(u8* const dst[], const u8* const src[], const void* params) const;

 private:
  RowKernel vector_, portable_;
  int vector_count_ = 0, portable_count_;
  int inputs_, outputs_;
  size_t dst_offset_[3] = {}, src_offset_[3] = {};  // where the portable kernel begins
};

// The stage of a step that needs no more than its kernels and their block.
template <class Params>
class KernelStage final : public ConversionStage {
 public:
  KernelStage(const BoundKernels& kernels, const Params& params) : kernels_(kernels), params_(params) {}

  void make_row(u8* const dst[], const u8* const src[], int) const override { kernels_(dst, src, &params_); }

 private:
  const BoundKernels kernels_;
  const Params params_;
};

}  // namespace h264

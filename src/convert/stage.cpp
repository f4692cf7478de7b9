/*
 * Binds a row step to its kernels and swaps neighbouring rows. BoundKernels picks a vector and a
 * portable kernel when it is built and fixes how many samples and bytes the first one covers; each
 * call then runs both on the same row. The swap stage needs no kernel: it copies whole rows and
 * leaves the reordering to its window.
 */
#include "convert/stage.h"

#include <cstring>

namespace h264 {
namespace {

// Falls back to the neutral record, which may have no kernel either.
const ConverterRecord& cc_pick_record(const ConverterEntry& entry, KernelForm form, Precision precision) {
  const ConverterRecord& wanted = entry.record[form][precision];
  return wanted.kernel ? wanted : entry.record[form][kNeutral];
}

// A last row without a partner keeps its place: it is the nearest to the one that it asks for.
class SwapStage final : public ConversionStage {
 public:
  explicit SwapStage(const RouteStep& step) : bytes_(step.before.row_bytes(step.plane())) {}

  RowWindow window(int row) const override { return {row ^ 1}; }
  void make_row(u8* const dst[], const u8* const src[], int) const override {
    std::memcpy(dst[0], src[0], bytes_);
  }

 private:
  const size_t bytes_;
};

}  // namespace

int cc_build_swap_stage(const StageRequest& request, StagePtr& stage) {
  stage = make_host<SwapStage>(request.allocator, request.step);
  return kConverted;
}

BoundKernels::BoundKernels(const ConverterEntry& entry, Precision precision, const RouteStep& step)
    : inputs_(step.inputs.count), outputs_(step.outputs.count) {
  const ConverterRecord& vector = cc_pick_record(entry, kVectorForm, precision);
  const int count = step.before.columns(step.plane());
  vector_ = vector.kernel;
  portable_ = cc_pick_record(entry, kPortableForm, precision).kernel;
  // With 100 columns and 16 pixels a step, 96 go to the vector kernel and 4 to the portable one.
  // Without a vector kernel the portable one takes them all.
  if (vector_) vector_count_ = count - count % vector.pixels_per_step;
  portable_count_ = count - vector_count_;

  // Planes may be subsampled differently, so the split is turned into picture pixels first and
  // then into bytes of each plane.
  const u64 pixels = u64{step.before.subsampling[step.plane()].horizontal} * vector_count_;
  for (int k = 0; k < inputs_; ++k) src_offset_[k] = step.before.bytes_of(step.inputs.plane[k], pixels);
  for (int k = 0; k < outputs_; ++k) dst_offset_[k] = step.after.bytes_of(step.outputs.plane[k], pixels);
}

void BoundKernels::operator()(u8* const dst[], const u8* const src[], const void* params) const {
  if (vector_count_) vector_(dst, src, vector_count_, params);
  if (!portable_count_) return;
  u8* dst_rest[3] = {};
  const u8* src_rest[3] = {};
  for (int k = 0; k < outputs_; ++k) dst_rest[k] = dst[k] + dst_offset_[k];
  for (int k = 0; k < inputs_; ++k) src_rest[k] = src[k] + src_offset_[k];
  portable_(dst_rest, src_rest, portable_count_, params);
}

}  // namespace h264

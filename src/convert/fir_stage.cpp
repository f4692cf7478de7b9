/*
 * Applies a polyphase filter bank to one plane, either along its rows or down its columns. The
 * constructors choose a kernel by tap count, sample depth and processor tier, and make_row then
 * only reads what they prepared. The horizontal stage unrolls the bank into tables that its kernel
 * walks along the row. The vertical stage keeps the bank itself: window names the source rows of
 * an output row, and make_row applies the taps of the same bank output to them.
 */
#include "convert/fir_stage.h"

#include <algorithm>

#include "convert/kernels/stage_kernels.h"

namespace h264 {
namespace {

// A vertical window asks for one source row per tap.
static_assert(kMaxTaps <= kMaxWindowRows);

FirOutput output_of(const RouteStep& step, const PolyphaseTable& bank) {
  const int plane = step.plane();
  return {bank.shift, static_cast<int>(step.after.minimum[plane]),
          static_cast<int>(step.after.maximum[plane])};
}

// Scaling 1920 to 960 has period 2 and one phase, which is Half. 1920 to 1280 has period 3 and two
// phases, which is Any.
RowRatio ratio_of(const PolyphaseTable& bank) {
  if (bank.period == 2 && bank.phase_count() == 1) return RowRatio::Half;
  return bank.period == 1 && bank.phase_count() == 2 ? RowRatio::Double : RowRatio::Any;
}

class HorizontalFirStage final : public ConversionStage {
 public:
  HorizontalFirStage(const StageRequest& request, const PolyphaseTable& bank)
      : start_(request.allocator),
        taps_(request.allocator),
        byte_taps_(request.allocator),
        width_(request.step.after.columns(request.step.plane())) {
    const RouteStep& step = request.step;
    const int bits = step.before.bits[step.plane()];
    const StageKernels& kernels = stage_kernels(request.tier);
    kernel_ = (bank.tap_count == 4 ? kernels.hfir4 : kernels.hfir8)(bits);
    lay_out_tables(bank, bits);
    params_.phases = bank.phase_count();
    params_.period = bank.period;
    params_.ratio = ratio_of(bank);
    params_.source_width = step.before.columns(step.plane());
    params_.output = output_of(step, bank);
    // Has to come last, since it reads the ratio and the source width set above.
    find_inner_outputs(bank);
  }

  void make_row(u8* const dst[], const u8* const src[], int) const override {
    kernel_(dst, src, width_, &params_);
  }

 private:
  // The tables run on past one period: the taps repeat while the starts keep growing. With two
  // phases and period 3, entry 2 has the taps of entry 0 and a start greater by 3.
  void lay_out_tables(const PolyphaseTable& bank, int bits) {
    const size_t count = bank.phases.size() + kMaxFirStep;
    start_.resize(count);
    taps_.resize(count);
    if (bits <= 8) byte_taps_.resize(count);
    for (size_t j = 0; j < count; ++j) {
      // An entry that saturates belongs to an output beyond the row.
      start_[j] = static_cast<i32>(std::min<i64>(bank.first_sample(static_cast<i64>(j)), INT32_MAX));
      taps_[j] = bank.phases[j % bank.phases.size()].taps;
      if (bits <= 8)
        std::ranges::transform(taps_[j].c, byte_taps_[j].c, [](i16 c) { return static_cast<i8>(c); });
    }
    // Taken only after the vectors have their final size, because resizing would move their data.
    params_.start = start_.data();
    params_.taps = taps_.data();
    params_.byte_taps = byte_taps_.data();
  }

  // Narrows the row to the outputs whose whole window lies inside the source. Trimming from both
  // ends is enough because first_sample never falls. For 16 samples halved by four taps that start
  // at -1, output 0 begins before the row and output 7 would read samples 13 to 16, so the inner
  // range is 1 to 6. In a narrow row it can be empty.
  void find_inner_outputs(const PolyphaseTable& bank) {
    const int reach = params_.ratio == RowRatio::Any ? kMaxTaps : bank.tap_count;
    int begin = 0, end = width_;
    while (begin < end && bank.first_sample(begin) < 0) ++begin;
    while (begin < end && bank.first_sample(end - 1) + reach > params_.source_width) --end;
    params_.inner_begin = begin;
    params_.inner_end = end;
  }

  HostVector<i32> start_;
  HostVector<PhaseTaps<i16>> taps_;
  HostVector<PhaseTaps<i8>> byte_taps_;
  const int width_;
  RowKernel kernel_;
  RowFirParams params_ = {};
};

class VerticalFirStage final : public ConversionStage {
 public:
  VerticalFirStage(const StageRequest& request, PolyphaseTable bank, FilteredRows rows)
      : bank_(std::move(bank)),
        rows_(rows),
        output_(output_of(request.step, bank_)),
        width_(request.step.after.columns(request.step.plane())) {
    const StageKernels& kernels = stage_kernels(request.tier);
    const auto& family = bank_.tap_count == 3   ? kernels.vfir3
                         : bank_.tap_count == 4 ? kernels.vfir4
                                                : kernels.vfir8;
    kernel_ = family(request.step.before.bits[request.step.plane()]);
  }

  // A field's rows lie two apart in the frame. With EachField, row 5 is output 2 of the bottom
  // field; if its first sample is 1, four taps take rows 3, 5, 7 and 9. The first row can be
  // negative, as nothing is clipped here.
  RowWindow window(int row) const override {
    const auto first = static_cast<int>(bank_.first_sample(bank_output(row)));
    if (rows_ == FilteredRows::Frame) return {first, bank_.tap_count};
    const bool bottom = rows_ == FilteredRows::EachField ? row % 2 != 0 : rows_ == FilteredRows::BottomField;
    return {2 * first + bottom, bank_.tap_count, 2};
  }

  void make_row(u8* const dst[], const u8* const src[], int row) const override {
    const FirParams params = {bank_.phases[bank_output(row) % bank_.phase_count()].taps, output_};
    kernel_(dst, src, width_, &params);
  }

 private:
  // Both window and make_row must number outputs through this, or the taps would not belong to the
  // rows fetched.
  int bank_output(int row) const { return rows_ == FilteredRows::EachField ? row / 2 : row; }

  // Declared before output_, which is computed from this member once the argument has been moved
  // from.
  const PolyphaseTable bank_;
  const FilteredRows rows_;
  const FirOutput output_;
  const int width_;
  RowKernel kernel_;
};

}  // namespace

// The stage copies the starts and taps it needs, so the bank may be destroyed after this call.
StagePtr make_horizontal_fir_stage(const StageRequest& request, const PolyphaseTable& bank) {
  return make_host<HorizontalFirStage>(request.allocator, request, bank);
}

StagePtr make_vertical_fir_stage(const StageRequest& request, PolyphaseTable bank, FilteredRows rows) {
  return make_host<VerticalFirStage>(request.allocator, request, std::move(bank), rows);
}

}  // namespace h264

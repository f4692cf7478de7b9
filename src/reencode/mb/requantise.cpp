#include "reencode/mb/requantise.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <limits>

#include "analysis/coefficients.h"
#include "transform/tq_fit.h"

namespace h264 {
namespace {

// From the threshold to the scale of level x factor of 4x4 blocks.
constexpr i64 kErrorScale = 2048;
// No stream may reach it, and four times as much fits 32 bits.
constexpr i64 kLargestProduct = (1 << 29) - 1;

// The levels of a macroblock that aren't 0, each times its factor, and the levels that a QP would make of
// them.
class ScaledLevels {
 public:
  ScaledLevels(const Residual& input, const LevelFormat& format) : format_(format) {
    for (int plane = 0; plane < 3; ++plane) {
      if (input.coded[plane]) gather(input, plane);
      end_[plane] = count_;
    }
  }

  // False when the error reaches the limit.
  bool quantise(int qp, i64 limit) {
    i64 error = 0;
    for (int plane = 0, i = 0; plane < 3; ++plane) {
      const i32* factors = format_.factors_of(plane, qp);
      const i64 weight = format_.error_weight(plane);
      for (; i < end_[plane]; ++i) {
        Term& term = terms_[i];
        const i32 factor = factors[term.factor];
        term.level = static_cast<u32>(2 * term.product + (factor >> 1)) / static_cast<u32>(2 * factor);
        error += weight * std::abs(factor * static_cast<i32>(term.level) - term.product);
        if (error >= limit) return false;
      }
    }
    error_ = error;
    return true;
  }

  // The levels of the last quantise. Nothing when a stream may not hold them.
  std::optional<Residual> store(int qp, MbLevels& out) const {
    out = {};
    for (int plane = 0; plane < 3; ++plane)
      if (!store_plane(plane, out)) return {};
    const Residual result = residual_of(out, qp, format_);
    const bool surely_fits = (sum_ + error_) / 16 <= safe_scaled_sum(4, format_.depth);
    if (!writer_takes(result, format_) || !(surely_fits || decoder_takes(result, format_))) return {};
    return result;
  }

 private:
  struct Term {
    i32 product;  // its magnitude
    u32 level;    // likewise
    u8 place;     // in the plane; of a DC level that is coded apart, among those
    u8 factor;
    bool negative, dc;
  };

  void add(i32 level, int place, int factor, const i32* factors, bool dc) {
    const i64 product = std::min(i64{std::abs(level)} * factors[factor], kLargestProduct);
    terms_[count_++] = {static_cast<i32>(product), 0,         static_cast<u8>(place),
                        static_cast<u8>(factor),   level < 0, dc};
    sum_ += product;
  }

  void gather(const Residual& input, int plane) {
    const i16* levels = input.levels->plane(plane);
    const i32* factors = format_.factors_of(plane, input.qp);
    const int block_size = format_.large_blocks(plane) ? 64 : 16;
    const bool dc_apart = format_.dc_kind(plane) != DcKind::None;
    for (u32 slots = input.coded[plane]; slots; slots &= slots - 1) {
      const int first = 16 * std::countr_zero(slots);
      for (u32 left = nonzero_levels(levels + first) & ~u32{dc_apart}; left; left &= left - 1) {
        const int place = first + std::countr_zero(left);
        add(levels[place], place, place & (block_size - 1), factors, false);
      }
    }
    if (!dc_apart) return;
    i32 dc[16];
    pack_dc(*input.levels, plane, format_, dc);
    for (int i = 0; i < format_.blocks(plane); ++i)
      if (dc[i]) add(dc[i], i, 0, factors, true);
  }

  bool store_plane(int plane, MbLevels& out) const {
    i32 dc[16] = {};
    bool any_dc = false;
    for (int i = plane ? end_[plane - 1] : 0; i < end_[plane]; ++i) {
      const Term& term = terms_[i];
      const i32 level = static_cast<i32>(term.negative ? 0 - term.level : term.level);
      if (term.dc)
        dc[term.place] = level;
      else
        out.plane(plane)[term.place] = static_cast<i16>(level);
      any_dc |= term.dc;
    }
    return !any_dc || unpack_dc(dc, plane, format_, out);
  }

  const LevelFormat& format_;
  Term terms_[sizeof(MbLevels) / sizeof(i16)];
  int count_ = 0, end_[3];
  i64 sum_ = 0, error_ = 0;  // together they bound the sum of the new products
};

}  // namespace

Residual reencode_requantise_mb(const Residual& input, int target_qp, i32 error_threshold,
                                const LevelFormat& format, MbLevels& out) {
  if (target_qp <= input.qp || input.empty()) return input;
  const i64 limit = error_threshold * kErrorScale * (format.transform_8x8 ? 2 : 1);
  ScaledLevels scaled(input, format);
  for (int qp = target_qp; qp > input.qp; --qp) {
    if (!scaled.quantise(qp, limit)) continue;
    if (const std::optional<Residual> result = scaled.store(qp, out)) return *result;
  }
  return input;
}

std::optional<Residual> requantise_to_fit(const Residual& input, const LevelFormat& format, MbLevels& out) {
  ScaledLevels scaled(input, format);
  for (int qp = input.qp + 1; qp <= kMaxQp; ++qp) {
    scaled.quantise(qp, std::numeric_limits<i64>::max());
    if (const std::optional<Residual> result = scaled.store(qp, out)) return result;
  }
  return {};
}

}  // namespace h264

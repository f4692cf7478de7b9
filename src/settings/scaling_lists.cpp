// Scaling lists in force: what the settings give, the default lists of ITU-T H.264 (tables 7-3 and 7-4), and
// the fall-back rules (table 7-2) for lists that aren't carried.
#include <algorithm>
#include <span>

#include "settings/derive.h"
#include "transform/quant_tables.h"

namespace h264 {
namespace {

template <class Lists>
auto weights(Lists& lists, int index) {
  // Callers get a writable span from a mutable record and a read-only one from a const record.
  return index < 6 ? std::span(&lists.list_4x4[index][0], 16) : std::span(&lists.list_8x8[index - 6][0], 64);
}

void fill_default(int index, ScalingLists& lists) {
  const std::span<i16> list = weights(lists, index);
  std::copy_n(index < 6 ? DefaultScaling4x4[index / 3] : DefaultScaling8x8[index - 6], list.size(),
              list.begin());
}

}  // namespace

// Works upwards, since a list that copies the one before needs it settled: with a matrix that
// carries only list 0, list 1 copies 0 and list 2 copies 1.
void resolve_scaling_lists(ScalingLists& lists, const ScalingLists* sequence) {
  constexpr i16 kFlat = 16;
  const bool inherits = sequence && sequence->matrix_present_flag;
  for (int i = 0; i < kScalingLists; ++i) {
    const std::span<i16> list = weights(lists, i);
    // True only for lists 1, 2, 4 and 5; the others fall back to the sequence's list or the
    // default.
    const bool follows_previous = lists.matrix_present_flag && i < 6 && i % 3 != 0;
    if (lists.list_present_flag[i]) {
      if (lists.use_default_flag[i]) fill_default(i, lists);
    } else if (follows_previous) {
      std::ranges::copy(weights(lists, i - 1), list.begin());
    } else if (inherits) {
      // Copied without a look at the sequence's own list flags, so its lists must be resolved
      // already.
      std::ranges::copy(weights(*sequence, i), list.begin());
    } else if (lists.matrix_present_flag) {
      fill_default(i, lists);
    } else {
      std::ranges::fill(list, kFlat);
    }
  }
}

void derive_scaling_lists(const EncSettings& settings, ScalingLists& lists) {
  lists = {};
  lists.matrix_present_flag = settings.UseScalingMatrix != 0;
  for (int i = 0; i < kScalingLists && lists.matrix_present_flag; ++i) {
    if (!settings.ScalingListPresent[i]) continue;
    const std::span<i16> list = weights(lists, i);
    std::copy_n(i < 6 ? settings.ScalingList4x4[i] : settings.ScalingList8x8[i - 6], list.size(),
                list.begin());
    lists.list_present_flag[i] = 1;
    // One zero discards the whole list: resolve_scaling_lists then writes the default over the
    // copied values.
    lists.use_default_flag[i] = std::ranges::count(list, 0) > 0;  // a 0 is no weight
  }
  // Needed also without a matrix: no flag is set then, and every list becomes flat 16.
  resolve_scaling_lists(lists, nullptr);
}

}  // namespace h264

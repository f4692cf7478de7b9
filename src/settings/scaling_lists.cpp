// Scaling lists in force: what the settings give, the default lists of ITU-T H.264 (tables 7-3 and 7-4), and
// fall-back rule A (table 7-2) for lists that aren't carried.
#include <algorithm>
#include <iterator>

#include "settings/derive.h"

namespace h264 {
namespace {

// The default lists have one value for each anti-diagonal, but for the second entry of the second row of the
// 8x8 lists.
constexpr i16 kIntra4x4[] = {6, 13, 20, 28, 32, 37, 42};
constexpr i16 kInter4x4[] = {10, 14, 20, 24, 27, 30, 34};
constexpr i16 kIntra8x8[] = {6, 10, 13, 16, 18, 23, 25, 27, 29, 31, 33, 36, 38, 40, 42};
constexpr i16 kInter8x8[] = {9, 13, 15, 17, 19, 21, 22, 24, 25, 27, 28, 30, 32, 33, 35};

template <int Size>
void fill_diagonals(const i16* diagonal, i16* list) {
  for (int y = 0; y < Size; ++y)
    for (int x = 0; x < Size; ++x) list[y * Size + x] = diagonal[x + y];
}

void fill_default(int index, ScalingLists& lists) {
  if (index < 6) {
    fill_diagonals<4>(index < 3 ? kIntra4x4 : kInter4x4, lists.list_4x4[index]);
    return;
  }
  i16* list = lists.list_8x8[index - 6];
  fill_diagonals<8>(index == 6 ? kIntra8x8 : kInter8x8, list);
  list[9] = index == 6 ? 11 : 13;
}

void fill_flat(ScalingLists& lists) {
  for (auto& list : lists.list_4x4) std::fill(std::begin(list), std::end(list), 16);
  for (auto& list : lists.list_8x8) std::fill(std::begin(list), std::end(list), 16);
}

}  // namespace

void derive_scaling_lists(const EncSettings& settings, ScalingLists& lists) {
  lists = {};
  lists.matrix_present_flag = settings.UseScalingMatrix != 0;
  if (!lists.matrix_present_flag) {
    fill_flat(lists);
    return;
  }
  for (int i = 0; i < kScalingLists; ++i) {
    const u8* source = i < 6 ? settings.ScalingList4x4[i] : settings.ScalingList8x8[i - 6];
    const int count = i < 6 ? 16 : 64;
    i16* list = i < 6 ? lists.list_4x4[i] : lists.list_8x8[i - 6];

    lists.list_present_flag[i] = settings.ScalingListPresent[i] != 0;
    // A 0 is no weight: the host means the default list.
    lists.use_default_flag[i] =
        lists.list_present_flag[i] && std::find(source, source + count, 0) != source + count;

    const bool follows_previous = i == 1 || i == 2 || i == 4 || i == 5;
    if (lists.list_present_flag[i] && !lists.use_default_flag[i])
      std::copy(source, source + count, list);
    else if (!lists.list_present_flag[i] && follows_previous)
      std::copy(lists.list_4x4[i - 1], lists.list_4x4[i - 1] + 16, list);
    else
      fill_default(i, lists);
  }
}

}  // namespace h264

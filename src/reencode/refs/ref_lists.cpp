/*
 * Builds the reference lists of a slice and computes the scale factor for temporal distances. The
 * marked frame stores are sorted into initial lists, short-term references before long-term ones;
 * for fields, the sorted frames are then split into alternating parities. Each list is next set to
 * the slice's active count, changed by the slice's modification commands and copied out. The
 * reference context is only read, so it must already describe the current picture.
 */
#include "reencode/refs/ref_lists.h"

#include <algorithm>
#include <span>
#include <utility>

namespace h264 {
namespace {

using Frames = std::span<const ReencodeFrameStore* const>;

// One entry more than a list may have: a modification inserts before it removes.
struct GrowingList {
  std::array<ReencodeRefListEntry, ReencodeRefLists::kMaxEntries + 1> entry;
  int count = 0;

  void append(const ReencodeFrameStore& store, PictureStructure fields, bool long_term) {
    if (count < ReencodeRefLists::kMaxEntries)
      entry[count++] = {store.picture, fields, long_term, store.counts};
  }
};

// Clause 8.2.4.2.5: the parities take turns, the current one first, until one runs out.
void reencode_alternate_fields(Frames frames, PictureStructure parity, bool long_term, GrowingList& list) {
  // For a top field with frames A and C complete and B with its top field alone, the result is A
  // top, A bottom, B top, C bottom, C top. Once a parity has run out, its turns add nothing.
  size_t next[2] = {};
  for (int turn = 0; next[0] < frames.size() || next[1] < frames.size(); turn ^= 1) {
    const auto field = static_cast<PictureStructure>(turn ? parity ^ kFrame : parity);
    size_t& at = next[turn];
    while (at < frames.size() && !(frames[at]->marked(long_term) & field)) ++at;
    if (at < frames.size()) list.append(*frames[at++], field, long_term);
  }
}

// Appends the short-term or the long-term references, their frames in the order of `rank`.
template <class Rank>
void append_references(const ReencodeRefContext& refs, bool long_term, Rank rank, GrowingList& list) {
  std::array<const ReencodeFrameStore*, kMaxReferenceFrames> sorted;
  size_t count = 0;
  for (const ReencodeFrameStore& store : refs.stores) {
    // A frame can refer only to frames with both fields marked alike, while for a field one marked
    // field is enough.
    if (refs.structure == kFrame ? store.marked(long_term) != kFrame : !store.marked(long_term)) continue;
    size_t at = count++;
    // An insertion sort; stores of equal rank keep their order.
    for (; at && rank(store) < rank(*sorted[at - 1]); --at) sorted[at] = sorted[at - 1];
    sorted[at] = &store;
  }
  const Frames frames(sorted.data(), count);
  if (refs.structure != kFrame) return reencode_alternate_fields(frames, refs.structure, long_term, list);
  for (const ReencodeFrameStore* store : frames) list.append(*store, kFrame, long_term);
}

// Clauses 8.2.4.2.1 to 8.2.4.2.4.
void reencode_build_initial_lists(const ReencodeRefContext& refs, int list_count, GrowingList (&lists)[2]) {
  for (int l = 0; l < list_count; ++l) {
    auto newest_first = [&](const ReencodeFrameStore& s) { return -refs.frame_num_wrap(s); };
    // False sorts first, so list 0 starts with earlier pictures and list 1 with later ones. At
    // count 8 with references at 2, 6, 12 and 14, list 0 is 6, 2, 12, 14 and list 1 is 12, 14, 6,
    // 2.
    auto nearest_on_own_side_first = [&](const ReencodeFrameStore& s) {
      const i64 distance = i64{s.counts.of(kFrame)} - refs.counts.of(refs.structure);
      return std::pair((distance > 0) != (l == 1), std::abs(distance));
    };
    if (list_count == 1)
      append_references(refs, false, newest_first, lists[l]);
    else
      append_references(refs, false, nearest_on_own_side_first, lists[l]);
    append_references(
        refs, true, [](const ReencodeFrameStore& s) { return s.long_term_frame_idx; }, lists[l]);
  }
  // This compares the full lists, before they are cut to their active counts.
  if (lists[1].count > 1 && std::ranges::equal(lists[0].entry, lists[1].entry, &ReencodeRefListEntry::is))
    std::swap(lists[1].entry[0], lists[1].entry[1]);
}

// Clauses 8.2.4.3.1 and 8.2.4.3.2, on a list that is cut to its active count.
void place_reference(const ReencodeRefContext& refs, i32 number, bool long_term, int ref_idx,
                     GrowingList& list) {
  ReencodeRefListEntry placed;
  if (const NumberedReference named = find_reference(refs, number, long_term); named.store >= 0)
    placed = {refs.stores[named.store].picture, named.fields, long_term, refs.stores[named.store].counts};
  const auto at = list.entry.begin() + ref_idx, end = list.entry.begin() + list.count;
  const auto replaced =
      std::find_if(at, end, [&](const auto& e) { return placed.picture != kNoPicture && e.is(placed); });
  // Placing C at 0 in A B C D gives C A B D. A reference that isn't in the list, or a missing one,
  // pushes the last entry into the spare slot beyond count.
  std::move_backward(at, replaced, replaced + 1);
  *at = placed;
}

void reencode_modify_ref_list(const ReencodeRefContext& refs, const SliceHeaderValues::Modification& commands,
                              GrowingList& list) {
  const i32 max_pic_num = refs.max_frame_num << (refs.structure != kFrame);
  i32 predicted = refs.curr_pic_num();
  for (int i = 0; i < list.count && commands.idc[i] != kEndOfModifications; ++i) {
    const bool long_term = commands.idc[i] == kTakeLongTerm;
    i32 number = commands.value[i];
    if (!long_term) {
      // The commands hold the difference less one. With max_pic_num 16 and current number 3,
      // subtracting 5 gives 14, which is above 3 and so names -2. The next command still counts
      // from 14, and long-term commands leave the prediction alone.
      predicted =
          (predicted + (commands.idc[i] == kAddPicNum ? number + 1 : -number - 1)) & (max_pic_num - 1);
      number = predicted - (predicted > refs.curr_pic_num() ? max_pic_num : 0);
    }
    place_reference(refs, number, long_term, i, list);
  }
}

}  // namespace

void reencode_init_ref_lists(const ReencodeRefContext& refs, const ReencodeSliceHeader& slice,
                             ReencodeRefLists& lists) {
  GrowingList built[2];
  reencode_build_initial_lists(refs, slice.list_count(), built);
  lists = {};
  for (int l = 0; l < slice.list_count(); ++l) {
    // A larger active count than the references found adds entries without a picture; a smaller
    // one drops the tail.
    lists.count[l] = built[l].count = slice.active_refs(l);
    if (slice.modification[l].flag) reencode_modify_ref_list(refs, slice.modification[l], built[l]);
    std::copy_n(built[l].entry.begin(), lists.count[l], lists.entry[l]);
    // Missing entries would otherwise say kFrame even in the lists of a field.
    for (ReencodeRefListEntry& entry : lists.entry[l])
      if (entry.picture == kNoPicture) entry.structure = refs.structure;
  }
}

i32 dist_scale_factor(i32 current, i32 poc0, i32 poc1) {
  auto distance = [&](i32 to) { return static_cast<i32>(std::clamp<i64>(i64{to} - poc0, -128, 127)); };
  const i32 tb = distance(current), td = distance(poc1);
  // Equal counts of the two references would divide by zero here. For current 4 between 0 and 8,
  // tx is 2048 and the result 128, half of the 256 that stands for one.
  const i32 tx = (16384 + std::abs(td / 2)) / td;
  return std::clamp((tb * tx + 32) >> 6, -1024, 1023);
}

}  // namespace h264

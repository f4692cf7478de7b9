/*
 * Keeps the marks that tell which stored frames and fields later pictures may be predicted from,
 * as H.264 defines them. reencode_set_current_picture has to come first for each picture, because
 * the picture numbers are reckoned from what it enters in refs. reencode_mark_references then runs
 * the slice's marking commands, finds the store of the first field or frees one by the sliding
 * window, and marks the current picture in it as short-term or long-term.
 */
#include "reencode/refs/marking.h"

#include <algorithm>
#include <utility>

namespace h264 {
namespace {

// The index passes to `keeper`: any other frame that has it is no reference any more.
void free_long_term_index(ReencodeRefContext& refs, i32 index, i32 keeper) {
  // Both fields of a frame share one index, so the frame that takes it is spared.
  for (ReencodeFrameStore& store : refs.stores)
    if (store.long_term_frame_idx == index && store.picture != keeper) store.long_term = 0;
}

NumberedReference named_short_term(const ReencodeRefContext& refs, const MarkingCommand& command) {
  // With a current number of 10, a difference_of_pic_nums_minus1 of 2 names picture 7.
  return find_reference(refs, refs.curr_pic_num() - command.difference_of_pic_nums_minus1 - 1, false);
}

void make_long_term(ReencodeRefContext& refs, NumberedReference named, i32 index) {
  ReencodeFrameStore& store = refs.stores[named.store];
  free_long_term_index(refs, index, store.picture);
  store.short_term &= ~named.fields;
  store.long_term |= named.fields;
  store.long_term_frame_idx = index;
}

// Clause 8.2.5.4. Operation 6 only makes room here.
void run_operation(ReencodeRefContext& refs, const MarkingCommand& command) {
  switch (command.operation) {
    case kUnmarkShortTerm:
      if (const auto named = named_short_term(refs, command); named.store >= 0)
        refs.stores[named.store].short_term &= ~named.fields;
      break;
    case kUnmarkLongTerm:
      if (const auto named = find_reference(refs, command.long_term_pic_num, true); named.store >= 0)
        refs.stores[named.store].long_term &= ~named.fields;
      break;
    case kMakeLongTerm:
      if (const auto named = named_short_term(refs, command); named.store >= 0)
        make_long_term(refs, named, command.long_term_frame_idx);
      break;
    case kLimitLongTerm:
      // A value of 2 keeps the indices 0 and 1; 0 ends all long-term references.
      for (ReencodeFrameStore& store : refs.stores)
        if (store.long_term_frame_idx >= command.max_long_term_frame_idx_plus1) store.long_term = 0;
      break;
    case kUnmarkAll:
      refs.stores = {};
      break;
    case kMarkCurrentLongTerm:
      free_long_term_index(refs, command.long_term_frame_idx, refs.picture);
      break;
  }
}

// Clause 8.2.5.3. After marking operations it finds nothing to do, unless the stream is damaged or was
// entered in its middle.
void reencode_sliding_window(ReencodeRefContext& refs, i32 limit) {
  auto age = [&](const ReencodeFrameStore& s) {
    // Short-term frames sort first, lowest wrapped number ahead, then long-term ones, then free
    // stores, so a long-term frame goes only when no short-term one is left.
    return std::pair(!s.used() ? 2 : !s.short_term, refs.frame_num_wrap(s));
  };
  // Leaves room for one more. The limit must be at least 1, or the loop would never end.
  while (std::ranges::count_if(refs.stores, &ReencodeFrameStore::used) >= limit)
    *std::ranges::min_element(refs.stores, {}, age) = {};
}

// That of the first field, or a new one.
ReencodeFrameStore& reencode_get_frame_store(ReencodeRefContext& refs, const SpsValues& sps) {
  for (ReencodeFrameStore& store : refs.stores)
    if (store.used() && store.picture == refs.picture) {
      // The second field adds its own order count and leaves the first field's alone.
      if (refs.structure & kTopField) store.counts.top = refs.counts.top;
      if (refs.structure & kBottomField) store.counts.bottom = refs.counts.bottom;
      return store;
    }
  reencode_sliding_window(refs, std::clamp(sps.max_num_ref_frames, 1, kMaxReferenceFrames));
  ReencodeFrameStore& store = *std::ranges::find(refs.stores, false, &ReencodeFrameStore::used);
  return store = {.picture = refs.picture, .frame_num = refs.frame_num, .counts = refs.counts};
}

}  // namespace

void reencode_set_current_picture(ReencodeRefContext& refs, const ReencodeSliceHeader& slice,
                                  OrderCounts counts, i32 picture) {
  refs.picture = picture;
  refs.frame_num = slice.frame_num;
  refs.max_frame_num = max_frame_num(*slice.sps);
  refs.structure = slice.structure();
  refs.counts = counts;
}

bool reencode_mark_references(ReencodeRefContext& refs, const ReencodeSliceHeader& slice) {
  if (!slice.is_reference()) return false;
  if (slice.idr()) refs.stores = {};
  i32 long_term_index = slice.long_term_reference_flag ? 0 : -1;
  for (const MarkingCommand* command = slice.marking; command->operation != kMarkingEnd; ++command) {
    run_operation(refs, *command);
    // Kept for later, since the store that takes the index may not exist yet.
    if (command->operation == kMarkCurrentLongTerm) long_term_index = command->long_term_frame_idx;
  }
  const bool unmarked_all = slice.unmarks_all();
  if (unmarked_all) {
    // After operation 5 the picture counts as frame number 0 with order counts to match; both must
    // change before a new store copies them.
    refs.counts = rebased_counts(refs.counts);
    refs.frame_num = 0;
  }

  ReencodeFrameStore& store = reencode_get_frame_store(refs, *slice.sps);
  if (long_term_index < 0) {
    store.short_term |= refs.structure;
  } else {
    store.long_term |= refs.structure;
    store.long_term_frame_idx = long_term_index;
  }
  return unmarked_all;
}

bool is_referenced(const ReencodeRefContext& refs, i32 picture) {
  return std::ranges::any_of(refs.stores,
                             [&](const ReencodeFrameStore& s) { return s.used() && s.picture == picture; });
}

NumberedReference find_reference(const ReencodeRefContext& refs, i32 number, bool long_term) {
  PictureStructure fields = refs.structure;
  if (fields != kFrame) {
    // Odd numbers mean the same parity, even ones the opposite: from a top field, 7 is the top
    // field of frame 3 and 6 its bottom field. Negative numbers work too, as -3 shifts to -2.
    if (number % 2 == 0) fields = static_cast<PictureStructure>(fields ^ kFrame);
    number >>= 1;
  }
  for (int i = 0; i < std::ssize(refs.stores); ++i) {
    const ReencodeFrameStore& store = refs.stores[i];
    // Every wanted field must carry the mark, so a frame that has lost one field can't be named as
    // a whole.
    if ((store.marked(long_term) & fields) != fields) continue;
    if (number == (long_term ? store.long_term_frame_idx : refs.frame_num_wrap(store))) return {i, fields};
  }
  return {-1, fields};
}

}  // namespace h264

/*
 * Draws commands at random and writes them into a slice header, in the numbers a decoder will
 * resolve them by. Both choosers turn a stored frame or field into its picture number and then
 * code that number as a difference, from the current picture or from the one named before. The
 * reference state is only read, so the caller has to apply the commands. The generator moves on
 * with each draw, so the order of calls decides the outcome.
 */
#include "reencode/random_marking_support.h"

namespace h264 {
namespace {

// PicNum or LongTermPicNum.
int number_of(const ReencodeRefContext& refs, const ReencodeFrameStore& store, PictureStructure fields) {
  // In a field picture the field of the same parity gets the odd number. With frame_num 3 and a
  // top field as current, the top field is 7 and the bottom one 6.
  const int frame = store.long_term ? store.long_term_frame_idx : store.frame_num;
  return fields == kFrame ? frame : 2 * frame + (fields == refs.structure);
}

// What a command of the current picture can name of a frame.
std::vector<PictureStructure> marked_parts(const ReencodeRefContext& refs, const ReencodeFrameStore& store) {
  // A frame picture can name only whole frames, a field picture only single fields. A frame that
  // has lost one field yields nothing to a frame picture.
  std::vector<PictureStructure> parts;
  for (PictureStructure part : {kTopField, kBottomField, kFrame})
    if ((part == kFrame) == (refs.structure == kFrame) &&
        ((store.short_term | store.long_term) & part) == part)
      parts.push_back(part);
  return parts;
}

}  // namespace

void choose_marking(std::mt19937& random, const ReencodeRefContext& refs, bool may_drop,
                    ReencodeSliceHeader& slice) {
  slice.adaptive_ref_pic_marking_mode_flag = 1;
  MarkingCommand* next = slice.marking;
  *next++ = {.operation = kLimitLongTerm, .max_long_term_frame_idx_plus1 = slice.sps->max_num_ref_frames};
  // The referee keeps a frame in the lists of frames when one of its fields has gone.
  const bool only_pairs = slice.sps->mb_adaptive_frame_field_flag;
  for (const ReencodeFrameStore& store : refs.stores) {
    // With current frame 6, frame 5 stays and each older one has a chance of one in four.
    if (store.frame_num >= refs.frame_num - 1 || random() % 4) continue;
    const bool drop = may_drop && random() % 2;
    for (PictureStructure part : marked_parts(refs, store)) {
      // Coded less 1: from frame 6, frame 4 is 1.
      const int number = number_of(refs, store, part), difference = refs.curr_pic_num() - number - 1;
      if (drop && (only_pairs || random() % 3))
        *next++ = {store.long_term ? kUnmarkLongTerm : kUnmarkShortTerm, difference, number};
      else if (!drop && store.short_term == kFrame)
        *next++ = {kMakeLongTerm, difference, 0, store.picture};
    }
  }
  // With this operation in a second field, the referee forgets the first one.
  if (refs.picture % 5 == 2 && refs.structure == kFrame) *next++ = {kMarkCurrentLongTerm, 0, 0, refs.picture};
}

void choose_modification(std::mt19937& random, const ReencodeRefContext& refs,
                         std::span<const ReencodeRefListEntry> there, int list, ReencodeSliceHeader& slice) {
  SliceHeaderValues::Modification& m = slice.modification[list];
  const int count = random() % (slice.active_refs(list) + 1);
  const int max_pic_num = refs.max_frame_num << slice.field_pic_flag;
  int predicted = refs.curr_pic_num();
  for (int i = 0; i < count; ++i) {
    const ReencodeRefListEntry& entry = there[random() % there.size()];
    // `there` must list only pictures that are still in the stores, as the result of the search is
    // used unchecked.
    const auto is_it = [&](const ReencodeFrameStore& s) { return s.used() && s.picture == entry.picture; };
    const int number = number_of(refs, *std::ranges::find_if(refs.stores, is_it), entry.structure);
    m.idc[i] = entry.long_term ? kTakeLongTerm : random() % 2 ? kAddPicNum : kSubtractPicNum;
    const int step = m.idc[i] == kAddPicNum ? number - predicted : predicted - number;
    // Steps wrap at max_pic_num, a power of two, so either direction reaches any picture. With 16,
    // going from 6 to 4 is 1 when subtracting (2 - 1) and 13 when adding: 6 + 14 - 16 = 4.
    m.value[i] = entry.long_term ? number : (step - 1) & (max_pic_num - 1);
    // Long-term entries are named directly and leave the prediction alone.
    if (!entry.long_term) predicted = number;
  }
  m.idc[count] = kEndOfModifications;
  m.flag = count > 0;
}

}  // namespace h264

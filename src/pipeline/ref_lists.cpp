#include "pipeline/ref_lists.h"

#include <algorithm>
#include <climits>

#include "settings/display_wait.h"

namespace h264 {
namespace {

// Up to 16 frames or 32 fields.
struct PictureList {
  DpbPicture* entry[32] = {};
  int count = 0;

  void add(DpbPicture* p) {
    if (count < 32) entry[count++] = p;
  }
  void append(const PictureList& other) {
    for (DpbPicture* p : other) add(p);
  }
  DpbPicture** begin() { return entry; }
  DpbPicture** end() { return entry + count; }
  DpbPicture* const* begin() const { return entry; }
  DpbPicture* const* end() const { return entry + count; }

  template <class Test>
  bool remove(Test test) {
    const int before = count;
    count = static_cast<int>(std::remove_if(begin(), end(), test) - begin());
    return count < before;
  }
  template <class Less>
  PictureList sorted(Less less) const {
    PictureList copy = *this;
    std::stable_sort(copy.begin(), copy.end(), less);
    return copy;
  }
};

bool poc_descending(const DpbPicture* a, const DpbPicture* b) { return a->poc > b->poc; }
bool poc_ascending(const DpbPicture* a, const DpbPicture* b) { return a->poc < b->poc; }
bool is_reference_b(const DpbPicture* p) { return p->type == kPictureRefB; }

DpbPicture* entry_of(DpbPicture* frame, u32 structure) {
  return structure & kPicFrame ? frame : structure & kPicTop ? frame->top : frame->bottom;
}

struct ListSetup {
  const EncFrameContext& c;
  std::span<DpbPicture* const> references;
  int group_start = 0;  // for isolated groups
  PictureList wanted[2] = {};
  int size[2] = {};  // entries that may become active
  int past = 0, future = 0;
  bool modify[2] = {};  // a decoder would begin with another order (clause 8.2.4.2)
  bool swapped = false;

  PictureList candidates(u32 structure) const {
    PictureList list;
    for (DpbPicture* frame : references) {
      DpbPicture* p = entry_of(frame, structure);
      if ((p->flags & kPicShortTerm) && p->idr_number == c.idr_number) list.add(p);
    }
    return list;
  }
};

// Fields of the two parities in turn, beginning with the current one; what is left of the longer list
// follows (clause 8.2.4.2.5).
PictureList alternate(const PictureList& same, const PictureList& opposite) {
  PictureList list;
  int i = 0;
  for (; i < same.count && i < opposite.count; ++i) {
    list.add(same.entry[i]);
    list.add(opposite.entry[i]);
  }
  for (int j = i; j < same.count; ++j) list.add(same.entry[j]);
  for (int j = i; j < opposite.count; ++j) list.add(opposite.entry[j]);
  return list;
}

// Keeps the front of a list that doesn't reach behind `start`, where the current group begins. When not even
// the first entry belongs there, the first one that does takes its place: true, the order has changed.
bool limit_to_group(PictureList& list, int& count, int start) {
  const auto inside = [start](const DpbPicture* p) { return p->poc >= start; };
  DpbPicture** first = std::find_if(list.begin(), list.end(), inside);
  if (first == list.end()) return false;  // too few references: none of the group is left
  const bool move = first != list.begin();
  if (move) std::swap(*first, *list.begin());
  const auto end = list.begin() + (move ? 1 : count);
  count = static_cast<int>(std::find_if_not(list.begin(), end, inside) - list.begin());
  return move;
}

// Of those that are still references.
int latest_i_picture(const PictureList& list, int current_poc) {
  int latest = 0;
  for (const DpbPicture* p : list)
    if (p->type == kPictureI && p->poc <= current_poc) latest = std::max(latest, p->poc & ~1);
  return latest;
}

// A second list like the first one exchanges its first two entries (clause 8.2.4.2.3).
bool exchange_if_equal(const PictureList& l0, PictureList& l1) {
  if (l1.count < 2 || !std::equal(l0.begin(), l0.end(), l1.begin(), l1.end())) return false;
  std::swap(l1.entry[0], l1.entry[1]);
  return true;
}

void setup_p_frame(ListSetup& s) {
  const EncSettings& settings = s.c.settings;
  PictureList& l0 = s.wanted[0] = s.candidates(kPicFrame).sorted(poc_descending);
  l0.remove([&](const DpbPicture* p) { return p->poc > s.c.poc; });
  // With few references the B pictures may have pushed out everything else.
  const bool anchor_left = !std::all_of(l0.begin(), l0.end(), is_reference_b);
  s.modify[0] = (anchor_left && l0.remove(is_reference_b)) || settings.BFramesReference;
  s.size[0] = l0.count;
  if (settings.IsolatedGops) s.modify[0] |= limit_to_group(l0, s.size[0], s.group_start);
  s.past = s.size[0];
}

void setup_p_field(ListSetup& s) {
  const EncSettings& settings = s.c.settings;
  const u32 parity = s.c.flags & (kPicTop | kPicBottom);
  PictureList fields[2];  // of the current parity, of the other one
  bool anchor_left = false;
  for (int i = 0; i < 2; ++i) {
    fields[i] = s.candidates(i == 0 ? parity : parity ^ (kPicTop | kPicBottom)).sorted(poc_descending);
    anchor_left |= !std::all_of(fields[i].begin(), fields[i].end(), is_reference_b);
  }
  if (settings.ConstrainedME && anchor_left)
    for (PictureList& list : fields) s.modify[0] |= list.remove(is_reference_b);
  PictureList& l0 = s.wanted[0] = alternate(fields[0], fields[1]);
  s.modify[0] |= settings.BFramesReference != 0;
  s.past = s.size[0] = l0.count;
  if (settings.IsolatedGops)
    s.modify[0] |= limit_to_group(l0, s.size[0], s.group_start);
  else if (!(s.c.flags & kPicFirstField))
    s.modify[0] |= limit_to_group(l0, s.size[0], latest_i_picture(l0, s.c.poc));
}

void setup_b_frame(ListSetup& s) {
  const EncSettings& settings = s.c.settings;
  PictureList past = s.candidates(kPicFrame).sorted(poc_descending);
  PictureList future = s.candidates(kPicFrame).sorted(poc_ascending);
  past.remove([&](const DpbPicture* p) { return p->poc >= s.c.poc; });
  future.remove([&](const DpbPicture* p) { return p->poc < s.c.poc; });
  if (settings.IsolatedGops) {
    // As long as one stays, a decoder's list begins with the same.
    const bool shorter = past.remove([&](const DpbPicture* p) { return p->poc < s.group_start; });
    s.modify[0] = shorter && past.count == 0;
  }
  if (!settings.ConstrainedME) {
    // Reference B pictures behind the nearest anchor are too far away to be worth their index.
    bool anchor_met = false;
    s.modify[0] |= past.remove([&](const DpbPicture* p) {
      if (!is_reference_b(p)) anchor_met = true;
      return anchor_met && is_reference_b(p);
    });
  }
  s.wanted[0] = past;
  s.wanted[0].append(future);
  s.wanted[1] = future;
  s.wanted[1].append(past);
  s.swapped = exchange_if_equal(s.wanted[0], s.wanted[1]);
  s.modify[1] = s.modify[0] && (past.count > 0 || s.swapped);
  s.past = past.count;
  s.future = future.count;
  s.size[0] = s.c.poc > 0 && s.past > 0 ? s.past : s.wanted[0].count;
  s.size[1] = s.wanted[1].count;
}

void setup_b_field(ListSetup& s) {
  const u32 parity = s.c.flags & (kPicTop | kPicBottom);
  PictureList lists[2][2];  // [list][same parity, opposite]
  for (int i = 0; i < 2; ++i) {
    const PictureList all = s.candidates(i == 0 ? parity : parity ^ (kPicTop | kPicBottom));
    PictureList past = all.sorted(poc_descending), future = all.sorted(poc_ascending);
    past.remove([&](const DpbPicture* p) { return p->poc > s.c.poc; });
    future.remove([&](const DpbPicture* p) { return p->poc <= s.c.poc; });
    s.past += past.count;
    s.future += future.count;
    lists[0][i] = past;
    lists[0][i].append(future);
    lists[1][i] = future;
    lists[1][i].append(past);
  }
  for (int x = 0; x < 2; ++x) s.wanted[x] = alternate(lists[x][0], lists[x][1]);
  s.swapped = exchange_if_equal(s.wanted[0], s.wanted[1]);
  s.size[0] = s.c.poc > 0 && s.past > 0 ? s.past : s.wanted[0].count;
  s.size[1] = s.wanted[1].count;
  if (s.c.settings.IsolatedGops && s.wanted[0].count > 0) {
    const DpbPicture* farthest = s.wanted[0].entry[s.wanted[0].count - 1];
    s.modify[0] = limit_to_group(s.wanted[0], s.size[0], s.group_start);
    s.size[1] =
        static_cast<int>(std::find(s.wanted[1].begin(), s.wanted[1].end(), farthest) - s.wanted[1].begin()) +
        1;
    s.modify[1] = limit_to_group(s.wanted[1], s.size[1], s.group_start);
  }
}

// How many entries of list x the picture uses at most.
int active_limit(const EncFrameContext& c, int x) {
  const EncSettings& settings = c.settings;
  const bool b = slice_type_of(c.type) == kSliceB;
  const bool plain_b = c.type == kPictureB;
  const int defaults[2] = {c.pps->num_ref_idx_l0_default_active_minus1 + 1,
                           c.pps->num_ref_idx_l1_default_active_minus1 + 1};
  const int limit = settings.WpAllReferences ? settings.NumRefFrames : defaults[x];
  const bool constrained = (settings.ConstrainedME == 1 && b) || (settings.ConstrainedME == 2 && plain_b);
  if (c.flags & kPicFrame) return constrained ? 1 : limit;
  // The second field of a B frame between two anchors has the nearest field in list 0 and two in list 1.
  if (settings.ConstrainedME && plain_b && settings.BFramesCount == 2 && defaults[0] == 2 &&
      defaults[1] == 1 && !(c.flags & kPicFirstField))
    return x == 0 ? 1 : 2;
  return constrained ? std::min(limit, 2) : limit;
}

// Field macroblocks of MBAFF frames: each frame gives its two fields, the macroblock's own parity first
// (clause 8.4.2.1).
void add_field_lists(RefPicLists& refs, int x) {
  refs.active[1][x] = refs.active[2][x] = 2 * refs.active[0][x];
  for (int i = 0; i < refs.active[0][x]; ++i) {
    const DpbPicture* frame = refs.list[0][x][i];
    refs.list[1][x][2 * i] = refs.list[2][x][2 * i + 1] = frame->top;
    refs.list[1][x][2 * i + 1] = refs.list[2][x][2 * i] = frame->bottom;
  }
}

// How many references may stay, this picture among them, so that B frames behind it find a frame buffer in
// which to wait for their display.
int references_kept(const EncFrameContext& c, const SpsValues& sps) {
  const int most = sps.max_num_ref_frames, buffers = sps.vui.max_dec_frame_buffering;
  if (c.lookahead.empty() || c.lookahead[0].type != kPictureB) return most;
  const DisplayWait wait = display_wait(c.settings, buffers - most);
  return std::min(most, std::max(buffers - wait.buffers, wait.frames + 1));
}

// Reference B pictures with an anchor between them and the current picture first, then by age.
void sort_by_use(PictureList& list, int current_poc) {
  int anchor = INT_MIN;
  for (const DpbPicture* p : list)
    if (!is_reference_b(p) && p->poc < current_poc) anchor = std::max(anchor, p->poc);
  const auto outdated = [anchor](const DpbPicture* p) { return is_reference_b(p) && p->poc < anchor; };
  const auto rest = std::stable_partition(list.begin(), list.end(), outdated);
  std::stable_sort(rest, list.end(), poc_ascending);
}

}  // namespace

void build_reference_lists(EncFrameContext& c, std::span<DpbPicture* const> references, int group_start,
                           bool mbaff) {
  RefPicLists& refs = c.refs;
  refs = {};
  if (c.type == kPictureI) return;

  ListSetup s{.c = c, .references = references, .group_start = group_start};
  const bool frame = c.flags & kPicFrame;
  const bool b = slice_type_of(c.type) == kSliceB;
  if (b)
    frame ? setup_b_frame(s) : setup_b_field(s);
  else
    frame ? setup_p_frame(s) : setup_p_field(s);

  const int set = frame ? 0 : 1;
  for (int x = 0; x <= (b ? 1 : 0); ++x) {
    const int active = std::min(active_limit(c, x), s.size[x]);
    refs.active[set][x] = active;
    std::copy_n(s.wanted[x].begin(), active, refs.list[set][x]);
    refs.modification[x] = s.modify[x];
    if (frame && mbaff) add_field_lists(refs, x);
  }
  refs.past[set] = s.past;
  refs.future[set] = s.future;
  if (frame && mbaff)
    for (int i : {1, 2}) refs.past[i] = 2 * s.past, refs.future[i] = 2 * s.future;
  refs.l1_swapped = s.swapped;
}

void build_marking_commands(EncFrameContext& c, std::span<DpbPicture* const> references,
                            const SpsValues& sps) {
  MarkingCommand* next = c.marking;
  if (c.is_reference() && c.opens_frame() && !c.is_idr()) {
    const ListSetup setup{.c = c, .references = references};
    PictureList marked = setup.candidates(c.flags & (kPicFrame | kPicTop | kPicBottom));
    const int kept = references_kept(c, sps);
    int too_many = kept < sps.max_num_ref_frames ? marked.count + 1 - kept : 0;
    const bool anchors_only = c.settings.ConstrainedME == 2 && slice_type_of(c.type) != kSliceB;
    sort_by_use(marked, c.poc);
    for (const DpbPicture* p : marked) {
      if (too_many-- <= 0 && !(anchors_only && is_reference_b(p))) continue;
      const int distance = c.frame_num - p->frame_num;
      if (c.is_field()) {
        *next++ = {1, 2 * distance};  // the field of the other parity, then that of the same
        *next++ = {1, 2 * distance - 1};
      } else {
        *next++ = {1, distance - 1};
      }
    }
  }
  c.adaptive_ref_pic_marking_mode_flag = next != c.marking;
  *next = {};
}

}  // namespace h264

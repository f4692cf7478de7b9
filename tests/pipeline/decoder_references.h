// What a decoder knows of its references: picture numbers, initial lists, list modification and marking of
// clause 8.2, driven by the values of slice headers alone. Written from the standard, apart from the encoder.
#pragma once

#include <algorithm>
#include <climits>
#include <optional>
#include <string>
#include <vector>

#include "records/slice.h"

namespace h264 {

// Each picture takes start_picture and then finish_picture with the same header, in decoding
// order. The first derives the order count, the pairing of fields and the lists from the frames
// still marked; the second marks older frames and stores the new one, relying on poc_, second_ and
// max_frame_num_ from the first. Pictures are bare pointers that are compared but neither followed
// nor owned.
class DecoderReferences {
 public:
  struct Field {
    bool decoded = false, reference = false;
    int poc = 0;
    const void* picture = nullptr;  // the encoder's picture, to compare with
  };
  struct Frame {
    int frame_num = 0;
    Field field[2];  // top, bottom
    // The picture of the first field decoded, by which a second field finds its frame again.
    const void* picture = nullptr;
    bool any() const { return field[0].reference || field[1].reference; }
    bool both() const { return field[0].reference && field[1].reference; }
  };
  using List = std::vector<const void*>;

  // Holds the latest violation and is not cleared by any method here, so empty means that none has
  // been found so far.
  std::string error;

  // The lists that a P or B slice is decoded with.
  void start_picture(const SliceHeaderValues& h, bool idr, bool reference) {
    const SpsValues& sps = *h.sps;
    max_frame_num_ = 16 << sps.log2_max_frame_num_minus4;
    if (idr) {
      frames_.clear();
      poc_msb_ = poc_lsb_ = 0;
      if (h.frame_num != 0) error = "frame_num of an IDR picture";
    } else if (h.frame_num != last_number_ && h.frame_num != (last_number_ + 1) % max_frame_num_) {
      // Only the number of the last reference picture or its successor is accepted; with a maximum
      // of 16, 0 follows 15.
      error = "gap in frame_num";
    }
    const int max_lsb = 16 << sps.log2_max_pic_order_cnt_lsb_minus4;
    int msb = poc_msb_;
    // The low bits have wrapped if they jump by half their range. With max_lsb 16, 2 after 14
    // gives 16 + 2 = 18. A distance of exactly half counts as forward.
    if (h.pic_order_cnt_lsb < poc_lsb_ && poc_lsb_ - h.pic_order_cnt_lsb >= max_lsb / 2) msb += max_lsb;
    if (h.pic_order_cnt_lsb > poc_lsb_ && h.pic_order_cnt_lsb - poc_lsb_ > max_lsb / 2) msb -= max_lsb;
    poc_ = msb + h.pic_order_cnt_lsb;
    // Only reference pictures become the base for the next order count.
    if (reference) poc_msb_ = msb, poc_lsb_ = h.pic_order_cnt_lsb;
    // A frame counts by its earlier field: with a bottom delta of -1, 8 becomes 7.
    if (!h.field_pic_flag) poc_ += std::min(h.delta_pic_order_cnt_bottom, 0);
    second_ = h.field_pic_flag && open_pair_ && open_parity_ != h.bottom_field_flag;

    for (int x = 0; x < 2; ++x) list[x].clear();
    if (h.slice_type == kSliceI) return;
    initialise(h);
    for (int x = 0; x <= (h.slice_type == kSliceB); ++x) {
      // Cuts the initial list to the active size or pads it with null. Modification may still
      // replace a null, so the check for missing entries comes last.
      list[x].resize(h.num_ref_idx_active_minus1[x] + 1, nullptr);
      if (h.modification[x].flag) modify(h, x);
      if (std::count(list[x].begin(), list[x].end(), nullptr)) error = "missing reference";
    }
  }

  // Whether a reference is left that is shown at `poc` or later.
  bool has_reference_from(int poc) const {
    return std::any_of(frames_.begin(), frames_.end(), [&](const Frame& f) { return order_count(f) >= poc; });
  }

  void finish_picture(const SliceHeaderValues& h, bool idr, bool reference, const void* picture) {
    const int parity = h.bottom_field_flag;
    // Must run before current_ is reset, since it compares with the first field's frame, and
    // before the new picture is stored, so that this cannot be removed or named itself.
    if (reference) mark_others(h, idr);
    if (!second_) {
      current_ = {};
      current_.frame_num = h.frame_num;
    }
    Frame* frame = &current_;
    // frames_ holds copies, so the second field has to be entered in the stored one and not in
    // current_.
    if (second_)
      for (Frame& f : frames_)
        if (f.picture == current_.picture) frame = &f;
    for (int i = 0; i < 2; ++i)
      if (!h.field_pic_flag || i == parity) frame->field[i] = {true, reference, poc_, picture};
    if (!second_) {
      frame->picture = picture;
      if (reference) frames_.push_back(*frame);
    }
    if (static_cast<int>(frames_.size()) > std::max(h.sps->max_num_ref_frames, 1))
      error = "too many references";
    // Only a first field leaves a pair open; a frame or a second field closes it.
    open_pair_ = h.field_pic_flag && !second_;
    open_parity_ = parity;
    if (reference) last_number_ = h.frame_num;
    // After a non-reference picture the next reference picture may repeat its number.
    else if (h.frame_num != last_number_ && (last_number_ + 1) % max_frame_num_ != h.frame_num)
      error = "frame_num of a non-reference picture";
  }

  List list[2];

 private:
  struct Entry {
    const void* picture;
    int pic_num;
  };

  int wrapped(const Frame& f, int frame_num) const {
    // A number above the current one dates from before the wrap: with a maximum of 16 and current
    // number 2, 15 becomes -1 and sorts as older than 0.
    return f.frame_num > frame_num ? f.frame_num - max_frame_num_ : f.frame_num;
  }

  // Clause 8.2.4.2.5.
  List alternate(const std::vector<const Frame*>& frames, int parity) const {
    List fields;
    size_t next[2] = {};
    // Appends the next marked field of parity p, passing over frames where that field is unmarked,
    // and returns false when none is left.
    const auto take = [&](int p) {
      while (next[p] < frames.size() && !frames[next[p]]->field[p].reference) ++next[p];
      if (next[p] == frames.size()) return false;
      fields.push_back(frames[next[p]++]->field[p].picture);
      return true;
    };
    int p = parity;
    while (take(p)) p ^= 1;
    // p is now the parity that ran out, so the rest comes from the other. With A complete and only
    // the top fields of B and C, starting at top: A top, A bottom, B top, C top.
    p ^= 1;
    while (take(p)) {
    }
    return fields;
  }

  // Only fields that are marked count; of a complete frame the smaller.
  static int order_count(const Frame& f) {
    int poc = INT_MAX;
    for (const Field& field : f.field)
      if (field.reference) poc = std::min(poc, field.poc);
    return poc;
  }

  void initialise(const SliceHeaderValues& h) {
    std::vector<const Frame*> all;
    // A field may refer to a frame with one marked field, a frame needs both.
    for (const Frame& f : frames_)
      if (h.field_pic_flag ? f.any() : f.both()) all.push_back(&f);
    const auto lists_from = [&](const std::vector<const Frame*>& frames) {
      if (h.field_pic_flag) return alternate(frames, h.bottom_field_flag);
      List pictures;
      for (const Frame* f : frames) pictures.push_back(f->picture);
      return pictures;
    };
    if (h.slice_type == kSliceP) {
      std::sort(all.begin(), all.end(), [&](const Frame* a, const Frame* b) {
        return wrapped(*a, h.frame_num) > wrapped(*b, h.frame_num);
      });
      list[0] = lists_from(all);
      return;
    }
    std::vector<const Frame*> past, future;
    // An equal order count belongs to the past. For order count 8 and references 0, 4, 12, 16,
    // list 0 becomes 4, 0, 12, 16 and list 1 becomes 12, 16, 4, 0.
    for (const Frame* f : all) (order_count(*f) <= poc_ ? past : future).push_back(f);
    std::sort(past.begin(), past.end(), [](auto* a, auto* b) { return order_count(*a) > order_count(*b); });
    std::sort(future.begin(), future.end(),
              [](auto* a, auto* b) { return order_count(*a) < order_count(*b); });
    std::vector<const Frame*> l0 = past, l1 = future;
    l0.insert(l0.end(), future.begin(), future.end());
    l1.insert(l1.end(), past.begin(), past.end());
    list[0] = lists_from(l0);
    list[1] = lists_from(l1);
    // Happens before start_picture cuts the lists, so the full lengths decide.
    if (list[1].size() > 1 && list[0] == list[1]) std::swap(list[1][0], list[1][1]);
  }

  const void* by_number(const SliceHeaderValues& h, int pic_num) const {
    for (const Frame& f : frames_) {
      if (!h.field_pic_flag && f.both() && wrapped(f, h.frame_num) == pic_num) return f.picture;
      // Fields have two numbers per frame, the odd one for the parity of the current field: frame
      // 4 gives 9 for the same parity and 8 for the opposite.
      for (int p = 0; p < 2 && h.field_pic_flag; ++p)
        if (f.field[p].reference && 2 * wrapped(f, h.frame_num) + (p == h.bottom_field_flag) == pic_num)
          return f.field[p].picture;
    }
    return nullptr;
  }

  // Clause 8.2.4.3.1.
  void modify(const SliceHeaderValues& h, int x) {
    const SliceHeaderValues::Modification& m = h.modification[x];
    const int current = h.field_pic_flag ? 2 * h.frame_num + 1 : h.frame_num;
    const int max_pic_num = h.field_pic_flag ? 2 * max_frame_num_ : max_frame_num_;
    const int active = h.num_ref_idx_active_minus1[x] + 1;
    int prediction = current;
    // idc 3 ends the commands. 0 subtracts and 1 adds; others are rejected.
    for (int i = 0; m.idc[i] != 3; ++i) {
      const int difference = m.value[i] + 1;
      if (i >= active || m.idc[i] > 1 || difference < 1 || difference > max_pic_num) {
        error = "illegal modification command";
        return;
      }
      prediction += m.idc[i] ? difference : -difference;
      if (prediction < 0) prediction += max_pic_num;
      if (prediction >= max_pic_num) prediction -= max_pic_num;
      // Numbers above the current one stand for wrapped ones: from 2, minus 3, modulo 16, gives
      // 15, which is looked up as -1.
      const void* picture = by_number(h, prediction > current ? prediction - max_pic_num : prediction);
      if (!picture) error = "modification names no reference";
      list[x].insert(list[x].begin() + i, picture);
      // Drops the later duplicate: C moved to the front of A, B, C gives C, A, B. If there is
      // none, resize drops the last entry.
      const auto again = std::find(list[x].begin() + i + 1, list[x].end(), picture);
      if (again != list[x].end()) list[x].erase(again);
      list[x].resize(active);
    }
  }

  // Clauses 8.2.5.3 and 8.2.5.4, before the current picture itself is marked.
  void mark_others(const SliceHeaderValues& h, bool idr) {
    if (idr) return;
    if (!h.adaptive_ref_pic_marking_mode_flag) {
      // A second field joins the frame its first field has stored, so no room is needed.
      const bool joins_first = second_ && !frames_.empty() && frames_.back().picture == current_.picture;
      if (joins_first || static_cast<int>(frames_.size()) < std::max(h.sps->max_num_ref_frames, 1)) return;
      // Removes the oldest frame. The limit is at least 1, so frames_ is not empty here.
      frames_.erase(std::min_element(frames_.begin(), frames_.end(), [&](const Frame& a, const Frame& b) {
        return wrapped(a, h.frame_num) < wrapped(b, h.frame_num);
      }));
      return;
    }
    for (const MarkingCommand* c = h.marking; c->operation; ++c) {
      const int current = h.field_pic_flag ? 2 * h.frame_num + 1 : h.frame_num;
      // For the second field of frame 5, current is 11, and a coded difference of 0 names 10, the
      // first field of the same frame.
      const void* picture = by_number(h, current - (c->difference_of_pic_nums_minus1 + 1));
      if (!picture) error = "marking command names no reference";
      for (Frame& f : frames_)
        for (Field& field : f.field)
          if (field.picture == picture) field.reference = false;
    }
    // A frame with one marked field left stays and still counts toward the limit.
    std::erase_if(frames_, [](const Frame& f) { return !f.any(); });
  }

  std::vector<Frame> frames_;
  Frame current_;  // the frame of the last picture
  int max_frame_num_ = 16, last_number_ = 0;
  int poc_ = 0, poc_msb_ = 0, poc_lsb_ = 0;
  // second_ is valid from start_picture to finish_picture, open_pair_ from there to the next
  // start_picture.
  bool second_ = false, open_pair_ = false;
  int open_parity_ = 0;
};

}  // namespace h264

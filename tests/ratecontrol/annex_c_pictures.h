// The decoded picture buffer of annex C of ITU-T H.264, with output by the times that the stream gives
// (clause C.2) and by bumping (clause C.4): enough frame buffers, every picture at its time and in its order.
#pragma once

#include <algorithm>
#include <cmath>
#include <sstream>
#include <string>
#include <vector>

#include "ratecontrol/annex_c_stream.h"

namespace annex_c {

// One coded frame or field, in decoding order. The POC can be compared only within one sequence.
// The duration of a first field later includes that of its second field.
struct Picture {
  const referee::SliceHeader* header = nullptr;
  double removal = 0, output = 0, duration = 0;  // seconds
  int poc = 0;                                   // since the last IDR picture
  int sequence = 0;                              // IDR pictures so far
  bool second_field = false;
};

// The slice headers stay in the access units.
inline std::vector<Picture> read_pictures(const std::vector<referee::AccessUnit>& units,
                                          const std::vector<Timing>& times) {
  std::vector<Picture> pictures;
  // The first two are kept from the last reference picture, for POC type 0; the next two follow
  // frame_num across its wraps, for the other branch.
  int msb = 0, lsb = 0, number_offset = 0, last_number = 0, sequence = 0;
  for (size_t n = 0; n < units.size(); ++n) {
    const referee::SliceHeader& h = units[n].slices.at(0);
    const referee::Sps& sps = units[n].sps();
    Picture p;
    p.header = &h;
    if (h.idr) msb = lsb = number_offset = last_number = 0, ++sequence;
    p.sequence = sequence;
    if (sps.pic_order_cnt_type == 0) {
      // The low bits wrap at max, and a jump of half of it or more means a wrap. With max 16, 2
      // after 14 is 12 lower, so the POC is 16 + 2 = 18.
      const int max = 16 << sps.log2_max_pic_order_cnt_lsb_minus4;
      int own = msb;
      if (h.pic_order_cnt_lsb < lsb && lsb - h.pic_order_cnt_lsb >= max / 2) own += max;
      if (h.pic_order_cnt_lsb > lsb && h.pic_order_cnt_lsb - lsb > max / 2) own -= max;
      p.poc = own + h.pic_order_cnt_lsb;
      // Only reference pictures move the base for the next one, as H.264 has it.
      if (h.nal_ref_idc) msb = own, lsb = h.pic_order_cnt_lsb;
    } else {
      if (h.frame_num < last_number) number_offset += 16 << sps.log2_max_frame_num_minus4;
      last_number = h.frame_num;
      // Output follows decoding here: reference frame 3 gets 6, a non-reference frame 4 gets 7,
      // and a reference frame 4 behind it gets 8.
      p.poc = 2 * (number_offset + h.frame_num) - (h.nal_ref_idc == 0) + h.bottom_field_flag;
    }
    const Picture* before = pictures.empty() ? nullptr : &pictures.back();
    // Two fields pair up only if they are neighbours of opposite parity with the same frame_num; a
    // field that already closed a pair can't open another.
    p.second_field = h.field_pic_flag && before && before->header->field_pic_flag && !before->second_field &&
                     before->header->bottom_field_flag != h.bottom_field_flag &&
                     before->header->frame_num == h.frame_num && !h.idr;
    // Durations in fields, one clock tick each: 2 for a plain frame, 3 where a field is repeated,
    // 4 and 6 for a frame shown two or three times.
    static constexpr int kFields[] = {2, 1, 1, 2, 2, 3, 3, 4, 6};  // by pic_struct
    const referee::PicTiming timing = referee::read_pic_timing(units[n].find_sei(1)->payload, sps);
    const double tick = double(sps.vui.num_units_in_tick) / sps.vui.time_scale;
    p.removal = times[n].removal;
    p.output = p.removal + tick * timing.dpb_output_delay;
    p.duration = tick * kFields[timing.pic_struct];
    if (p.second_field) pictures.back().duration += p.duration;
    pictures.push_back(p);
  }
  return pictures;
}

// Both fields of a frame share one buffer, which is free once neither is a reference and its
// output is done. The check by times uses the output time, the one by bumping the waiting flag and
// the POC.
struct FrameBuffer {
  int frame_num = 0, poc = 0, sequence = 0;
  bool reference[2] = {};  // top, bottom field
  double output = 0;       // of its last field
  bool waiting = false;    // for its output by bumping

  bool is_reference() const { return reference[0] || reference[1]; }
};

// Clause 8.2.5, for streams without long-term references.
inline void mark_references(std::vector<FrameBuffer>& frames, const Picture& p) {
  const referee::SliceHeader& h = *p.header;
  const int max_number = 16 << h.sps->log2_max_frame_num_minus4;
  // A number above the current one dates from before the wrap: with a maximum of 16 and a current
  // 2, a stored 14 counts as -2 and is older than 1.
  const auto wrapped = [&](const FrameBuffer& f) {
    return f.frame_num > h.frame_num ? f.frame_num - max_number : f.frame_num;
  };
  const auto unmark = [](FrameBuffer& f) { f.reference[0] = f.reference[1] = false; };
  if (h.idr) {
    std::for_each(frames.begin(), frames.end(), unmark);
  } else if (h.adaptive_ref_pic_marking_mode_flag) {
    for (const auto& command : h.marking) {
      // Fields have numbers of their own: 2 * n + 1 for the parity of the current field, 2 * n for
      // the other. In a field of frame 5, a command value of 0 gives 11 - 0 - 1 = 10, the first
      // field of the same frame. For frames both fields match and go together.
      const int number = (h.field_pic_flag ? 2 * h.frame_num + 1 : h.frame_num) - command.value[0] - 1;
      for (FrameBuffer& f : frames)
        for (int i = 0; i < 2; ++i)
          if (number == (h.field_pic_flag ? 2 * wrapped(f) + (i == h.bottom_field_flag) : wrapped(f)))
            f.reference[i] = false;
    }
  } else if (!p.second_field) {
    // The sliding window: when the allowed number of reference frames is held, the oldest goes
    // before the current picture is stored. A second field is left out, since its frame already
    // has a place.
    FrameBuffer* oldest = nullptr;
    int count = 0;
    for (FrameBuffer& f : frames) {
      if (!f.is_reference()) continue;
      ++count;
      if (!oldest || wrapped(f) < wrapped(*oldest)) oldest = &f;
    }
    if (count >= std::max(h.sps->max_num_ref_frames, 1)) unmark(*oldest);
  }
}

// How many frame buffers the output at the given times takes.
inline int buffers_for_times(const std::vector<Picture>& pictures) {
  std::vector<FrameBuffer> frames;
  size_t most = 0;
  bool first_stored = false;
  for (const Picture& p : pictures) {
    const referee::SliceHeader& h = *p.header;
    if (h.nal_ref_idc) mark_references(frames, p);
    // Buffers are freed at the removal time of the current picture. The frame that a second field
    // is about to complete has to stay, even if its first field is no reference and has been
    // output.
    std::erase_if(frames, [&](const FrameBuffer& f) {
      const bool own = p.second_field && first_stored && &f == &frames.back();
      return !own && !f.is_reference() && f.output <= p.removal + 1e-7;
    });
    if (!p.second_field || !first_stored) {
      // A non-reference picture that is output as soon as it is decoded takes no buffer. If that
      // was a first field, its second field is judged afresh.
      first_stored = h.nal_ref_idc || p.output > p.removal + 1e-7;
      if (!first_stored) continue;
      frames.push_back({.frame_num = h.frame_num});
    }
    FrameBuffer& f = frames.back();
    f.output = p.output;
    for (int i = 0; i < 2; ++i)
      if (h.nal_ref_idc && (!h.field_pic_flag || i == h.bottom_field_flag)) f.reference[i] = true;
    most = std::max(most, frames.size());
  }
  return static_cast<int>(most);
}

// What goes wrong when frames go out only to make room.
inline std::string bumping_faults(const std::vector<Picture>& pictures) {
  std::vector<FrameBuffer> frames;
  std::ostringstream out;
  int last_sequence = 0, last_poc = 0;
  const auto show = [&](int sequence, int poc) {
    // POCs start again at an IDR picture, so the order is checked only within a sequence.
    if (sequence == last_sequence && poc < last_poc)
      out << "shown late: " << poc << " after " << last_poc << "\n";
    last_sequence = sequence;
    last_poc = poc;
  };
  // Looking at the POC alone is enough, because an IDR picture sends out all waiting frames before
  // its own is stored.
  const auto first_waiting = [&] {
    FrameBuffer* first = nullptr;
    for (FrameBuffer& f : frames)
      if (f.waiting && (!first || f.poc < first->poc)) first = &f;
    return first;
  };
  const auto drop_unused = [&] {
    std::erase_if(frames, [](const FrameBuffer& f) { return !f.waiting && !f.is_reference(); });
  };
  bool first_stored = false;
  for (const Picture& p : pictures) {
    const referee::SliceHeader& h = *p.header;
    const size_t size = std::max(h.sps->vui.max_dec_frame_buffering, 1);
    if (h.nal_ref_idc) mark_references(frames, p);
    if (h.idr)
      while (FrameBuffer* f = first_waiting()) f->waiting = false, show(f->sequence, f->poc);
    if (!p.second_field) {
      drop_unused();
      first_stored = true;
      // Frames go out in order of POC until a buffer is free; one that is still a reference frees
      // nothing, so several may have to go.
      while (frames.size() >= size && first_stored) {
        FrameBuffer* f = first_waiting();
        // A non-reference picture that comes before all waiting ones is shown directly and takes
        // no buffer.
        if (!h.nal_ref_idc && (!f || p.poc < f->poc)) {
          first_stored = false;
        } else if (!f) {
          // All buffers hold references and none waits, so output can't help. The picture is
          // stored all the same, and the walk goes on.
          out << "no room for a reference\n";
          break;
        } else {
          f->waiting = false;
          show(f->sequence, f->poc);
          drop_unused();
        }
      }
      if (first_stored)
        frames.push_back({.frame_num = h.frame_num, .poc = p.poc, .sequence = p.sequence, .waiting = true});
      else
        show(p.sequence, p.poc);
    }
    // Each field marks only its own half; the second one finds its frame at the back, as nothing
    // was added since.
    for (int i = 0; i < 2 && first_stored; ++i)
      if (h.nal_ref_idc && (!h.field_pic_flag || i == h.bottom_field_flag)) frames.back().reference[i] = true;
  }
  return out.str();
}

// Every fault of the stream, one a line. It needs NAL HRD parameters, buffering periods and picture timing,
// and a restriction of its buffers.
inline std::string picture_faults(const referee::Bytes& stream) {
  // Has to outlive the pictures, which point to its slice headers.
  const std::vector<referee::AccessUnit> units = referee::read_stream(stream);
  const std::vector<Picture> pictures = read_pictures(units, times(read_schedule(stream)));
  const referee::Sps& sps = units.at(0).sps();
  std::ostringstream out;

  if (const int needed = buffers_for_times(pictures); needed > std::max(sps.vui.max_dec_frame_buffering, 1))
    out << "output times need " << needed << " frame buffers, declared are "
        << sps.vui.max_dec_frame_buffering << "\n";
  out << bumping_faults(pictures);

  std::vector<Picture> frames = pictures;
  // One entry for each frame is left, and its duration already covers both fields.
  std::erase_if(frames, [](const Picture& p) { return p.second_field; });
  int reordered = 0;
  for (size_t n = 0; n < frames.size(); ++n) {
    // Counts the frames decoded earlier but shown later. In I P B B with POCs 0, 6, 2, 4, each B
    // picture is overtaken by one.
    const auto overtaken = [&](const Picture& p) {
      return p.sequence == frames[n].sequence && p.poc > frames[n].poc;
    };
    reordered = std::max<int>(reordered, std::count_if(frames.begin(), frames.begin() + n, overtaken));
  }
  if (reordered > sps.vui.max_num_reorder_frames)
    out << "frames overtake " << reordered << " others, declared are " << sps.vui.max_num_reorder_frames
        << "\n";

  // From decoding order into output order, so that each frame can be checked to begin just when
  // the one before it ends, across IDR pictures too.
  std::stable_sort(frames.begin(), frames.end(), [](const Picture& a, const Picture& b) {
    return a.sequence != b.sequence ? a.sequence < b.sequence : a.poc < b.poc;
  });
  for (size_t n = 1; n < frames.size(); ++n)
    if (const double late = frames[n].output - frames[n - 1].output - frames[n - 1].duration;
        std::abs(late) > 1e-7)
      out << "frame " << n << " is shown " << late << " s after its time\n";
  return out.str();
}

}  // namespace annex_c

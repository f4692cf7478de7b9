// Where the road for compressed input ends: the session that counts its pictures among its own and hands them
// to the host. All calls come on the host's thread.
#pragma once

#include <span>

#include "h264outvideo/h264outvideo.h"
#include "records/picture.h"

namespace h264 {

// A frame or a field.
struct ReencodeAccessUnitInfo {
  i32 picture_type = kPictureI;  // of its first slice
  u32 flags = 0;                 // PictureFlag
  i32 qp = 0;                    // of its first slice
  i64 bytes = 0;
};

// A frame or a pair of fields; without pictures, the NAL units that a stream had behind its last one.
struct ReencodedFrame {
  std::span<const u8> bytes;
  int picture_count = 0;
  ReencodeAccessUnitInfo picture[2];
  i64 number = 0;          // in decoding order, dropped frames counted
  u32 tag = 0;             // of the chunk in which its last slice ended
  i32 display_lead = 0;    // its place in display order less its place in decoding order, in fields
  i32 reordering = 0;      // how far display has had to lag behind decoding so far, leading pictures aside
  i32 leading_fields = 0;  // how far before its first picture the sequence has been shown so far
  bool leads = false;      // it is shown before that picture
  i32 poc_offset = 0;      // keeps the display numbers of a stream from starting below 0
  u64 start_stamp = 0;     // when the work on it began
  // How many frames may still be overtaken by one to come: any, unless the order counts tell.
  i32 waiting = INT32_MAX;
};

// The values of a picture's timing messages, in fields.
struct ReencodeTiming {
  i32 cpb_removal_delay = 0, dpb_output_delay = 0;
  i64 display_time = 0;
  i32 initial_cpb_removal_delay = 0;  // 1/90000 s; of a picture with kPicGopStart
};

class ReencodeOutput {
 public:
  // For a picture of the frame that is delivered next.
  virtual ReencodeTiming reencode_timing_delays(const ReencodedFrame& frame, int picture) const = 0;
  // False: the host takes nothing any more.
  virtual bool reencode_output_access_unit(const ReencodedFrame& frame) = 0;

 protected:
  ~ReencodeOutput() = default;
};

}  // namespace h264

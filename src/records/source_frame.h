// The plain data of a source frame on its way from the host to the encoding loop. The input queue's frame
// object owns buffers and locks round it.
#pragma once

#include "runtime/types.h"
#include "settings/coding_context.h"

// The host's records, include/h264outvideo/h264outvideo.h
struct DecodedPictureInfo;
struct ReencodeSideInfo;
struct UserDataRecord;

namespace h264 {

// Why a frame is coded as it is. A fade asks for explicit weighted prediction; from Chapter on it is the
// host's wish.
enum class FrameKind : i32 {
  Normal = 0,
  SceneChange = 1,
  Fade = 2,
  Flash = 3,
  Chapter = 4,
  ChapterIdr = 5,
  Anchor = 6,
  ForcedIdr = 7
};

// The result of putting a frame whose format the converter doesn't know.
inline constexpr int kFrameNotDescribed = -5;

// What the host handed over with one frame; made by put-frame for the length of the call.
struct FrameDescriptor {
  const void* user_info = nullptr;  // FrameUserInfo block that comes back with the coded unit
  i32 user_info_size = 0;
  i32 chroma_format = 1;  // 0, 1, 2, 3
  FrameKind forced_code = FrameKind::Normal;
  i32 near_chapter = 0;  // a chapter entry lies closer than MinIntraPeriod
  i32 pic_struct = 0;
  i32 chapter_distance = -1;  // frames to the next chapter ahead, 0 on one, -1 none
  i64 field_offset = 0;
  void* preview_source = nullptr;  // host frames that receive the source and the reconstructed picture
  void* preview_recon = nullptr;
  UserDataRecord* idr_user_data = nullptr;    // goes out with the next IDR picture
  UserDataRecord* frame_user_data = nullptr;  // belongs to this frame
  i32 host_word = 0;                          // extension word 0x100000
  const ReencodeSideInfo* side_info = nullptr;
  DecodedPictureInfo* preview_picture = nullptr;  // of compressed input: the host's, for the two previews
  bool precoded = false;                          // side_info holds an access unit in place of a picture
  i32 single_buffer = 0;                          // plane 0 holds the whole picture
  i32 width = 0, height = 0;
  u32 fourcc = 0;
  u8* plane[4] = {};
  i32 stride[4] = {};  // bytes
};

enum class CodingDecision : i32 { None = -1, Key = 0, Anchor = 1, HeldB = 2 };

struct FrameInfo {
  i32 idr = 0;                // the frame is an IDR picture
  i32 reference = 0;          // used as a reference
  i32 number = 0;             // display number since the IDR; leading B frames are negative
  i64 frame_counter = 0;      // display-order number of the session
  i32 decision = -1;          // CodingDecision, which is the picture type 0 I, 1 P, 2 B
  i32 level = 0;              // pyramid level of a B frame
  i64 presentation_time = 0;  // fields
  i32 duration = 0;           // fields
  i32 pic_struct = 0;
};

// What the input queue finds out about a frame beside its picture; final when the frame leaves the queue.
struct FieldAnalysisRecord {
  i32 kind = 0;            // FrameKind
  i32 near_key_point = 0;  // the host has one close to this frame
  i64 decode_time = 0;     // fields
  i32 output_delay = 0;    // fields from decoding to display
};

// Origins of the three planes of a picture, Y, Cb, Cr, in the sample width of the instance.
struct SamplePlanes {
  void* origin[3] = {};
  template <class Pel>
  Pel* get(int plane) const {
    return static_cast<Pel*>(origin[plane]);
  }
};

// The source picture as the encoder reads it: planes, and what look-ahead and masking found.
struct SourcePicture {
  SamplePlanes planes;
  const PlaneGeometry* luma = nullptr;
  const PlaneGeometry* chroma = nullptr;
  i32 field_pair = 0;  // coded as two fields

  // Look-ahead.
  i32 complexity = 0, intra_cost = 0;
  i32 intra_cost_sum = 0;
  i32 ref_cost_sum = 0, wref_cost_sum = 0, ref_best_sum = 0, wref_best_sum = 0;
  i32 intra_mb_count = 0, inter_mb_count = 0, static_mb_count = 0;
  i32 saved_intra_mb_count = 0, saved_inter_mb_count = 0;
  i32 luma_mean = -1, luma_deviation = 0;  // mean below 0: not measured

  // Masking.
  i64* activity = nullptr;  // one value a macroblock, row by row
  double* activity_ratio = nullptr;
  i64 mean_activity = 0;
  i32 grain_estimate = 0;  // percent

  i32 end_of_sequence = 0;  // the last picture before a new IDR
  i32 end_before = 0;       // the last one had left already: this IDR picture's unit begins with the mark
};

// Time code and ancillary packets of one frame, kept until its SEI messages are written.
struct FrameTimecodeRecord {
  u8 time[8] = {};    // 0: none; else 19 and the values of a "TIME" packet
  u8 binary[8] = {};  // 0: none; else 20 and the values of a "BINA" packet
  u8* vanc = nullptr;
  i32 vanc_size = 0;
  i32 vanc_capacity = 0;
};

// The user data that travels with a frame: owned copies, freed with the frame.
struct FrameUserData {
  UserDataRecord* key_list = nullptr;  // handed over because the frame became an IDR picture
  UserDataRecord* own_list = nullptr;
  FrameTimecodeRecord timecode;
};

// An access unit that the host coded itself (H264_SIDE_PRECODED): a copy, cleared with the frame.
struct PrecodedUnit {
  u8* data = nullptr;
  i32 size = 0;
  i32 capacity = 0;
};

// All of a source frame that the encoding side reads.
struct SourceFrameData {
  FrameInfo info;
  SourcePicture picture;
  FieldAnalysisRecord* analysis = nullptr;
  FrameUserData user_data;
  PrecodedUnit precoded;
  u8 user_info[1000] = {};  // copy of the host's FrameUserInfo block
  i32 user_info_size = 0;
  i32 group_end = 0;      // a B frame made an anchor, because its group ends with it
  i64 time_base = 0;      // the host's field offset
  void* preview[2] = {};  // host frames for the source and the reconstructed picture
};

}  // namespace h264

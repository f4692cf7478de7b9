// The rate control of transrating. Its quantisers are increases over the input's: how large, follows from the
// sizes of the last 128 input frames against the budget.
//
// For each frame: count_input, and for each of its pictures reencode_rc_picture_qp and reencode_rc_update.
#pragma once

#include <array>

#include "reencode/mb/records.h"

namespace h264 {

inline constexpr i32 kMostInputRate = 1000;  // frames a second: the check of the settings takes no more

class ReencodeRateControl {
 public:
  ReencodeRateControl(double frame_rate, i32 bit_rate);

  // Forgets all but the mean increases. A frame rate of 0 stands for that of the settings.
  void reset(double frame_rate = 0);

  // Takes the input's rate from its HRD parameters, and puts the output's in its place.
  void announce_bit_rate(SpsValues& sps);

  void count_input(i64 frame_bytes);
  double frame_seconds() const { return 1 / frame_rate_; }

  // `input_bytes`: of the picture, less what the output's headers took. `type` is a PictureType up to B.
  QpSteering reencode_rc_picture_qp(i32 type, bool field, i32 mb_count, i64 input_bytes);

  // Returns the bytes of stuffing that are due; spend() takes what was written of them.
  i64 reencode_rc_update(i32 type, bool field, i64 header_bits, i64 slice_bits, i64 increase_sum);
  void spend(i64 bits) { level_ -= bits; }

 private:
  static constexpr int kWindow = 128;  // frames; also the ratio of an input that just meets the budget
  static constexpr int kTypes = 3;

  i32 plan_by_ratio(i32 type, i64 bits);
  void plan_by_budget(i32 type, bool field);

  const double settings_rate_;  // frames a second
  double frame_rate_;
  i64 bit_rate_;
  i64 budget_ = 1;      // bits a frame
  i64 level_ = 0;       // budgets granted less bits spent
  i64 input_rate_ = 0;  // by the input's HRD parameters; 0 without them
  i64 ratio_ = kWindow;

  std::array<i64, kWindow> input_bytes_{};  // a ring; 0 where no frame has been yet
  size_t frames_ = 0;

  QpSteering steering_;  // of the current picture
  i32 mean_increase_[kTypes] = {};

  // For pictures whose size tells nothing.
  i64 budgeted_ = 0, budgeted_by_type_[kTypes] = {}, bits_by_type_[kTypes] = {};
  bool second_field_ = true;
};

}  // namespace h264

// Rate control as the encoding loop sees it: which quantiser a picture gets, whether what came out may stay,
// and how full the decoder's buffer is.
//
// An encoder keeps two controllers of one strategy. The writing one accounts access units as they are
// delivered; the planning one chooses the quantisers of the pictures in flight, and is made a copy of the
// writing one before each picture, with the pictures between them replayed.
#pragma once

#include "ratecontrol/hrd_state.h"
#include "records/picture.h"
#include "records/slice.h"
#include "runtime/host.h"
#include "settings/coding_context.h"

namespace h264 {

class RateControl {
 public:
  virtual ~RateControl() = default;

  // Reads the settings and the stream parameters. Called again on a live controller when they change: rates,
  // sizes and limits are taken over, times and spent bits go on.
  virtual void Init(const CodingContext& coding);
  // Becomes a copy of a controller of the same strategy.
  virtual void Assign(const RateControl& source) = 0;

  // ---- One picture, in this order ----

  // Returns the picture's QP. `forced`: a replay, the context's QP holds.
  virtual int BeginPicture(EncFrameContext& context, bool forced) = 0;
  void ResetMbStats() { stats_ = {}; }
  void AddMbStats(const RcMbStats& slice);
  void SetHeaderBits(i64 bits) { hrd_.SetHeaderBits(static_cast<i32>(bits)); }  // before the slices

  struct SizeCheck {
    i64 over = 0;      // bits too many; below 0: missing to the smallest size allowed
    i32 filler = 0;    // bytes that the buffer model wants behind the picture
  };
  virtual SizeCheck CheckPictureSize(const EncFrameContext& context, i64 access_unit_bits, i64 slice_bits,
                                     i64 pad_bits);
  // What follows from a check: another QP (52: it can't get smaller), or padding in place of it.
  struct Recode {
    i32 qp = 0;
    i64 over = 0;
    i32 filler = 0;
    i64 pad_bits = 0;
  };
  virtual void AdjustRecodeQp(const EncFrameContext& context, i64 slice_bits, i32 previous_filler,
                              bool may_lower, Recode& recode);

  // Accounts the picture. `final`: as delivered; statistics are written. A null context stands for an access
  // unit that was coded elsewhere.
  virtual void EndPicture(const EncFrameContext* context, i64 access_unit_bits, bool final);

  // ---- Questions ----
  bool IsPictureOpen() const { return picture_open_; }  // BeginPicture was called since Init
  virtual i32 GetTargetBits(int type) const { return type >= 0 && type < 5 ? target_sizes_[type] : 0; }
  i32 GetRawMbBits() const { return raw_mb_bits_; }
  i32 GetFillerBytes() const { return hrd_.GetFillerBits() / 8; }
  virtual i32 GetInitialCpbRemovalDelay(const EncFrameContext&) { return 45000; }  // 90 kHz
  virtual i32 GetInitialCpbRemovalDelayOffset(const EncFrameContext&) { return 0; }
  virtual void GetVbvFullness(i32& before, i32& after) const;  // in the settings' units
  i32 GetCpbFullnessBits() const { return hrd_.GetFullness(); }
  virtual bool IsCbr() const { return false; }
  virtual bool IsVbr() const { return false; }
  virtual bool IsHrdEnabled() const { return false; }
  virtual bool GetUnderflowFlag() const { return false; }  // the buffer runs dry even at the largest QP
  virtual i32 GetBudgetPadBytes() const { return 0; }  // fixed-size pictures: bytes up to the budget
  virtual void SetBudgetPadBytes(i64 bytes) { (void)bytes; }
  double GetSpentBits() const { return spent_bits_; }
  const HRD_State& GetHrdState() const { return hrd_; }

 protected:
  HRD_State hrd_;
  const CodingContext* coding_ = nullptr;
  RcPictureRecord record_;  // of the current picture
  RcMbStats stats_;         // sums over its slices
  i32 raw_mb_bits_ = 0;
  i64 max_picture_bytes_ = 0;  // 0: no limit
  i32 target_sizes_[5] = {};   // bits, by picture type
  double spent_bits_ = 0;
  bool picture_open_ = false;
};

// The strategy of the settings' RCMode; null for another mode. Throws std::bad_alloc.
HostPtr<RateControl> create_rate_control(const CodingContext& coding);
HostPtr<RateControl> clone_rate_control(const RateControl& source, const CodingContext& coding);

}  // namespace h264

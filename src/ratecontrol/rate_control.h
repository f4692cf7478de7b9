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
  // Becomes a copy of a controller of the same strategy; the picture-open flag stays.
  virtual void Assign(const RateControl& source) = 0;

  // ---- One picture, in this order ----

  // Returns the picture's QP. `forced`: a replay, the context's QP holds.
  virtual int BeginPicture(EncFrameContext& context, bool forced) = 0;
  void ResetMbStats() { stats_ = {}; }
  void AddMbStats(const RcMbStats& slice);
  void SetHeaderBits(i64 bits) { header_bits_ = bits; }  // of the access unit, before its slices

  struct SizeCheck {
    i64 over = 0;    // bits too many; below 0: missing to the smallest size allowed
    i32 filler = 0;  // bytes that the buffer model or the budget wants behind the picture
  };
  virtual SizeCheck CheckPictureSize(const EncFrameContext& context, i64 access_unit_bits, i64 slice_bits);

  // The QP to code the picture again with: the context's own accepts it, kBeyondMaxQp says that it can't get
  // smaller. What is missing to the smallest size is added to `pad_bits`, once a lower QP is out of the
  // question.
  virtual int AdjustRecodeQp(const EncFrameContext& context, const SizeCheck& check, i64 slice_bits,
                             i32 previous_filler, bool may_lower, i64& pad_bits);

  // Accounts the picture. `final`: as delivered; statistics are written. A null context stands for
  // compressed input.
  virtual void EndPicture(const EncFrameContext* context, i64 access_unit_bits, bool final);

  // Compressed input is over: the next pictures are planned like the first ones of a session. Where it broke
  // the buffer model, with bits that came too late or without the filler due, that begins anew as well.
  void EndForeignInput();

  // Bits that went out beside what EndPicture was told: a filler unit that came out larger than asked for.
  void AddSpentBits(i64 bits);

  // ---- Questions ----
  bool IsPictureOpen() const { return picture_open_; }  // a picture has begun since Init or EndForeignInput
  i32 GetTargetBits(int type) const { return type >= 0 && type < 5 ? target_sizes_[type] : 0; }
  i32 GetRawMbBits() const { return raw_mb_bits_; }
  i32 GetFillerBytes() const { return static_cast<i32>(hrd_.GetFillerBits() / 8); }
  i32 GetInitialCpbRemovalDelay(const EncFrameContext& context) const;  // 1/90000 s
  i32 GetInitialCpbRemovalDelayOffset(const EncFrameContext& context) const;
  void GetVbvFullness(i32& before, i32& after) const;  // in the settings' units
  i32 GetCpbFullnessBits() const { return static_cast<i32>(hrd_.GetFullness()); }
  virtual bool IsCbr() const { return false; }
  virtual bool IsVbr() const { return false; }
  virtual bool IsHrdEnabled() const { return false; }
  virtual bool GetUnderflowFlag() const { return false; }  // the buffer runs dry even at the largest QP
  virtual i32 GetBudgetPadBytes() const { return 0; }      // fixed-size pictures: bytes up to the budget
  virtual void SetBudgetPadBytes(i64) {}
  // Why the second pass runs as a first, after Init; why statistics are lost, after EndPicture. Told once.
  virtual const char* TakeStatisticsError() { return nullptr; }
  const HRD_State& GetHrdState() const { return hrd_; }

  // ---- No exported function reaches these ----
  int InitMbStats(RcMbStats& slice) const;  // empties a slice's sums; returns the picture's QP
  RateMode GetBitRateMode() const { return settings().rate_mode(); }
  double GetSpentBits() const { return spent_bits_; }
  i64 GetMaxPictureBytes() const { return max_picture_bytes_; }  // by the level; 0: no limit
  void SetHrdState(const HRD_State& state) { hrd_ = state; }
  virtual double GetPlannedBits() const { return 0; }  // the pictures so far: bits x scale / complexity^0.6
  virtual void AddPlannedBits(double) {}
  // Share of the budget that the last fixed-size picture left.
  virtual double GetDrift() const { return 0; }
  virtual void SetDrift(double) {}
  virtual i32 GetPassNumber() const { return 0; }
  // What the first pass recorded. Its pictures go by display order, fields singly; null for any other number.
  virtual i32 GetStatsRecordCount() const { return 0; }
  virtual const RcPictureRecord* GetStatsRecord(i32) const { return nullptr; }

 protected:
  void OpenPicture(EncFrameContext& context);  // fills the record
  void set_target_sizes(double bits_per_tick, i32 gop_length, double cpb_size);
  // By which factor the bits fall with a step of the QP. Live coding has no time for a second try: it takes
  // longer steps.
  static constexpr double kBitsPerQp = 1.2, kLiveBitsPerQp = 1.12;
  // By how much the QP has to rise to lose `over` bits; 0 when there are no more bits than that.
  static int qp_step(i64 bits, i64 over, double bits_per_qp);
  const EncSettings& settings() const { return *coding_->settings; }
  i32 picture_mbs() const { return record_.flags & kPicFrame ? frame_mbs_ : frame_mbs_ / 2; }
  i32 gop_length() const;  // frames
  i32 mean_mb_qp() const;  // of the picture's macroblocks, rounded
  // Coded elsewhere: a pre-coded unit, or a picture of compressed input, which has no frame. It takes bits
  // and time, and says nothing of quantisers.
  static bool is_foreign(const EncFrameContext* c) { return !c || !c->frame || c->frame->precoded.size > 0; }

  // Assign for a strategy that is plain data.
  template <class Strategy>
  static void AssignAll(Strategy& to, const RateControl& from) {
    const bool open = to.picture_open_;
    to = static_cast<const Strategy&>(from);
    to.picture_open_ = open;
  }

  HRD_State hrd_;
  const CodingContext* coding_ = nullptr;
  RcPictureRecord record_;  // of the current picture
  RcMbStats stats_;         // sums over its slices
  i64 header_bits_ = 0;
  i32 raw_mb_bits_ = 0;
  i32 frame_mbs_ = 0;
  i64 max_picture_bytes_ = 0;  // 0: no limit
  i32 target_sizes_[5] = {};   // bits, by picture type
  double spent_bits_ = 0;
  bool picture_open_ = false;
  bool follows_buffer_ = false;  // the strategy keeps the buffer model up to date
};

// The strategy of the settings' RCMode; null for another mode. Throws std::bad_alloc.
HostPtr<RateControl> create_rate_control(const CodingContext& coding);
HostPtr<RateControl> clone_rate_control(const RateControl& source, const CodingContext& coding);

// What the earlier codings of a picture left behind.
struct RecodeHistory {
  bool& may_lower_qp;    // true with a new quantiser
  i64& pad_bits;         // to be added behind the slices; 0 with a new quantiser
  i32& previous_filler;  // 0 with a new quantiser
  bool last_attempt;
};

// Whether the picture, coded with `bits` in all, must be coded again, with the QP that its context has then.
// Every sequence of calls ends: the QP falls only until it has risen once, and rises only up to its limit.
bool must_code_again(RateControl& controller, EncFrameContext& context, i64 bits, RecodeHistory history);

}  // namespace h264

/*
 * Plays a session of numbered frames through two rate controllers. The planning one chooses a
 * quantiser for each picture and codes it at its expected size; the picture then waits in flights_
 * until Deliver() codes it with noise under the writing controller, whose state is the
 * authoritative one. When the real size forces another coding, the planning controller is set back
 * to the writing one and the pictures behind are planned again. Frames that come already coded go
 * to the writing controller directly, once the queue is empty.
 */
#include "ratecontrol/stream_model_support.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <memory>

namespace h264 {
namespace {

constexpr int kSlices = 4;
constexpr int kEndless = 500;  // codings of one picture: the decision must end long before by itself

int picture_type(char type) { return type == 'I' ? 0 : type == 'P' ? 1 : type == 'B' ? 2 : 3; }

// The settings as a session has them.
struct Coding {
  EncSettings settings{};
  PictureFormat format;
  StreamParams params;
  SettingsLinks links;
  CodingContext context;

  // Points context at members of this same object, so a Coding must stay where it is afterwards.
  // Call it again after each change of settings, before a controller is given the context.
  void derive() {
    params = derive_stream_params(settings, format);
    context.settings = &settings;
    context.links = &links;
    context.format = &format;
    context.sps = &params.sps;
    context.aux = &params.aux;
    context.luma = &params.luma;
    context.chroma = &params.chroma;
    context.mb_map = &params.mb_map;
  }
};

// Keeps references to the case and the frames, which must outlive it. Run() moves the result out,
// so a session runs once.
class Session {
 public:
  Session(const ModelCase& c, const std::vector<ModelFrame>& frames, SettingsLinks links)
      : case_(c), frames_(frames) {
    EncSettings& s = coding_.settings;
    set_default_settings(&s, &coding_.format);
    coding_.format.Width = c.width, coding_.format.Height = c.height;
    coding_.links = links;
    s.TimeScale = c.fps, s.NumUnitsInTick = 1;
    s.Level = 40, s.Profile = 100;
    s.VBVPreview = 0, s.LiveMode = 0;
    s.CpbFullness = 90, s.CpbFullnessTarget = 0, s.CpbFullnessUnits = 0, s.CpbRemovalDelay = 0;
    s.QuantMin = 0, s.QuantMax = 51;
    s.HrdMaintain = 1;
    s.UpdateStatFile = 0;
    // Runs after the defaults, so that it can override them, and before derive(), so that the
    // stream parameters follow it.
    if (c.tune) c.tune(s);
    // The first picture starts at time 0, so its removal delay comes out as 0 + CpbRemovalDelay.
    gop_start_ = -s.CpbRemovalDelay;
    coding_.derive();
    writing_ = create_rate_control(coding_.context);
    planning_ = clone_rate_control(*writing_, coding_.context);
  }

  ModelResult Run() {
    bool changed = !case_.change;
    for (size_t i = 0; i < frames_.size(); ++i) {
      if (!changed && (case_.changes_often || i >= frames_.size() / 2) && frames_[i].type == 'I') {
        while (!flights_.empty()) Deliver();
        case_.change(coding_.settings);
        coding_.derive();
        writing_->Init(coding_.context);
        planning_->Assign(*writing_);
        changed = !case_.changes_often;
      }
      if (frames_[i].road != ModelFrame::kOwn) {
        while (!flights_.empty()) Deliver();
        TakeForeign(static_cast<int>(i));
        continue;
      }
      if (i > 0 && frames_[i - 1].road == ModelFrame::kCompressed) {
        writing_->EndForeignInput();
        planning_->Assign(*writing_);
      }
      const int fields = coding_.settings.InterlaceMode == 1 ? 2 : 1;
      for (int field = 0; field < fields; ++field) {
        flights_.push_back(std::make_unique<Flight>());
        Prepare(*flights_.back(), static_cast<int>(i), field, fields);
        Plan(*flights_.back());
        Encode(*flights_.back(), *planning_);
        // With in_flight at 3, a picture is planned while two before it are still undelivered;
        // with 1, it is delivered before the next is planned.
        if (static_cast<int>(flights_.size()) == case_.in_flight) Deliver();
      }
    }
    while (!flights_.empty()) Deliver();
    // There are 2 * fps ticks to a second: 40 frames of 2 ticks at 25 fps last 80 / 50 = 1.6
    // seconds.
    double seconds = double(time_) / (2 * case_.fps), bits = 0, codings = 0;
    for (const ModelPicture& p : result_.pictures) {
      bits += p.bits;
      codings += p.codings;
      result_.most_codings = std::max(result_.most_codings, p.codings);
    }
    result_.bit_rate = bits / seconds;
    result_.filler = filler_bits_ / bits;
    result_.codings = codings / result_.pictures.size();
    return std::move(result_);
  }

 private:
  // A picture between planning and delivery. c.frame points at the frame beside it, so a Flight
  // must not move; the queue therefore holds pointers.
  struct Flight {
    EncFrameContext c;
    SourceFrameData frame;
    double size = 0;  // complexity as coded
    bool may_lower = true;
    i64 pad_bits = 0;
    i32 previous_filler = 0;
    int attempts = 0;
    RcMbStats stats;
  };

  // Turns the HRD values of the stream into bits: a bit rate value of 62500 with scale 0 is 62500
  // * 2^6 = 4000000 bits a second, and the buffer size counts in units of 2^4 in the same way.
  annex_c::Schedule schedule() const {
    const VuiValues& vui = coding_.params.sps.vui;
    const HrdParameters& hrd = vui.nal_hrd;
    return {std::ldexp(hrd.bit_rate_value[0], 6 + hrd.bit_rate_scale),
            std::ldexp(hrd.cpb_size_value[0], 4 + hrd.cpb_size_scale), hrd.cbr_flag[0] != 0,
            double(vui.num_units_in_tick) / vui.time_scale};
  }

  // Look-ahead finds the cheaper way to predict a frame; a key picture must be coded as intra all the same.
  i32 complexity(const ModelFrame& f, bool as_coded) const {
    // 1280x720 gives 3600 macroblocks. With the default detail and motion, an intra frame costs
    // 1500 * 3600 = 5400000 and an inter frame 1620000, while look-ahead sees only 1800 in a
    // repeated one.
    const double mbs = case_.width / 16.0 * case_.height / 16.0;
    const bool intra = f.kind == FrameKind::SceneChange || (as_coded && f.type == 'I');
    if (f.repeats && !as_coded) return static_cast<i32>(mbs / 2);
    return static_cast<i32>(f.detail * (intra ? 1 : f.motion) * mbs);
  }

  void Prepare(Flight& f, int index, int field, int fields) {
    EncFrameContext& c = f.c;
    const ModelFrame& frame = frames_[index];
    c.type = picture_type(frame.type);
    if (field && c.type == kPictureI) c.type = kPictureP;
    c.source_mode = static_cast<i32>(frame.kind);
    c.flags = fields == 1 ? kPicFrame : field ? PictureFlag{} : kPicFirstField;
    if (frame.type != 'B') c.flags |= kPicReference;
    if (frame.type == 'I' && !field) c.flags |= kPicIdr | kPicGopStart;
    c.display_number = c.coding_number = 2 * index + field;
    c.duration = frame.duration / fields;
    c.start_time = time_;
    // The order matters: the removal delay counts from the start of the group before, even for a
    // picture that opens a group, while gop_time counts from the new start. With groups of 25
    // frames of 2 ticks, picture 25 has a removal delay of 50 and a gop_time of 0; picture 26 has
    // 2 for both.
    c.cpb_removal_delay = static_cast<i32>(time_ - gop_start_);
    if (c.flags & kPicGopStart) gop_start_ = time_;
    c.gop_time = static_cast<i32>(time_ - gop_start_);
    time_ += c.duration;
    c.complexity = complexity(frame, false);
    c.intra_cost = complexity(frame, true);
    // A repeated frame takes what the quantiser left out of the one before.
    f.size = c.type == kPictureI ? c.intra_cost : frame.repeats ? 0.3 * c.intra_cost : c.complexity;
    c.intra_mb_count = 100, c.inter_mb_count = 3500, c.static_mb_count = frame.repeats ? 3600 : 1000;
    c.luma_mean = 100;
    c.frame = &f.frame;
    c.slice_count = kSlices;
    c.lookahead_depth = 12;
    const size_t end = std::min(frames_.size(), size_t(index) + 1 + c.lookahead_depth);
    for (size_t i = index + 1; i < end; ++i) {
      LookaheadEntry e;
      e.type = picture_type(frames_[i].type);
      e.complexity = complexity(frames_[i], false);
      e.kind = static_cast<i32>(frames_[i].kind);
      e.duration = frames_[i].duration;
      e.intra_mb_count = 100, e.inter_mb_count = 3500, e.static_mb_count = frames_[i].repeats ? 3600 : 1000;
      c.lookahead.push_back(e);
    }
    c.end_in_sight = static_cast<i32>(c.lookahead.size()) < c.lookahead_depth;
    // Counts this picture too: in the last frame, the first of two fields gives 2 and the second
    // 1.
    c.pictures_left = (static_cast<i32>(c.lookahead.size()) + 1) * fields - field;
  }

  void TakeForeign(int index) {
    Flight f;
    Prepare(f, index, 0, 1);
    f.frame.precoded.size = 1;
    if (frames_[index].road == ModelFrame::kCompressed) f.c.frame = nullptr, f.c.complexity = 0;
    f.c.qp = 1;
    // The pointer becomes a bool here: true for a precoded frame, false for a compressed one,
    // whose frame is null. f.size then goes in as the bits themselves, without any quantiser.
    writing_->BeginPicture(f.c, f.c.frame);
    writing_->ResetMbStats();
    writing_->EndPicture(f.c.frame ? &f.c : nullptr, static_cast<i64>(f.size), true);
  }

  // The writing controller doesn't know the pictures still in the queue. So the planning one
  // starts from a copy of it and takes in those ahead of `f`, with the quantisers and sizes they
  // were last coded with, before it chooses for `f`. The counters of `f` start afresh, so codings
  // from an earlier plan drop out of its total.
  void Plan(Flight& f) {
    if (writing_->IsPictureOpen()) {
      planning_->Assign(*writing_);
      for (auto& earlier : flights_) {
        if (earlier.get() == &f) break;
        planning_->BeginPicture(earlier->c, true);
        planning_->ResetMbStats();
        planning_->AddMbStats(earlier->stats);
        planning_->EndPicture(&earlier->c, earlier->c.accounted_bits, false);
      }
    }
    EncFrameContext& c = f.c;
    c.emergency = c.final_attempt = c.recode_count = 0;
    c.qp = planning_->BeginPicture(c, false);
    c.emergency = c.type != kPictureI && planning_->GetUnderflowFlag();
    f.may_lower = true;
    f.pad_bits = f.previous_filler = f.attempts = 0;
  }

  // The size of the picture: complexity over the quantiser's step, and what no quantiser takes away.
  void CodeSlices(Flight& f, double noise) {
    EncFrameContext& c = f.c;
    const i32 mbs = coding_.context.mb_width() * coding_.context.mb_height() >> c.is_field();
    const double step = std::exp2((c.qp - 12) / 6.0);
    const double size = 0.5 * case_.bits_factor * f.size * noise / (c.is_field() ? 2 : 1);
    double residual = size / std::pow(step, 1.1), header = 0.2 * size / std::sqrt(step) + mbs / 8.0;
    // An emergency picture has 200 bits whatever its quantiser.
    if (c.emergency) residual = 0, header = 200;
    f.stats = {};
    f.stats.residual_bits = static_cast<i32>(residual);
    f.stats.header_bits = static_cast<i32>(header);
    f.stats.intra_mbs = c.type == kPictureI ? mbs : mbs / 20;
    f.stats.coded_mbs = mbs - f.stats.intra_mbs;
    f.stats.qp_sum = mbs * c.qp;
    c.slice_bits = static_cast<i64>(residual + header) / 8 * 8;
    c.largest_slice_bits = static_cast<i32>(c.slice_bits / kSlices);
    c.densest_slice = double(c.slice_bits) / mbs;
  }

  void Encode(Flight& f, RateControl& control) {
    EncFrameContext& c = f.c;
    for (;;) {
      ++f.attempts;
      ++c.recode_count;
      // Planning assumes the expected size, without noise and, below, without header bits.
      // Deliver() adds both, which is why a picture that passed here may still have to be coded
      // again.
      CodeSlices(f, 1);
      control.ResetMbStats();
      control.SetHeaderBits(0);
      control.AddMbStats(f.stats);
      c.accounted_bits = c.slice_bits + f.pad_bits;
      if (coding_.settings.rate_mode() == RateMode::Intra) {
        control.SetBudgetPadBytes((control.GetTargetBits(0) - c.slice_bits) / 8);
        if (!control.IsVbr()) c.accounted_bits += 8 * control.GetBudgetPadBytes();
      }
      if (!must_code_again(control, c, c.accounted_bits,
                           {f.may_lower, f.pad_bits, f.previous_filler, f.attempts >= kEndless}))
        break;
    }
    control.EndPicture(&c, c.accounted_bits, false);
  }

  void Deliver() {
    Flight& f = *flights_.front();
    EncFrameContext& c = f.c;
    annex_c::AccessUnit unit;
    unit.cpb_removal_delay = c.cpb_removal_delay;
    unit.schedule = schedule();
    if (c.flags & kPicGopStart) {
      unit.buffering_period = true;
      // Asked for before BeginPicture, so the delays describe the buffer as the group finds it.
      unit.initial_cpb_removal_delay = writing_->GetInitialCpbRemovalDelay(c);
      unit.initial_cpb_removal_delay_offset = writing_->GetInitialCpbRemovalDelayOffset(c);
    }
    writing_->BeginPicture(c, false);
    constexpr i64 kHeaderBits = 400;
    // Drawn once for a picture, so that coding it again meets the same noise. The exponent lies
    // within plus or minus case_.noise: the first draw is 0.257, which at 0.15 gives 2^(0.15 *
    // -0.486), about 0.95. The seed is fixed, so runs repeat exactly.
    const double noise =
        std::exp2(case_.noise * (2.0 * (random_ = random_ * 1103515245 + 12345) / 4294967296.0 - 1));
    i64 padding = 0;
    for (;;) {
      CodeSlices(f, noise);
      writing_->ResetMbStats();
      writing_->SetHeaderBits(kHeaderBits);
      writing_->AddMbStats(f.stats);
      writing_->SetBudgetPadBytes((writing_->GetTargetBits(0) - c.slice_bits) / 8);
      padding = writing_->IsVbr() ? 0 : 8 * i64{writing_->GetBudgetPadBytes()};
      if (!must_code_again(*writing_, c, c.slice_bits + kHeaderBits + f.pad_bits,
                           {f.may_lower, f.pad_bits, f.previous_filler, f.attempts >= kEndless}))
        break;
      // The writing controller has this picture open, and the planning one goes on from there to
      // find a new quantiser. The pictures behind were planned on the old size, so they are
      // planned and coded again in order; then the loop tries this one with its noise.
      Encode(f, *CodingAgain());
      for (size_t i = 1; i < flights_.size(); ++i) {
        Plan(*flights_[i]);
        Encode(*flights_[i], *planning_);
      }
    }
    const i64 written = c.slice_bits + kHeaderBits + f.pad_bits + padding;
    writing_->EndPicture(&c, written, true);
    // Filler is asked for after EndPicture and counted on top of what that call was told.
    unit.bits = double(written + 8 * writing_->GetFillerBytes());
    filler_bits_ += 8.0 * writing_->GetFillerBytes();
    result_.units.push_back(unit);
    result_.pictures.push_back(
        {c.type, c.qp, i64(unit.bits), c.slice_bits, f.pad_bits, f.attempts, c.emergency != 0});
    // Comes last, as `f` and `c` refer to the front element.
    flights_.pop_front();
  }

  RateControl* CodingAgain() {
    planning_->Assign(*writing_);
    return planning_.get();
  }

  const ModelCase& case_;
  const std::vector<ModelFrame>& frames_;
  Coding coding_;
  HostPtr<RateControl> writing_, planning_;
  std::deque<std::unique_ptr<Flight>> flights_;
  ModelResult result_;
  i64 time_ = 0, gop_start_ = 0;
  double filler_bits_ = 0;
  u32 random_ = 1;
};

}  // namespace

// Frames come in coding order. For gop 12 and b 2 a group is I P B B P B B P B B P B; with b 3 it
// starts I P R B B P R B B. The last group is cut off at `count`, and `gop` must be at least 1.
std::vector<ModelFrame> make_frames(int count, int gop, int b) {
  std::vector<ModelFrame> frames;
  while (static_cast<int>(frames.size()) < count) {
    const int in_group = static_cast<int>(frames.size()) % gop;
    ModelFrame f;
    f.type = in_group == 0                            ? 'I'
             : (in_group - 1) % (b + 1) == 0          ? 'P'
             : b > 2 && (in_group - 1) % (b + 1) == 1 ? 'R'
                                                      : 'B';
    frames.push_back(f);
  }
  return frames;
}

ModelResult run_model(const ModelCase& c, const std::vector<ModelFrame>& frames, SettingsLinks links) {
  return Session(c, frames, links).Run();
}

}  // namespace h264

/*
 * Adds up the time, bits, duration, QP and quality of coded pictures in one set of figures, which
 * a mutex guards so that another thread can copy it meanwhile. Begin reads the clock that the
 * total time is counted from, so it has to come before the first picture is counted. Times stay in
 * counter units until Get converts them in its copy.
 */
#include "api/session_statistics.h"

#include <algorithm>
#include <cmath>

#include "api/quality.h"
#include "runtime/clock.h"

namespace h264 {

void SessionStatistics::Begin() {
  const EncSettings& s = *coding_.settings;
  figures_.frame_rate = double(s.TimeScale) / std::max(s.NumUnitsInTick, 1);
  start_time_ = read_time_counter(s.PreciseTimeMeasurement);
}

void SessionStatistics::CountFrames(i64 change) {
  const std::lock_guard lock(mutex_);
  // A change of -1 becomes 0xFFFFFFFF, and adding that wraps around to one less.
  figures_.frames_received += static_cast<u32>(change);
}

void SessionStatistics::ChangeClock(double change) {
  const std::lock_guard lock(mutex_);
  figures_.duration_sum = static_cast<u64>(std::llround(figures_.duration_sum * change));
}

void SessionStatistics::CountPicture(const EncFrameContext& c, int pictures_at_once) {
  const std::lock_guard lock(mutex_);
  EncoderStatistics& s = figures_;
  const u64 now = read_time_counter(coding_.settings->PreciseTimeMeasurement);
  // Pictures coded at once overlap in time, so each adds only its share: 40 units with 4 at once
  // add 10.
  s.encoding_time += (now - c.start_stamp) / pictures_at_once;
  s.total_time = now - start_time_;
  if (!(c.flags & kPicFirstField)) ++s.frames_coded;
  s.duration_sum += c.duration;
  s.total_bits += double(c.access_unit_bits);
  const VuiValues& vui = coding_.sps->vui;
  // Without a duration the old rate stays, as there is nothing to divide by. 1,000,000 bits over
  // 100 ticks, at 50 ticks a second, make 500,000 bits per second.
  if (s.duration_sum)
    s.average_bit_rate = s.total_bits * vui.time_scale / std::max(vui.num_units_in_tick, 1) / s.duration_sum;
  s.fullness_before = c.fullness_before;
  s.fullness_after = c.fullness_after;
  s.last_removal_delay = c.cpb_removal_delay;
  s.filler_bytes += c.filler_bytes;
  s.min_qp = c.min_qp;
  s.max_qp = c.max_qp;
  s.average_qp = c.average_qp;
  s.qp_sum += c.average_qp;
  EncoderStatistics::QpRecord& r = s.qp_by_type[c.type];
  // The first picture of a type sets the minimum, since one that starts at 0 would never rise.
  r.minimum = r.count ? std::min<u32>(r.minimum, c.min_qp) : c.min_qp;
  r.maximum = std::max<u32>(r.maximum, c.max_qp);
  r.sum += static_cast<u64>(c.average_qp);
  ++r.count;
}

EncoderStatistics SessionStatistics::Get() const {
  const std::lock_guard lock(mutex_);
  EncoderStatistics out = figures_;
  out.total_time = counter_to_ms(out.total_time);
  out.encoding_time = counter_to_ms(out.encoding_time);
  return out;
}

void SessionStatistics::MeasureQuality(const EncFrameContext& c) {
  coding_.deep() ? Measure<u16>(c) : Measure<u8>(c);
}

template <class Pel>
void SessionStatistics::Measure(const EncFrameContext& c) {
  const KernelTable<Pel>& kernels = coding_.kernels<Pel>();
  const int fields = c.is_field();
  const int planes = coding_.sps->chroma_format_idc ? 3 : 1;

  double sse[3] = {}, samples[3] = {};
  for (int i = 0; i < planes; ++i) {
    const PlaneGeometry& g = i ? *c.chroma : *c.luma;
    samples[i] = double(g.width) * g.height / (1 << fields);
    sse[i] = double(plane_sse(kernels, c.source.get<Pel>(i), c.picture->planes.get<Pel>(i), g.width, g.height,
                              g.stride, fields));
  }
  // The buffer is allocated at the first need and kept. If that fails, SSIM is left out and PSNR
  // still counts.
  const bool with_ssim = coding_.settings->CalcQuality > 1 &&
                         (ssim_sums_ || ssim_sums_.allocate(size_t{5} * c.luma->stride, allocator_));
  const double ssim =
      with_ssim ? kernels.ssim_8x8(c.source.get<Pel>(0), c.picture->planes.get<Pel>(0), c.luma->width,
                                   c.luma->height, c.luma->stride, fields, ssim_sums_.data())
                : 0;

  // The slow comparison is over by now, so readers wait only while the results are added.
  const std::lock_guard lock(mutex_);
  EncoderStatistics& s = figures_;
  const u32 pictures = ++pictures_measured_;
  // The overall PSNR comes from the summed error, the average from the PSNRs themselves: two
  // pictures of 40 and 50 dB average 45 dB but have about 42.6 dB overall.
  const auto add = [&](double PlaneFigures::*plane, double size, double error) {
    s.sse_sum.*plane += error;
    s.last_psnr.*plane = psnr_from_sse(size, error, coding_.bit_depth);
    s.overall_psnr.*plane = psnr_from_sse(pictures * size, s.sse_sum.*plane, coding_.bit_depth);
  };
  static constexpr double PlaneFigures::*kPlanes[3] = {&PlaneFigures::y, &PlaneFigures::u, &PlaneFigures::v};
  for (int i = 0; i < planes; ++i) {
    add(kPlanes[i], samples[i], sse[i]);
    s.psnr_sum.*kPlanes[i] += s.last_psnr.*kPlanes[i];
    s.average_psnr.*kPlanes[i] = s.psnr_sum.*kPlanes[i] / pictures;
  }
  // Planes that weren't measured hold zeros, so without chroma this equals luma.
  add(&PlaneFigures::all, samples[0] + samples[1] + samples[2], sse[0] + sse[1] + sse[2]);
  if (with_ssim) {
    s.last_ssim.y = ssim;
    s.ssim_sum.y += ssim;
    s.average_ssim.y = s.ssim_sum.y / pictures;
  }
}

}  // namespace h264

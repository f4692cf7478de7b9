/*
 * Hands finished access units to the session's output, then shows each accepted one that has
 * pictures to the optional hook, with zeroes standing in where no samples came. Drops and refusals
 * both set a loss flag that the caller takes and clears. Byte and time totals gather alongside,
 * for one check of the achieved rate at the end.
 */
#include "reencode/context.h"

namespace h264 {

DecodedPictureInfo describe_picture(const SpsValues& sps) {
  constexpr char kSampling[4][3] = {"20", "20", "22", "44"};  // by chroma_format_idc
  const char* sampling = kSampling[sps.chroma_format_idc];
  SpsValues from_origin = sps;
  // With left and top offsets at 0 the size runs from the picture's origin: 1920 coded, cropped by
  // 8 on both sides, gives 1912, not 1904.
  from_origin.frame_crop_left_offset = from_origin.frame_crop_top_offset = 0;
  const CroppedSize size = cropped_size(from_origin);
  DecodedPictureInfo info{};
  info.width = info.stride = size.width;
  info.height = size.height;
  info.fourcc = H264_FOURCC('I', '4', sampling[0], sampling[1]);
  return info;
}

// Members initialise in the order of their declaration, so allocator must stay declared ahead of
// sets.
ReencodeContext::ReencodeContext(const ReencodeContextParams& params, ReencodeOutput& output)
    : params(params), allocator(params.printers.allocator()), output(output), sets(allocator) {}

void ReencodeContext::deliver(const ReencodedFrame& frame, const SpsValues* sps, const void* samples) {
  if (!output.reencode_output_access_unit(frame)) {
    lost_ = host_refuses_ = true;
    return;
  }
  last_fault_ = nullptr;
  // call_hook reads entry picture_count - 1, so a frame without pictures must not reach it.
  if (params.hook && frame.picture_count) call_hook(frame, sps, samples);
}

void ReencodeContext::call_hook(const ReencodedFrame& frame, const SpsValues* sps, const void* samples) {
  DecodedPictureInfo info = sps ? describe_picture(*sps) : DecodedPictureInfo{};
  if (!samples) {
    // A few bytes of header can claim gigabytes of zeroes. No level of H.264 has more than this.
    constexpr i64 kMostSamples = 8192 * 4352;
    // A size of 0 also makes the byte count below 0, so nothing is allocated.
    if (i64{info.width} * info.height > kMostSamples) info.width = info.height = info.stride = 0;
    const bool deep = sps && (sps->bit_depth_luma_minus8 || sps->bit_depth_chroma_minus8);
    // The shift applies to the whole product: 1920x1080 takes 6,220,800 bytes, or twice that above
    // 8 bits.
    const size_t bytes = size_t{3} * info.width * info.height << deep;  // enough for every chroma format
    if (zeroes_.size() < bytes && !zeroes_.allocate(bytes, allocator)) return report(kFaultMemory);
  }
  info.picture_type = frame.picture[frame.picture_count - 1].picture_type;
  info.picture = samples ? samples : zeroes_.data();
  params.hook(&info, static_cast<i32>(frame.tag) >> 1, 8 + (sps ? sps->bit_depth_luma_minus8 : 0), 1);
}

void ReencodeContext::count_transrated(size_t bytes, double seconds) {
  transrated_bits_ += 8.0 * static_cast<double>(bytes);
  transrated_seconds_ += seconds;
}

void ReencodeContext::warn_of_missed_rate() const {
  constexpr double kTolerance = 1.1;
  constexpr double kLeastSeconds = 1;  // a few pictures have no rate: the first one alone is many budgets
  // This also keeps the division from a zero time.
  if (transrated_seconds_ < kLeastSeconds) return;
  const double rate = transrated_bits_ / transrated_seconds_;
  if (rate <= kTolerance * params.bit_rate) return;
  params.printers.wrn_printf(
      "H.264/AVC Warning: transrated input came out at %.0f bit/s, above the bit_rate of %d.", rate,
      params.bit_rate);
}

void ReencodeContext::report(Fault fault) {
  lost_ = true;
  // Causes A, A, B, A in a row print three lines.
  if (std::exchange(last_fault_, fault) != fault)
    params.printers.err_printf("H.264/AVC Error: compressed input was dropped because of %s.", fault);
}

}  // namespace h264

/*
 * Maps the codes of one plane to another range and depth in integer arithmetic. The stage builder
 * reads the plane's two code ranges from the step, turns them into a scale, a shift and a rounding
 * term, and passes these to a kernel chosen by tier and by both depths. The shift is settled
 * first, since the scale and the rounding follow from it.
 */
#include "convert/remap.h"

#include <algorithm>
#include <cmath>

#include "convert/colour.h"
#include "convert/kernels/stage_kernels.h"
#include "convert/plane_stage.h"

namespace h264 {
namespace {

// Half of 1 << 16 is 32768, which still fits the u16 rounding term; a shift of 17 would need
// 65536.
constexpr int kMaxShift = 16;

struct RemapRounding {
  u16 scale, shift, round;
};

// The lines that round otherwise than by half a step.
constexpr RemapRounding RemapRoundingTable[] = {
    {220, 8, 108},      {225, 8, 62},       {149, 7, 60},       {131, 7, 63},       {146, 7, 58},
    {250, 8, 126},      {220, 7, 0},        {225, 7, 62},       {149, 6, 31},       {255, 7, 63},
    {131, 6, 29},       {146, 6, 30},       {250, 7, 60},       {128, 5, 0},        {146, 5, 26},
    {149, 5, 0},        {128, 4, 0},        {219, 5, 15},       {224, 5, 0},        {149, 4, 7},
    {255, 5, 15},       {130, 4, 6},        {146, 4, 0},        {249, 5, 15},       {128, 3, 0},
    {219, 4, 7},        {224, 4, 0},        {149, 3, 3},        {255, 4, 7},        {130, 3, 2},
    {146, 3, 0},        {249, 4, 7},        {32768, 16, 0},     {28160, 16, 22528}, {28800, 16, 14720},
    {38217, 16, 31931}, {32843, 16, 23243}, {33589, 16, 15527}, {37366, 16, 13852}, {32111, 16, 11826},
    {32841, 16, 23497}, {56192, 16, 28032}, {57472, 16, 28544}, {38217, 15, 16300}, {33514, 15, 16300},
    {37366, 15, 16354}, {64076, 16, 32136}, {224, 11, 992},     {232, 11, 1016},    {149, 10, 501},
    {130, 10, 510},     {135, 10, 454},     {146, 10, 470},     {255, 11, 837},     {132, 10, 488},
    {14400, 16, 8000},  {14080, 16, 23296}, {16384, 16, 16384}, {224, 8, 192},      {219, 8, 183}};

// Scale and shift form the key together, as a scale such as 224 occurs with several shifts. A pair
// without a row gets half of 1 << shift, which is 0 at shift 0.
u16 cc_remap_rounding(int scale, int shift) {
  for (const RemapRounding& row : RemapRoundingTable)
    if (row.scale == scale && row.shift == shift) return row.round;
  return static_cast<u16>((1 << shift) / 2);
}

// Bytes are multiplied within 16 bits wherever the output leaves a choice.
int largest_scale(int in_bits, int out_bits) {
  if (in_bits > 8) return 0xFFFF;
  return out_bits < 16 ? 0xFF : 0x7FFF;
}

CodeRange range_of(const FormatDescription& d, int plane) {
  return {d.minimum[plane], d.maximum[plane], d.bits[plane]};
}

}  // namespace

RangeRemapParams cc_remap_params(const CodeRange& in, const CodeRange& out) {
  // Both ends belong to a range, hence the + 1: 16 to 235 holds 220 codes and 0 to 255 holds 256,
  // a ratio of about 1.1636. At shift 7 that makes 148.9, so the scale is 149, for which the table
  // gives 60 instead of 64.
  const auto ratio = static_cast<float>(static_cast<double>(out.high - out.low + 1) / (in.high - in.low + 1));
  const int shift = std::clamp(cc_fit_fixed_shift(ratio, largest_scale(in.bits, out.bits), 0), 0, kMaxShift);
  const auto scale = static_cast<u16>(std::lround(std::ldexp(ratio, shift)));
  return {.in_min = static_cast<u16>(in.low),
          .out_min = static_cast<u16>(out.low),
          .out_max = static_cast<u16>(out.high),
          .scale = scale,
          .round = cc_remap_rounding(scale, shift),
          .shift = static_cast<u16>(shift)};
}

int cc_build_remap_stage(const StageRequest& request, StagePtr& stage) {
  const RouteStep& step = request.step;
  const CodeRange in = range_of(step.before, step.plane()), out = range_of(step.after, step.plane());
  stage = make_host<PlaneStage<RangeRemapParams>>(request.allocator, step,
                                                  stage_kernels(request.tier).remap(in.bits)(out.bits),
                                                  cc_remap_params(in, out));
  return kConverted;
}

}  // namespace h264

/*
 * Builds a coding context from default settings and a given picture size, with a few values fixed
 * so that tests don't depend on the defaults. The constructor already derives once; after a change
 * of settings, derive() must run again, since the stream parameters and kernel tables follow from
 * them. The context points into the object itself, so it must not outlive it.
 */
#include "pipeline/pipeline_support.h"

#include "kernels/intra_pred.h"
#include "transform/tq.h"

namespace h264 {

TestCoding::TestCoding(int width, int height) {
  set_default_settings(&settings, &format);
  format.Width = width;
  format.Height = height;
  settings.Profile = 100;
  settings.Level = 40;
  settings.ChromaFormat = 1;
  settings.BitDepthLuma = settings.BitDepthChroma = 8;
  settings.Log2MaxFrameNum = 4;
  settings.Log2MaxPOC = 6;
  settings.NumRefFrames = 4;
  derive();
}

void TestCoding::derive() {
  params = derive_stream_params(settings, format);
  context.settings = &settings;
  context.format = &format;
  context.sps = &params.sps;
  context.aux = &params.aux;
  context.luma = &params.luma;
  context.chroma = &params.chroma;
  context.mb_map = &params.mb_map;
  context.bit_depth = settings.BitDepthLuma;
  // Only the tables for the current sample size are set and their counterparts become null, so a
  // change of bit depth leaves no stale table behind.
  context.kernels8 = context.deep() ? nullptr : &kernel_table<u8>(SimdTier::Portable, 8);
  context.kernels16 = context.deep() ? &kernel_table<u16>(SimdTier::Portable, context.bit_depth) : nullptr;
  context.intra8 = context.deep() ? nullptr : &kernel_table_intra<u8>(SimdTier::Portable, 8);
  context.intra16 =
      context.deep() ? &kernel_table_intra<u16>(SimdTier::Portable, context.bit_depth) : nullptr;
  context.tq8 = context.deep() ? nullptr : &kernel_table_tq<u8>(SimdTier::Portable, 8);
  context.tq16 = context.deep() ? &kernel_table_tq<u16>(SimdTier::Portable, context.bit_depth) : nullptr;
}

}  // namespace h264

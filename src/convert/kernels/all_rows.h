// Every family's format pairs in one list, for the rows_*.cpp.
#pragma once

#include "convert/kernels/chroma_pairs.h"
#include "convert/kernels/pair_lists.h"
#include "convert/kernels/repack.h"
#include "convert/kernels/yuv_pack.h"
#include "convert/kernels/yuv_rgb_pairs.h"

namespace h264 {
namespace {

// Keeps the records of one form, so that a tier's source emits no kernel that nobody would run.
constexpr auto all_pairs(KernelForm form) {
  auto pairs = joined(kSemiPlanarPairs, yuv_pack_pairs(), repack_pairs(), yuv_rgb_pairs());
  for (FormatPair& pair : pairs)
    for (ConverterRecord& other : pair.entry.record[1 - form]) other = {};
  return pairs;
}

}  // namespace
}  // namespace h264

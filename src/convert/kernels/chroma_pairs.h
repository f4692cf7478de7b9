// Between two chroma planes and one that holds their samples in pairs. The engine copies the luma plane.
#pragma once

#include <cstring>

#include "convert/kernels/row.h"

namespace h264 {
namespace {

// `count` is the number of samples for each output plane, so twice as many are read. With u16 and
// a count of 2, `at` takes 0 and 2: bytes 0-1 and 4-5 go to the first plane, 2-3 and 6-7 to the
// second.
template <class Pel>
void split_chroma(u8* const dst[], const u8* const src[], int count, const void*) {
  // The promise that rows don't overlap lets the loop be vectorised, and rules out splitting in
  // place.
  u8* __restrict first = dst[0];
  u8* __restrict second = dst[1];
  const u8* __restrict pairs = src[0];
  for (size_t at = 0; at < count * sizeof(Pel); at += sizeof(Pel)) {
    std::memcpy(first + at, pairs + 2 * at, sizeof(Pel));
    std::memcpy(second + at, pairs + 2 * at + sizeof(Pel), sizeof(Pel));
  }
}

template <class Pel>
void merge_chroma(u8* const dst[], const u8* const src[], int count, const void*) {
  u8* __restrict pairs = dst[0];
  const u8* __restrict first = src[0];
  const u8* __restrict second = src[1];
  for (size_t at = 0; at < count * sizeof(Pel); at += sizeof(Pel)) {
    // A copy of fixed size becomes a plain load and store, and the rows may start at any address.
    std::memcpy(pairs + 2 * at, first + at, sizeof(Pel));
    std::memcpy(pairs + 2 * at + sizeof(Pel), second + at, sizeof(Pel));
  }
}

template <class Pel>
constexpr FormatPair splitting(PixelFormat pairs, PixelFormat planes) {
  return {pairs, planes, neutral_entry(split_chroma<Pel>, {split_chroma<Pel>})};
}

template <class Pel>
constexpr FormatPair merging(PixelFormat planes, PixelFormat pairs) {
  return {planes, pairs, neutral_entry(merge_chroma<Pel>, {merge_chroma<Pel>})};
}

// Samples move bit for bit, so P010, with its ten bits at the top of each word, is paired with
// planes of depth 16 and not 10. The kernels can't tell Cr from Cb either: NV12 and NV21 share
// them, and only the order of the plane pointers tells the two apart.
constexpr FormatPair kSemiPlanarPairs[] = {
    splitting<u8>(format::kNV12, format::kI420),       merging<u8>(format::kI420, format::kNV12),
    splitting<u8>(format::kNV21, format::kI420),       merging<u8>(format::kI420, format::kNV21),
    splitting<u8>(format::kNV24, format::kI444),       merging<u8>(format::kI444, format::kNV24),
    splitting<u16>(format::k010P, format::yuv420(10)), merging<u16>(format::yuv420(10), format::k010P),
    splitting<u16>(format::kP010, format::yuv420(16)), merging<u16>(format::yuv420(16), format::kP010),
    splitting<u16>(format::kP016, format::yuv420(16)), merging<u16>(format::yuv420(16), format::kP016),
    splitting<u16>(format::k210P, format::yuv422(10)), merging<u16>(format::yuv422(10), format::k210P),
    splitting<u16>(format::kP210, format::yuv422(16)), merging<u16>(format::yuv422(16), format::kP210),
    splitting<u16>(format::kP216, format::yuv422(16)), merging<u16>(format::yuv422(16), format::kP216),
};

}  // namespace
}  // namespace h264

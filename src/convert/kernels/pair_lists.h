// Lists of format pairs, made at compile time.
#pragma once

#include <array>

#include "convert/kernels/layouts.h"

namespace h264 {
namespace {

// Arrays of pairs, or single ones, as one array.
template <class... Lists>
constexpr auto joined(const Lists&... lists) {
  std::array<FormatPair, ((sizeof(Lists) / sizeof(FormatPair)) + ...)> all;
  size_t count = 0;
  const auto append = [&]<class List>(const List& list) {
    if constexpr (std::is_same_v<List, FormatPair>)
      all[count++] = list;
    else
      for (const FormatPair& pair : list) all[count++] = pair;
  };
  (append(lists), ...);
  return all;
}

// The lists of every depth from 9 to 16 bits.
template <class PairsOfDepth>
constexpr auto at_deep_depths(PairsOfDepth of) {
  return joined(of(9), of(10), of(11), of(12), of(13), of(14), of(15), of(16));
}

// Of the vector records of colour arithmetic in float. They round otherwise than the portable ones, so the
// step is part of the result: it says which pixels of a row get which.
inline constexpr int kFloatColourStep = 4;
inline constexpr bool kForceFloat = true;

inline constexpr int kPortableOnly = 0;  // in place of a step: the pair has no vector record

// A pair that only moves samples. Its two records write the same bytes, whatever the step.
template <class From, class To>
constexpr FormatPair repacking(PixelFormat source, PixelFormat destination, int step) {
  const ConverterRecord vector =
      step == kPortableOnly ? ConverterRecord{} : ConverterRecord{repack<From, To>, step};
  return {source, destination, neutral_entry(repack<From, To>, vector)};
}

template <class A, class B>
constexpr auto both_ways(PixelFormat a, PixelFormat b, int step_from_a, int step_from_b) {
  return joined(repacking<A, B>(a, b, step_from_a), repacking<B, A>(b, a, step_from_b));
}

// Every layout into every other one, with one step for all or a table by source and destination.
template <class... Layouts, class Steps, size_t Count>
constexpr auto among(const PixelFormat (&formats)[Count], const Steps& steps) {
  static_assert(Count == sizeof...(Layouts));
  const auto step = [&]([[maybe_unused]] size_t source, [[maybe_unused]] size_t destination) -> int {
    if constexpr (std::is_array_v<Steps>)
      return steps[source][destination];
    else
      return steps;
  };
  std::array<FormatPair, Count*(Count - 1)> pairs;
  size_t count = 0, source = 0;
  const auto from = [&]<class From>(From) {
    size_t destination = 0;
    const auto to = [&]<class To>(To) {
      if constexpr (!std::is_same_v<From, To>)
        pairs[count++] =
            repacking<From, To>(formats[source], formats[destination], step(source, destination));
      ++destination;
    };
    (to(Layouts{}), ...);
    ++source;
  };
  (from(Layouts{}), ...);
  return pairs;
}

}  // namespace
}  // namespace h264

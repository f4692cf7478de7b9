// Every family's format pairs in one list, for the rows_*.cpp.
#pragma once

#include <array>

#include "convert/kernels/chroma_pairs.h"
#include "convert/kernels/row.h"

namespace h264 {
namespace {

// Keeps the records of one form, so that a tier's source emits no kernel that nobody would run.
template <class... Lists>
constexpr auto join_pairs(KernelForm form, const Lists&... lists) {
  std::array<FormatPair, ((sizeof(Lists) / sizeof(FormatPair)) + ...)> all;
  size_t count = 0;
  const auto append = [&](const auto& list) {
    for (FormatPair pair : list) {
      for (ConverterRecord& other : pair.entry.record[1 - form]) other = {};
      all[count++] = pair;
    }
  };
  (append(lists), ...);
  return all;
}

constexpr auto all_pairs(KernelForm form) {
  return join_pairs(form,  // a family a line
                    kSemiPlanarPairs);
}

}  // namespace
}  // namespace h264

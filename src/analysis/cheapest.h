// The cheapest of up to sixteen options, found without a branch: which one wins is as good as random, and a
// wrong guess of the processor costs more than measuring a small block.
#pragma once

#include <algorithm>

#include "runtime/types.h"

namespace h264 {

// On a tie the lower number wins.
class Cheapest {
 public:
  static constexpr int kNumberBits = 4, kOptions = 1 << kNumberBits;

  // Starts with option 0.
  explicit Cheapest(int cost) : key_(i64{cost} * kOptions) {}

  void offer(int number, int cost) { key_ = std::min(key_, i64{cost} * kOptions + number); }

  int number() const { return static_cast<int>(key_ & (kOptions - 1)); }
  int cost() const { return static_cast<int>(key_ >> kNumberBits); }

 private:
  i64 key_;
};

}  // namespace h264

// Short names for the fixed-width integers, used in every folder.
#pragma once

#include <cstddef>
#include <cstdint>

namespace h264 {

using u8 = uint8_t;
using u16 = uint16_t;
using u32 = uint32_t;
using u64 = uint64_t;
using i8 = int8_t;
using i16 = int16_t;
using i32 = int32_t;
using i64 = int64_t;

// The processor tiers that every kernel family is compiled for.
enum class SimdTier : u8 { Portable, Sse2, Sse41, Avx2 };

}  // namespace h264

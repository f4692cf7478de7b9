/*
 * Feeds hand-made CPUID values through cpu_flags and simd_tier, so that the outcome does not hang
 * on the machine that runs the tests. modern() gives the full set, and the cases take single
 * registers away from it or start from an empty one. The last part asks the real system and
 * narrows the affinity of a thread of its own.
 */
#include "runtime/cpu.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <thread>

namespace h264 {
namespace {

constexpr u32 bit(int n) { return 1u << n; }

// A processor with everything up to AVX2, under a system that saves the wide registers.
CpuidRegisters modern() {
  CpuidRegisters registers;
  registers.highest_leaf = 13;
  registers.leaf1_edx = bit(23) | bit(25) | bit(26);
  registers.leaf1_ecx = bit(0) | bit(9) | bit(12) | bit(19) | bit(20) | bit(27) | bit(28);
  registers.leaf7_ebx = bit(5);
  registers.extended_ecx = bit(5);
  registers.xcr0 = 7;
  return registers;
}

TEST(CpuFlags, FollowTheRegisters) {
  EXPECT_EQ(cpu_flags(modern()), 0xFFA220u | CPU_SSE41);

  CpuidRegisters no_wide_state = modern();
  // Without bit 2 the system does not save the upper halves of the YMM registers, so the AVX
  // family must go although its CPUID bits are still set.
  no_wide_state.xcr0 = 3;
  EXPECT_EQ(cpu_flags(no_wide_state) & (CPU_AVX | CPU_FMA | CPU_AVX2), 0u);

  CpuidRegisters old = modern();
  // SSE4.1 alone does not reach the Sse41 tier.
  old.leaf1_ecx = bit(19);
  EXPECT_EQ(simd_tier(CpuInfo{cpu_flags(old), 1}), SimdTier::Sse2);

  CpuidRegisters ancient;
  ancient.highest_leaf = 1;
  ancient.extended_edx = bit(22);
  EXPECT_EQ(cpu_flags(ancient), 0u);
  // The same extended bit counts only once the vendor is AMD.
  ancient.is_amd = true;
  EXPECT_EQ(cpu_flags(ancient), CPU_MMXEXT);
}

TEST(CpuFlags, LevelsChooseTiers) {
  const SimdTier expected[10] = {
      SimdTier::Avx2, SimdTier::Portable, SimdTier::Portable, SimdTier::Portable, SimdTier::Portable,
      SimdTier::Sse2, SimdTier::Sse2,     SimdTier::Sse41,    SimdTier::Sse41,    SimdTier::Avx2};
  for (int level = 0; level < 10; ++level) {
    EXPECT_EQ(simd_tier(CpuInfo{cpu_flags(modern()) & SimdLevelMask[level], 1}), expected[level]) << level;
    EXPECT_LE(simd_tier(level), simd_tier(0)) << level;
  }
  EXPECT_EQ(query_cpu_info(SimdLevelMask[1]).flags, 0u);
}

TEST(LogicalProcessors, AreThoseOfTheAffinityMask) {
  // Affinity belongs to the calling thread here, so the narrowed mask ends with this one.
  std::thread([] {
    cpu_set_t all, one;
    ASSERT_EQ(sched_getaffinity(0, sizeof all, &all), 0);
    EXPECT_LE(logical_processor_count(), static_cast<u32>(CPU_COUNT(&all)));
    int first = 0;
    while (!CPU_ISSET(first, &all)) ++first;
    CPU_ZERO(&one);
    CPU_SET(first, &one);
    ASSERT_EQ(sched_setaffinity(0, sizeof one, &one), 0);
    EXPECT_EQ(logical_processor_count(), 1u);
  }).join();
}

}  // namespace
}  // namespace h264

// What the processor offers, how much of it the process may use, and which kernel tier follows from that.
#pragma once

#include "runtime/types.h"

namespace h264 {

enum CpuFlag : u32 {
  CPU_MMX = 0x20,
  CPU_3DNOW = 0x80,
  CPU_MMXEXT = 0x200,
  CPU_SSE2 = 0x2000,
  CPU_SSE3 = 0x8000,
  CPU_SSE = 0x10000,
  CPU_SSSE3 = 0x20000,
  CPU_SSE41_TIER = 0x40000,  // the processor has SSE4.2, and so all that the SSE4.1 kernels use
  CPU_SSE41 = 0x80000,       // the SSE4.1 instructions themselves
  CPU_LZCNT = 0x100000,
  CPU_AVX = 0x200000,
  CPU_FMA = 0x400000,
  CPU_AVX2 = 0x800000,
};

struct CpuInfo {
  u32 flags = 0;               // CpuFlag bits, limited to what the settings allow
  u32 logical_processors = 1;  // that the process may use
};

// The flags that each level of the setting `cpu_opt` allows. 0: everything, 1: none (portable code).
inline constexpr u32 SimdLevelMask[10] = {0xFFFFFFFF, 0x0,     0x60,    0x260,    0x10260,
                                          0x12260,    0x3A260, 0x7A260, 0x27A260, 0xA7A260};

CpuInfo query_cpu_info(u32 allowed_mask = 0xFFFFFFFF);

inline u32 test_cpu_flags(const CpuInfo& info, u32 mask) { return info.flags & mask; }

// The tier of a processor record: pass one whose flags are limited by SimdLevelMask[cpu_opt].
SimdTier simd_tier(const CpuInfo& info);

// The one of these that belongs to the tier. For a new one the compiler asks for a case here; with the
// parameter that this case returns, it then names all who choose.
template <class T>
constexpr T choose_for_tier(SimdTier tier, T portable, T sse2, T sse41, T avx2) {
  switch (tier) {
    case SimdTier::Portable:
      break;
    case SimdTier::Sse2:
      return sse2;
    case SimdTier::Sse41:
      return sse41;
    case SimdTier::Avx2:
      return avx2;
  }
  return portable;
}

// The tier that `cpu_opt` (0 to 9) gives on this processor. Only tests ask so.
SimdTier simd_tier(int cpu_opt);

// Whether the processor knows PREFETCHW.
bool has_write_prefetch();

// Processors in the process's affinity mask, no more than the container's quota pays for; at least 1.
u32 logical_processor_count();

// The registers that detection reads, apart from the processor so that any processor can be put in.
struct CpuidRegisters {
  u32 highest_leaf = 0;
  bool is_amd = false;
  u32 leaf1_ecx = 0, leaf1_edx = 0;
  u32 leaf7_ebx = 0;
  u32 extended_ecx = 0, extended_edx = 0;  // leaf 0x80000001
  u32 xcr0 = 0;                            // register states that the operating system saves
};
CpuidRegisters read_cpuid();
u32 cpu_flags(const CpuidRegisters& registers);

}  // namespace h264

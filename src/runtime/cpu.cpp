/*
 * Finds out which instruction sets may be used and how many processors the process really has.
 * read_cpuid gathers the raw registers, cpu_flags turns them into flags, and simd_tier picks the
 * best tier from those. The processor count is the smaller of the scheduler's affinity set and the
 * control group's quota. Failures lead to low answers, such as no flags or one processor, and not
 * to errors.
 */
#include "runtime/cpu.h"

#include <cpuid.h>
#include <sched.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

namespace h264 {

namespace {

struct FlagSource {
  u32 flag;
  // A pointer to a member, so that one loop can test bits of different registers.
  u32 CpuidRegisters::*word;
  int bit;
};

// Bit 25 serves twice, because SSE brings the MMX extensions with it. CPU_SSE41_TIER hangs on the
// bit of SSE4.2, so that tier asks for more than SSE4.1.
constexpr FlagSource kFlagSources[] = {
    {CPU_MMX, &CpuidRegisters::leaf1_edx, 23},     {CPU_SSE, &CpuidRegisters::leaf1_edx, 25},
    {CPU_MMXEXT, &CpuidRegisters::leaf1_edx, 25},  {CPU_SSE2, &CpuidRegisters::leaf1_edx, 26},
    {CPU_SSE3, &CpuidRegisters::leaf1_ecx, 0},     {CPU_SSSE3, &CpuidRegisters::leaf1_ecx, 9},
    {CPU_SSE41, &CpuidRegisters::leaf1_ecx, 19},   {CPU_SSE41_TIER, &CpuidRegisters::leaf1_ecx, 20},
    {CPU_LZCNT, &CpuidRegisters::extended_ecx, 5}, {CPU_3DNOW, &CpuidRegisters::extended_edx, 31},
};

bool has_bits(u32 word, u32 bits) { return (word & bits) == bits; }

// Both control-group versions say how many microseconds of processor time a period may use.
struct QuotaFiles {
  std::string folder;  // the process's own group; its parents limit it too
  std::string root;
  const char* quota;
  const char* period;  // null: both stand in the first file
};

// Processors that the group's quota pays for, rounded up; 0: no limit.
u32 quota_of(const QuotaFiles& files, const std::string& folder) {
  std::ifstream file(folder + files.quota);
  i64 quota = 0, period = 0;
  // A missing file ends here too.
  if (!(file >> quota)) return 0;  // "max"
  if (files.period) {
    std::ifstream(folder + files.period) >> period;
  } else {
    file >> period;
  }
  // 150000 of 100000 microseconds make 2 processors. Version 1 writes -1 for no limit, which gives
  // 0.
  return quota > 0 && period > 0 ? static_cast<u32>((quota + period - 1) / period) : 0;
}

bool names_cpu(const std::string& controllers) {
  std::istringstream list(controllers);
  for (std::string name; std::getline(list, name, ',');) {
    // Whole names only: "cpu,cpuacct" matches, "cpuset" doesn't.
    if (name == "cpu") return true;
  }
  return false;
}

std::vector<QuotaFiles> control_groups() {
  std::vector<QuotaFiles> groups;
  std::ifstream file("/proc/self/cgroup");
  std::string id, controllers, path;
  // A line reads id:controllers:path. The path is read to the end of the line, so it may hold
  // colons itself.
  while (std::getline(file, id, ':') && std::getline(file, controllers, ':') && std::getline(file, path)) {
    if (controllers.empty()) {  // version 2: one tree for all controllers
      groups.push_back({path, "/sys/fs/cgroup", "/cpu.max", nullptr});
    } else if (names_cpu(controllers)) {
      groups.push_back({path, "/sys/fs/cgroup/cpu", "/cpu.cfs_quota_us", "/cpu.cfs_period_us"});
    }
  }
  return groups;
}

u32 container_limit() {
  u32 limit = 0;
  for (const QuotaFiles& files : control_groups()) {
    // From /a/b the walk goes to /a and then to the empty path, the root itself. The smallest
    // limit on the way counts.
    for (std::string path = files.folder;; path.erase(path.rfind('/'))) {
      const u32 quota = quota_of(files, files.root + path);
      if (quota && (!limit || quota < limit)) limit = quota;
      if (path.find('/') == std::string::npos) break;
    }
  }
  return limit;
}

u32 affinity_count() {
  for (int most = 1024; most <= 1 << 20; most *= 2) {  // the call fails while the set is too small
    cpu_set_t* set = CPU_ALLOC(most);
    if (!set) break;
    const size_t size = CPU_ALLOC_SIZE(most);
    const bool known = sched_getaffinity(0, size, set) == 0;
    const int count = known ? CPU_COUNT_S(size, set) : 0;
    CPU_FREE(set);
    if (known) return count;
  }
  // Reached when memory runs out or even the largest set is too small.
  return 1;
}

}  // namespace

CpuidRegisters read_cpuid() {
  CpuidRegisters registers;
  u32 eax = 0, ebx = 0, ecx = 0, edx = 0;
  if (!__get_cpuid(0, &registers.highest_leaf, &ebx, &ecx, &edx)) return registers;
  // The vendor's name is spread over the registers in the order EBX, EDX, ECX.
  const u32 vendor[3] = {ebx, edx, ecx};
  registers.is_amd = std::memcmp(vendor, "AuthenticAMD", 12) == 0;
  __get_cpuid(1, &eax, &ebx, &registers.leaf1_ecx, &registers.leaf1_edx);
  // A leaf that the processor lacks writes nothing, so its fields keep their initial values.
  __get_cpuid_count(7, 0, &eax, &registers.leaf7_ebx, &ecx, &edx);
  __get_cpuid(0x80000001, &eax, &ebx, &registers.extended_ecx, &registers.extended_edx);
  // Without this bit xgetbv raises an invalid-opcode exception.
  if (registers.leaf1_ecx & bit_OSXSAVE) {
    u32 high;
    __asm__("xgetbv" : "=a"(registers.xcr0), "=d"(high) : "c"(0));
  }
  return registers;
}

u32 cpu_flags(const CpuidRegisters& registers) {
  if (registers.highest_leaf == 0) return 0;
  u32 flags = 0;
  for (const FlagSource& source : kFlagSources) {
    if (registers.*source.word >> source.bit & 1) flags |= source.flag;
  }
  // AMD processors without SSE announce the MMX extensions here.
  if (registers.is_amd && registers.extended_edx >> 22 & 1) flags |= CPU_MMXEXT;
  // The wide registers are of use only when the operating system saves them.
  if (has_bits(registers.leaf1_ecx, bit_OSXSAVE | bit_AVX) && has_bits(registers.xcr0, 6)) {
    flags |= CPU_AVX;
    if (registers.leaf1_ecx & bit_FMA) flags |= CPU_FMA;
    if (registers.leaf7_ebx & bit_AVX2) flags |= CPU_AVX2;
  }
  return flags;
}

CpuInfo query_cpu_info(u32 allowed_mask) {
  return {cpu_flags(read_cpuid()) & allowed_mask, logical_processor_count()};
}

SimdTier simd_tier(const CpuInfo& info) {
  // The highest tier comes first, as a processor with AVX2 has the lower ones too.
  if (test_cpu_flags(info, CPU_AVX2)) return SimdTier::Avx2;
  if (test_cpu_flags(info, CPU_SSE41_TIER)) return SimdTier::Sse41;
  if (test_cpu_flags(info, CPU_SSE2)) return SimdTier::Sse2;
  return SimdTier::Portable;
}

SimdTier simd_tier(int cpu_opt) {
  // The tier doesn't depend on the processor count, so 1 will do. cpu_opt is an index and must lie
  // within the mask table.
  return simd_tier(CpuInfo{cpu_flags(read_cpuid()) & SimdLevelMask[cpu_opt], 1});
}

bool has_write_prefetch() {
  // Read once and kept, since cpuid is slow.
  static const bool known = read_cpuid().extended_ecx >> 8 & 1;
  return known;
}

u32 logical_processor_count() {
  const u32 limit = container_limit();
  const u32 count = affinity_count();
  // 8 processors with a quota of 2 give 2, and the answer is at least 1.
  return std::max(1u, limit ? std::min(count, limit) : count);
}

}  // namespace h264

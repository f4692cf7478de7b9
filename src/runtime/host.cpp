/*
 * Turns the host's resource callback into an allocator pair and a full table of printers, with
 * defaults wherever the host answers null. The aligned blocks sit on top of that pair: each is cut
 * from a larger block, and the distance back is stored in front of it, so freeing needs only the
 * pointer and the matching free function.
 */
#include "runtime/host.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace h264 {

namespace {

template <class Function>
Function ask_host(HostResourceCallback get_rc, const char* name) {
  return get_rc ? reinterpret_cast<Function>(get_rc(name)) : nullptr;
}

// Two overloads, because dbg_printf takes an instance and a level before the format; the type of
// the pointer assigned to picks the right one.
void do_nothing(const char*, ...) {}
void do_nothing(void*, int, const char*, ...) {}

}  // namespace

CExtAllacator::CExtAllacator(AllocFunction host_alloc, FreeFunction host_free)
    : alloc(host_alloc), free(host_free) {
  if (alloc && free) return;
  alloc = heap_alloc;
  free = std::free;
}

// Pictures come in large pages where the system has them. A session begins by filling hundreds of megabytes
// of them, a fault for every page, and motion search reads them across their rows.
void* heap_alloc(size_t size) {
  constexpr size_t kLargePage = 2 << 20;
  void* block = nullptr;
  if (size < kLargePage || size > SIZE_MAX / 2) return std::calloc(1, size);
  // 5 MiB rounds up to 6 MiB, three large pages; 4.5 MiB rounds down to 4 MiB, and its last half
  // MiB stays outside the advised range. The limit of SIZE_MAX / 2 above keeps this sum from
  // wrapping.
  const size_t pages = (size + kLargePage / 2) / kLargePage * kLargePage;  // the last one if it is half used
  if (posix_memalign(&block, kLargePage, std::max(size, pages)) != 0) return nullptr;
  // Must come before the memset, whose writes are the first to touch the pages. The result is
  // ignored because the block is usable without large pages too.
  madvise(block, pages, MADV_HUGEPAGE);
  return std::memset(block, 0, size);
}

CExtAllacator host_allocator(HostResourceCallback get_rc) {
  const auto alloc = ask_host<AllocFunction>(get_rc, "malloc");
  const auto free = ask_host<FreeFunction>(get_rc, "free");
  return CExtAllacator(alloc, free);
}

PrinterTable host_printers(HostResourceCallback get_rc, CExtAllacator allocator) {
  PrinterTable table;
  table.err_printf = ask_host<decltype(table.err_printf)>(get_rc, "err_printf");
  table.wrn_printf = ask_host<decltype(table.wrn_printf)>(get_rc, "wrn_printf");
  table.inf_printf = ask_host<decltype(table.inf_printf)>(get_rc, "inf_printf");
  table.prg_printf = ask_host<decltype(table.prg_printf)>(get_rc, "prg_printf");
  table.dbg_printf = ask_host<decltype(table.dbg_printf)>(get_rc, "dbg_printf");
  if (!table.err_printf) table.err_printf = debug_output_printf;
  if (!table.wrn_printf) table.wrn_printf = debug_output_printf;
  if (!table.inf_printf) table.inf_printf = debug_output_printf;
  if (!table.prg_printf) table.prg_printf = do_nothing;
  if (!table.dbg_printf) table.dbg_printf = do_nothing;
  // The pair as the constructor completed it, not the host's raw answers, so allocator() yields
  // the same pair again.
  table.alloc = allocator.alloc;
  table.free = allocator.free;
  table.get_rc = get_rc;
  return table;
}

void debug_output_printf(const char* format, ...) {
  char line[512];
  va_list arguments;
  va_start(arguments, format);
  const int wanted = std::vsnprintf(line, sizeof line - 1, format, arguments);
  va_end(arguments);
  if (wanted < 0) return;
  // vsnprintf returns the length of the uncut text. At most 510 bytes are kept, and the newline
  // takes the place of the terminating null.
  const size_t length = std::min<size_t>(wanted, sizeof line - 2);
  line[length] = '\n';
  std::fwrite(line, 1, length + 1, stderr);
}

void* allocate_or_throw(size_t size, AllocFunction alloc) {
  void* block = alloc(size);
  if (!block) throw std::bad_alloc();
  return block;
}

// The byte before an aligned block holds its distance from the start of the host's block, 1 to 64.
void* aligned_alloc64(size_t size, AllocFunction alloc) {
  if (size > std::numeric_limits<size_t>::max() - 64) return nullptr;
  u8* start = static_cast<u8*>(alloc ? alloc(size + 64) : heap_alloc(size + 64));
  if (!start) return nullptr;
  // A start 16 bytes past a boundary gives 48. One already on a boundary gives 64, not 0, so there
  // is always a byte in front for the distance.
  const size_t distance = 64 - reinterpret_cast<uintptr_t>(start) % 64;
  start[distance - 1] = static_cast<u8>(distance);
  return start + distance;
}

void aligned_free64(void* block, FreeFunction free) {
  if (!block) return;
  u8* aligned = static_cast<u8*>(block);
  (free ? free : std::free)(aligned - aligned[-1]);
}

}  // namespace h264

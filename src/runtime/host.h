// What the host lends the library: its allocator pair and its message printers; and the blocks, buffers
// and objects that are made with that pair.
#pragma once

#include <limits>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>
#include <vector>

#include "runtime/types.h"

namespace h264 {

using AllocFunction = void* (*)(size_t size);
using FreeFunction = void (*)(void* block);

// The heap's own allocation. Its blocks are zeroed.
void* heap_alloc(size_t size);

// Takes a resource name ("malloc", "err_printf", ...), returns the host's function or null.
using HostResourceCallback = void* (*)(const char* name);

// The allocator pair that an object and everything it owns use. Cheap to copy: pass it by value.
struct CExtAllacator {
  AllocFunction alloc;
  FreeFunction free;

  // One missing function replaces both by the heap's: a host function is never paired with ours.
  explicit CExtAllacator(AllocFunction host_alloc = nullptr, FreeFunction host_free = nullptr);
};

// One per instance. Printers may be called from any thread; none is null.
struct PrinterTable {
  void (*err_printf)(const char* format, ...);
  void (*wrn_printf)(const char* format, ...);
  void (*inf_printf)(const char* format, ...);
  void (*prg_printf)(const char* format, ...);  // never called
  void (*dbg_printf)(void* instance, int level, const char* format, ...);
  AllocFunction alloc;
  FreeFunction free;
  HostResourceCallback get_rc;  // null when the host gave none

  CExtAllacator allocator() const { return CExtAllacator(alloc, free); }
};

// The host's "malloc" and "free", or the heap's when it lacks one of them or there is no callback.
CExtAllacator host_allocator(HostResourceCallback get_rc);

// The host's printers. Missing ones print errors, warnings and notes to standard error and drop the rest.
PrinterTable host_printers(HostResourceCallback get_rc, CExtAllacator allocator);

// The default printer of errors, warnings and notes: one line on standard error, cut at 510 bytes.
void debug_output_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Throws std::bad_alloc in place of a null result. No exported function reaches it: see make_host.
void* allocate_or_throw(size_t size, AllocFunction alloc);

// A block on a 64-byte boundary, null when the allocation fails. A null function stands for the heap, whose
// blocks are zeroed. Free it with the function that belongs to `alloc`.
void* aligned_alloc64(size_t size, AllocFunction alloc);
void aligned_free64(void* block, FreeFunction free);

// The one owner of aligned buffers: planes, tables, work space. Elements start as T(), zero for plain data,
// so that no run depends on what the heap held before.
template <class T>
class AlignedBuffer {
  static_assert(std::is_trivially_destructible_v<T> && std::is_nothrow_default_constructible_v<T>);
  static_assert(alignof(T) <= 64);

 public:
  AlignedBuffer() = default;
  AlignedBuffer(AlignedBuffer&& other) noexcept { swap(other); }
  AlignedBuffer& operator=(AlignedBuffer&& other) noexcept {
    AlignedBuffer(std::move(other)).swap(*this);
    return *this;
  }
  ~AlignedBuffer() { aligned_free64(data_, free_); }

  // Replaces the old elements. False, and an empty buffer, when the memory can't be had.
  [[nodiscard]] bool allocate(size_t count, CExtAllacator allocator) {
    reset();
    if (count > (std::numeric_limits<size_t>::max() - 64) / sizeof(T)) return false;
    void* block = aligned_alloc64(count * sizeof(T), allocator.alloc);
    if (!block) return false;
    data_ = static_cast<T*>(block);
    std::uninitialized_value_construct_n(data_, count);
    size_ = count;
    free_ = allocator.free;
    return true;
  }

  void reset() { AlignedBuffer().swap(*this); }

  void swap(AlignedBuffer& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(free_, other.free_);
  }

  explicit operator bool() const { return data_ != nullptr; }
  T* data() { return data_; }
  const T* data() const { return data_; }
  size_t size() const { return size_; }
  T& operator[](size_t i) { return data_[i]; }
  const T& operator[](size_t i) const { return data_[i]; }
  T* begin() { return data_; }
  T* end() { return data_ + size_; }
  const T* begin() const { return data_; }
  const T* end() const { return data_ + size_; }

 private:
  T* data_ = nullptr;
  size_t size_ = 0;
  FreeFunction free_ = nullptr;
};

// An object in the host's memory, destroyed and given back through the pair that it was made with.
struct HostDelete {
  FreeFunction free = nullptr;
  template <class T>
  void operator()(T* object) const {
    object->~T();
    aligned_free64(const_cast<std::remove_cv_t<T>*>(object), free);
  }
};
template <class T>
using HostPtr = std::unique_ptr<T, HostDelete>;

// Throws std::bad_alloc when the host has no memory; what the constructor throws goes on to the caller.
template <class T, class... Args>
HostPtr<T> make_host(CExtAllacator allocator, Args&&... args) {
  static_assert(alignof(T) <= 64);
  void* block = aligned_alloc64(sizeof(T), allocator.alloc);
  if (!block) throw std::bad_alloc();
  try {
    return HostPtr<T>(new (block) T(std::forward<Args>(args)...), HostDelete{allocator.free});
  } catch (...) {
    aligned_free64(block, allocator.free);
    throw;
  }
}

// Standard containers in the host's memory; they throw std::bad_alloc when there is none.
template <class T>
struct StlAllocatorT {
  using value_type = T;
  using propagate_on_container_move_assignment = std::true_type;
  using propagate_on_container_swap = std::true_type;
  CExtAllacator pair;

  StlAllocatorT(CExtAllacator allocator = CExtAllacator()) : pair(allocator) {}
  template <class U>
  StlAllocatorT(const StlAllocatorT<U>& other) : pair(other.pair) {}

  T* allocate(size_t count) {
    static_assert(alignof(T) <= 64);
    if (count > (std::numeric_limits<size_t>::max() - 64) / sizeof(T)) throw std::bad_array_new_length();
    void* block = aligned_alloc64(count * sizeof(T), pair.alloc);
    if (!block) throw std::bad_alloc();
    return static_cast<T*>(block);
  }
  void deallocate(T* block, size_t) { aligned_free64(block, pair.free); }

  template <class U>
  bool operator==(const StlAllocatorT<U>& other) const {
    return pair.free == other.pair.free;
  }
};
template <class T>
using HostVector = std::vector<T, StlAllocatorT<T>>;

}  // namespace h264

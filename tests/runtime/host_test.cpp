#include "runtime/host.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <string>

namespace h264 {
namespace {

int blocks = 0;       // handed out and not yet given back
int allowance = 100;  // blocks that the host still grants
void* counting_alloc(size_t size) {
  if (allowance-- <= 0) return nullptr;
  ++blocks;
  void* block = std::malloc(size);
  // Filled with rubbish, so that zeroed elements cannot come from luck with a fresh block.
  std::memset(block, 0xAA, size);
  return block;
}
void counting_free(void* block) {
  if (block) --blocks;
  std::free(block);
}

class HostMemory : public testing::Test {
 protected:
  HostMemory() {
    blocks = 0;
    allowance = 100;
  }
  // Runs when the locals of the test body are gone, so whatever they owned must be back by now.
  ~HostMemory() override { EXPECT_EQ(blocks, 0); }
  const CExtAllacator host{counting_alloc, counting_free};
};

TEST_F(HostMemory, HalfAPairIsReplacedByTheHeap) {
  const CExtAllacator half(counting_alloc, nullptr);
  EXPECT_NE(half.alloc, counting_alloc);
  half.free(half.alloc(8));
}

u8 arena[1024];
// Global, because lambdas passed as plain function pointers cannot capture.
size_t arena_offset = 0;
void* freed = nullptr;

TEST_F(HostMemory, AlignedBlocksKeepTheirWayBack) {
  for (size_t offset : {0, 1, 17, 63}) {
    // Goes up to the next multiple of 64, by a full 64 if the arena already lies on one: a
    // remainder of 16 adds 48, a remainder of 0 adds 64.
    u8* boundary = arena + (64 - reinterpret_cast<uintptr_t>(arena) % 64);
    arena_offset = boundary + offset - arena;
    u8* block = static_cast<u8*>(aligned_alloc64(100, [](size_t) -> void* { return arena + arena_offset; }));
    // The gap before the block is 64 minus the offset: 64, 63, 47 and 1 bytes. Even that single
    // byte must be enough to find the start again.
    EXPECT_EQ(block, boundary + 64) << offset;
    aligned_free64(block, [](void* start) { freed = start; });
    EXPECT_EQ(freed, arena + arena_offset) << offset;
  }
  // A null block has to return before the free function is called, as that is null too.
  aligned_free64(nullptr, nullptr);
}

TEST_F(HostMemory, BufferOwnsZeroedElementsAndReportsFailure) {
  AlignedBuffer<u16> buffer;
  ASSERT_TRUE(buffer.allocate(1000, host));
  for (u16 element : buffer) ASSERT_EQ(element, 0);
  AlignedBuffer<u16> moved = std::move(buffer);
  EXPECT_FALSE(buffer);
  EXPECT_EQ(moved.size(), 1000u);
  // At two bytes each this makes SIZE_MAX - 1 bytes, so adding room for the alignment would wrap
  // round to a small size.
  EXPECT_FALSE(moved.allocate(SIZE_MAX / 2, host));
  allowance = 0;
  EXPECT_FALSE(moved.allocate(1, host));
  EXPECT_EQ(moved.size(), 0u);
}

TEST_F(HostMemory, ObjectsAndVectorsUseTheHostsPair) {
  struct Throws {
    explicit Throws(bool now) {
      if (now) throw 1;
    }
  };
  // The constructor throws when its block is already taken; the count of 2 below shows that it
  // went back.
  EXPECT_THROW(make_host<Throws>(host, true), int);
  HostPtr<Throws> object = make_host<Throws>(host, false);
  HostVector<int> numbers(3, 7, host);
  EXPECT_EQ(blocks, 2);
  allowance = 0;
  EXPECT_THROW(make_host<Throws>(host, false), std::bad_alloc);
  EXPECT_THROW(numbers.resize(1000), std::bad_alloc);
}

std::string heard;
void hear(const char* format, ...) { heard = format; }

TEST(HostPrinters, MissingOnesGetDefaults) {
  const HostResourceCallback get_rc = [](const char* name) -> void* {
    if (std::strcmp(name, "wrn_printf") != 0) return nullptr;
    return reinterpret_cast<void*>(hear);
  };
  const PrinterTable table = host_printers(get_rc, host_allocator(get_rc));
  table.wrn_printf("warned");
  EXPECT_EQ(heard, "warned");
  table.dbg_printf(nullptr, 1, "%s", "dropped");

  testing::internal::CaptureStderr();
  table.err_printf("%s", std::string(600, 'x').c_str());
  table.inf_printf("%d frames", 3);
  // Long text is cut to 510 characters, and the newline comes from the printer, not from the
  // format.
  EXPECT_EQ(testing::internal::GetCapturedStderr(), std::string(510, 'x') + "\n3 frames\n");
}

}  // namespace
}  // namespace h264

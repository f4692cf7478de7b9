// The description of a frame or field that the library fetches, growing macroblock by macroblock.
#pragma once

#include <algorithm>

#include "records/mb_record.h"
#include "reencode/decoder_module.h"
#include "runtime/host.h"

namespace h264::avcdecoder {

// Grows ahead of each macroblock, so that nothing is checked for a single element.
template <class T>
class ReplyArray {
 public:
  void make_room(size_t count, CExtAllacator allocator) {
    if (static_cast<size_t>(storage_.end() - end_) < count) [[unlikely]]
      grow(count, allocator);
  }
  void clear() { end_ = storage_.data(); }
  u32 size() const { return static_cast<u32>(end_ - storage_.data()); }

  void push(const T& value) { *end_++ = value; }
  T* end() { return end_; }  // where to write before extend()
  void extend(int count) { end_ += count; }

  DecoderDataBlock block(DecoderBlockType type) const { return {type, storage_.data(), 0, size(), 0, 0, {}}; }

 private:
  [[gnu::noinline]] void grow(size_t count, CExtAllacator allocator) {
    AlignedBuffer<T> larger;
    if (!larger.allocate(2 * (size() + count), allocator)) throw std::bad_alloc();
    end_ = std::copy(storage_.data(), end_, larger.data());
    storage_ = std::move(larger);
  }

  AlignedBuffer<T> storage_;
  T* end_ = nullptr;
};

class FieldReply {
 public:
  static constexpr int kBlocks = 8;

  explicit FieldReply(CExtAllacator allocator) : allocator_(allocator) {}
  void clear();
  void list_blocks(DecoderDataBlock* blocks) const;  // kBlocks of them

  // What is added between these two belongs to one macroblock. The first throws std::bad_alloc.
  void begin_macroblock();
  void end_macroblock(u32 slice_number, bool field, int qp);

  void add_intra_modes(const MbRecord& mb, int intra16x16_mode);
  // small_direct: direct quarters are predicted in 4x4 blocks.
  void add_motion(const MbRecord& mb, bool small_direct);

  // Where the next block's levels go. They stay there when add_levels follows.
  i16* next_levels() { return levels_.end(); }
  template <int Count>
  i16* blank_levels() {
    std::fill_n(levels_.end(), Count, 0);
    return levels_.end();
  }
  void add_levels(u32 component, int x, int y, int width, int height) {
    coefficients_.push(entry(x, y, width, height, component, levels_.size()));
    levels_.extend(width * height);
  }

 private:
  static DecoderBlockEntry entry(int x, int y, int width, int height, u32 flags, u32 data_index) {
    return {static_cast<u8>(x), static_cast<u8>(y), static_cast<u8>(width), static_cast<u8>(height), flags,
            data_index};
  }
  void add_mode(u32 component, int x, int y, int size, int mode);
  void add_partition(const MbRecord& mb, int block, int columns, int rows, u32 flags);

  CExtAllacator allocator_;
  ReplyArray<DecoderMbHeader> headers_;
  ReplyArray<DecoderBlockEntry> partitions_, coefficients_;
  ReplyArray<DecoderVector> vectors_;
  ReplyArray<i8> ref_indices_;
  ReplyArray<u8> modes_;
  ReplyArray<i16> levels_;
  u32 first_partition_ = 0, first_coefficient_ = 0;  // of the open macroblock
};

}  // namespace h264::avcdecoder

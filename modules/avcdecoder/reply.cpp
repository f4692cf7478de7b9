/*
 * Builds the arrays that describe a frame or field, one macroblock at a time. begin_macroblock
 * makes room for the worst case and notes where the macroblock starts; modes, motion and levels
 * are then appended without checks, and end_macroblock writes the header that ties them together.
 * Entries refer to their modes, vectors or levels by index, not by pointer, so the arrays may move
 * when they grow.
 */
#include "avcdecoder/reply.h"

#include "avcdecoder/slice.h"

namespace h264::avcdecoder {

void FieldReply::clear() {
  // Sets the ends back but keeps the storage, so later pictures reuse the room that earlier ones
  // needed.
  [](auto&... arrays) { (arrays.clear(), ...); }(headers_, partitions_, coefficients_, vectors_, ref_indices_,
                                                 modes_, levels_);
}

void FieldReply::list_blocks(DecoderDataBlock* blocks) const {
  // Holds no data; it separates the fields when two lists stand back to back.
  const DecoderDataBlock all[kBlocks] = {{kBlockOpensField, nullptr, 0, 0, 0, 0, {}},
                                         headers_.block(kBlockMbHeaders),
                                         partitions_.block(kBlockPartitions),
                                         coefficients_.block(kBlockCoefficients),
                                         vectors_.block(kBlockVectors),
                                         ref_indices_.block(kBlockRefIndices),
                                         modes_.block(kBlockIntraModes),
                                         levels_.block(kBlockLevels)};
  std::ranges::copy(all, blocks);
}

void FieldReply::begin_macroblock() {
  // Worst cases: 16 luma blocks with a partition each, one more for the chroma mode, and a vector
  // from both lists for each block. A block of levels has at least 16 of them, hence kLevels / 16
  // entries. An element added beyond this room would be written past the storage.
  constexpr int kLumaBlockCount = 16, kLevels = levels_per_mb(2);
  headers_.make_room(1, allocator_);
  partitions_.make_room(kLumaBlockCount + 1, allocator_);
  modes_.make_room(kLumaBlockCount + 1, allocator_);
  vectors_.make_room(2 * kLumaBlockCount, allocator_);
  ref_indices_.make_room(2 * kLumaBlockCount, allocator_);
  coefficients_.make_room(kLevels / 16, allocator_);
  levels_.make_room(kLevels, allocator_);
  first_partition_ = partitions_.size();
  first_coefficient_ = coefficients_.size();
}

void FieldReply::end_macroblock(u32 slice_number, bool field, int qp) {
  // Written behind the end, and part of the array only after extend(). Counts are differences from
  // the start: with 40 partitions before the macroblock and 44 now, first_partition is 40 and
  // partition_count 4.
  DecoderMbHeader& header = *headers_.end() = {};
  header.slice_number = slice_number;
  header.flags = field ? kDecoderMbField : 0;
  header.qp = static_cast<i8>(qp);
  header.partition_count = static_cast<u8>(partitions_.size() - first_partition_);
  header.coefficient_count = static_cast<u8>(coefficients_.size() - first_coefficient_);
  header.first_partition = first_partition_;
  header.first_coefficient = first_coefficient_;
  headers_.extend(1);
}

void FieldReply::add_mode(u32 component, int x, int y, int size, int mode) {
  // The entry goes first, while modes_.size() is still the index that the mode is about to get.
  partitions_.push(entry(x, y, size, size, component, modes_.size()));
  modes_.push(static_cast<u8>(mode));
}

void FieldReply::add_intra_modes(const MbRecord& mb, int intra16x16_mode) {
  if (mb.flags & kMbIntra16x16) {
    add_mode(kEntryLuma, 0, 0, 16, intra16x16_mode);
  } else {
    const int side = mb.flags & kMbTransform8x8 ? 2 : 1;
    // Runs in decoding order, as kLumaBlocks does. With the 8x8 transform i takes 0, 4, 8 and 12,
    // the first block of each quarter, whose mode stands for the quarter.
    for (int i = 0; i < 16; i += side * side) {
      const BlockPlace b = kLumaBlocks[i];
      add_mode(kEntryLuma, 4 * b.column, 4 * b.row, 4 * side, mb.intra_modes[4 * b.row + b.column][0]);
    }
  }
  // Both chroma planes share one mode, so a single entry under kEntryCb is enough.
  add_mode(kEntryCb, 0, 0, 8, mb.chroma_pred);
}

// `block` is a raster index of 4x4 blocks: block 6 gives x = 4 * (6 & 3) = 8 and y = 6 & ~3 = 4.
inline void FieldReply::add_partition(const MbRecord& mb, int block, int columns, int rows, u32 flags) {
  const u32 first_vector = vectors_.size();
  for (int list = 0; list < 2; ++list) {
    const i32 ref_idx = mb.motion[4 * list + quarter_of_block(block)].ref_idx;
    // A list that isn't used adds neither flag nor vector. Vectors and reference indices grow in
    // step, so first_vector serves for both, and the list flags tell how many follow.
    if (ref_idx < 0) continue;
    const Mv mv = mb.block_mv(list, block);
    flags |= kEntryList0 << list;
    vectors_.push({mv.x, mv.y});
    ref_indices_.push(static_cast<i8>(ref_idx));
  }
  partitions_.push(entry(4 * (block & 3), block & ~3, 4 * columns, 4 * rows, flags, first_vector));
}

void FieldReply::add_motion(const MbRecord& mb, bool small_direct) {
  // P_Skip comes this way too and is marked direct. A 16x8 macroblock gives two entries of 4 x 2
  // blocks, that is 16x8 samples.
  if (!(mb.flags & (kMbInter8x8 | kMbDirect))) {
    const Partitions& parts = kPartitions[mb.partition];
    const PartitionSize size = kPartitionSizes[mb.partition];
    for (int i = 0; i < parts.count; ++i)
      add_partition(mb, first_block_of(parts.quarter[i]), size.columns, size.rows,
                    mb.flags & kMbSkip ? kEntryDirect : kEntryLuma);
    return;
  }
  const MotionSyntax<true> syntax{mb};
  for (int q = 0; q < 4; ++q) {
    const bool direct = mb.flags & kMbDirect || syntax.direct(q);
    // Direct quarters are split to 4x4 where each block may have its own vector; otherwise the
    // shape from the syntax holds.
    const SubPartitions& parts = kSubPartitions[direct && small_direct ? int{kSub4x4} : syntax.shape(q)];
    for (int i = 0; i < parts.count; ++i)
      add_partition(mb, first_block_of(q) + parts.offset[i], parts.width, parts.height,
                    direct ? kEntryDirect : kEntryLuma);
  }
}

}  // namespace h264::avcdecoder

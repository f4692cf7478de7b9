/*
 * Copies a decoder's reply for one field or frame into the records that the re-encoder works from,
 * checking ranges, sizes and kinds on the way. The reply is a list of typed arrays; find_field
 * gathers those of the wanted field, and reencode_copy_decoder_mbs then goes through the
 * macroblock headers. A header names ranges of partition and coefficient entries, and these in
 * turn index into the vectors, modes and levels. The first thing that doesn't fit ends the import
 * with a fault, and the records before it stay filled.
 */
#include "reencode/mb_import.h"

#include <algorithm>
#include <cstring>

namespace h264 {
namespace {

using Entries = std::span<const DecoderBlockEntry>;

constexpr u32 kEntryLists = kEntryList0 | kEntryList1;
constexpr u8 kDcMode = 2;

// The blocks of one field. One that the reply lacks is empty.
struct FieldData {
  const u8* headers = nullptr;
  size_t header_count = 0, header_stride = 0;
  Entries partitions, coefficients;
  std::span<const DecoderVector> vectors;
  std::span<const i8> ref_indices;
  std::span<const u8> intra_modes;
  std::span<const i16> levels;
};

template <class T>
void select(std::span<const T>& to, const DecoderDataBlock& block) {
  to = {static_cast<const T*>(block.data), block.count};
}

FieldData find_field(const DecoderMbDataReply& reply, int field) {
  FieldData d;
  // Starts at 1 so that the first opening block turns it to field 0 and the second to field 1.
  int opened = 1;
  for (const DecoderDataBlock& block : std::span(reply.blocks, reply.blocks ? reply.count : 0)) {
    if (block.type == kBlockOpensField) opened ^= 1;
    if (opened != field || !block.data) continue;
    if (block.type == kBlockMbHeaders) {
      d.headers = static_cast<const u8*>(block.data);
      d.header_count = block.count;
      d.header_stride = block.has_stride ? block.stride : sizeof(DecoderMbHeader);
    }
    if (block.type == kBlockPartitions) select(d.partitions, block);
    if (block.type == kBlockCoefficients) select(d.coefficients, block);
    if (block.type == kBlockVectors) select(d.vectors, block);
    if (block.type == kBlockRefIndices) select(d.ref_indices, block);
    if (block.type == kBlockIntraModes) select(d.intra_modes, block);
    if (block.type == kBlockLevels) select(d.levels, block);
  }
  return d;
}

template <class T>
bool holds(std::span<const T> all, size_t first, size_t count) {
  // Written as a subtraction, since first + count could wrap. An empty range fits wherever it
  // starts, which is why part_of doesn't pass one to subspan.
  return count == 0 || (first <= all.size() && count <= all.size() - first);
}

template <class T>
std::span<const T> part_of(std::span<const T> all, size_t first, size_t count) {
  return count ? all.subspan(first, count) : std::span<const T>();
}

int component(const DecoderBlockEntry& e) { return e.flags & kEntryComponent; }
int quarter_at(int x, int y) { return y / 8 * 2 + x / 8; }
// y is a multiple of 4, so it is already the row times four: x 8, y 4 gives block 6.
int raster_block_at(int x, int y) { return y + x / 4; }
bool has_size(const DecoderBlockEntry& e, int width, int height) {
  return e.width == width && e.height == height;
}

// Whether a block lies in a component of this size, at a multiple of its own size.
bool is_aligned_within(const DecoderBlockEntry& e, int width, int height) {
  const auto fits = [](int at, int size, int limit) {
    // The size is a power of two, so the mask leaves the remainder: a block 8 wide at x = 4 leaves
    // 4 and is refused.
    return (size == 4 || size == 8 || size == 16) && (at & (size - 1)) == 0 && at + size <= limit;
  };
  return fits(e.x, e.width, width) && fits(e.y, e.height, height);
}

// Calls `visit` with the raster index of each 4x4 block of a luma entry.
template <class Visit>
void for_each_block(const DecoderBlockEntry& e, Visit visit) {
  for (int y = e.y; y < e.y + e.height; y += 4)
    for (int x = e.x; x < e.x + e.width; x += 4) visit(raster_block_at(x, y));
}

bool tile_macroblock(Entries entries) {
  // The mask shows gaps and the count shows overlaps: with all 16 bits set, a seventeenth visit
  // means that a block is covered twice.
  u32 covered = 0;
  int blocks = 0;
  for (const DecoderBlockEntry& e : entries) {
    if (component(e) != kEntryLuma || !is_aligned_within(e, 16, 16)) return false;
    for_each_block(e, [&](int block) { covered |= 1u << block, ++blocks; });
  }
  return covered == 0xffff && blocks == 16;
}

int list_use(const DecoderBlockEntry& e) {
  // The list flags are neighbouring bits, so the division gives 1, 2 or 3. An entry without a list
  // would give -1, which take_motion refuses before this is used as an index.
  return (e.flags & kEntryLists) / kEntryList0 - 1;
}  // L0, L1, both

// One macroblock. Each step returns false for what no stream can hold.
class MbImport {
 public:
  MbImport(const FieldData& data, const ReencodeSliceHeader& slice, ReencodeMbRecord& mb)
      : data_(data), slice_(slice), mb_(mb) {}

  bool convert(const DecoderMbHeader& header) {
    if (header.qp > kMaxQp || !holds(data_.partitions, header.first_partition, header.partition_count) ||
        !holds(data_.coefficients, header.first_coefficient, header.coefficient_count))
      return false;
    const Entries partitions = part_of(data_.partitions, header.first_partition, header.partition_count);
    const Entries coefficients =
        part_of(data_.coefficients, header.first_coefficient, header.coefficient_count);
    // Comes before the steps, which count on its defaults: the field flag doubles the references
    // that take_motion allows, and unused lists stay at -1.
    clear(header);
    // A macroblock without partitions is I_PCM, and its coefficient entries are samples. Otherwise
    // the first partition tells intra from inter, and the steps refuse a mixture of both.
    if (partitions.empty()) return take_samples(coefficients);
    const bool intra = !(partitions[0].flags & kEntryLists);
    return (intra ? take_intra(partitions) : take_inter(partitions)) && take_levels(coefficients);
  }

 private:
  bool is_b() const { return slice_.slice_type == kSliceB; }
  int chroma_height() const { return 8 * slice_.sps->chroma_format_idc; }

  void clear(const DecoderMbHeader& header) {
    mb_ = {};
    mb_.qp = header.qp;
    mb_.field_flag = slice_.mbaff() && (header.flags & kDecoderMbField);
    std::ranges::fill(mb_.intra_modes, kDcMode);
    for (ReencodeMbRecord::Motion& motion : mb_.motion_data) std::ranges::fill(motion.ref_idx, i8{-1});
  }

  bool copy_values(const DecoderBlockEntry& e, i16* to) const {
    // The caller checks the size first, as `to` must have room for width * height values.
    const size_t count = e.width * e.height;
    if (!holds(data_.levels, e.data_index, count)) return false;
    std::copy_n(&data_.levels[e.data_index], count, to);
    return true;
  }

  bool take_samples(Entries entries) {
    mb_.mb_kind = kKindPcm;
    if (entries.size() != 3) return false;
    // One past the largest sample: 256 at 8 bits, 1024 at 10. Reading the i16 as u16 makes a
    // negative one fail too.
    const u32 limit = 256 << slice_.sps->bit_depth_luma_minus8;
    for (int c = 0; c < 3; ++c) {
      const DecoderBlockEntry& e = entries[c];
      i16* to = c ? mb_.coef_chroma[c - 1] : mb_.coef_luma;
      if (component(e) != c || !(c ? has_size(e, 8, chroma_height()) : has_size(e, 16, 16))) return false;
      if (!copy_values(e, to) || std::any_of(to, to + e.width * e.height, [&](u16 v) { return v >= limit; }))
        return false;
    }
    return true;
  }

  bool take_mode(const DecoderBlockEntry& e, int modes, u8& mode) const {
    if ((e.flags & kEntryLists) || e.data_index >= data_.intra_modes.size()) return false;
    mode = data_.intra_modes[e.data_index];
    return mode < modes;
  }

  bool take_intra(Entries entries) {
    constexpr int kBlockModes = 9, kWholeModes = 4;
    // The last entry is chroma. If it is the only one, tile_macroblock refuses the empty luma list
    // before luma[0] is read.
    const Entries luma = entries.first(entries.size() - 1);
    if (!tile_macroblock(luma) || !take_mode(entries.back(), kWholeModes, mb_.chroma_pred_mode)) return false;
    const int size = luma[0].width;
    mb_.mb_kind = size == 16 ? kKindIntra16x16 : size == 8 ? kKindIntra8x8 : kKindIntra4x4;
    mb_.transform_8x8 = size == 8;
    if (size == 16) return has_size(luma[0], 16, 16) && take_mode(luma[0], kWholeModes, mb_.intra_modes[0]);
    for (const DecoderBlockEntry& e : luma) {
      u8 mode = 0;
      if (!has_size(e, size, size) || !take_mode(e, kBlockModes, mode)) return false;
      for_each_block(e, [&](int block) { mb_.intra_modes[block] = mode; });
    }
    return true;
  }

  bool take_inter(Entries entries) {
    if (!tile_macroblock(entries)) return false;
    if (!std::ranges::all_of(entries, [this](const DecoderBlockEntry& e) { return take_motion(e); }))
      return false;
    const DecoderBlockEntry& first = entries[0];
    if (entries.size() == 1) {
      // A direct entry in a P slice stands for a skipped macroblock; take_levels turns it into
      // P16x16 when levels turn up.
      const bool direct = first.flags & kEntryDirect;
      mb_.mb_kind = is_b() ? (direct ? kKindBDirect : kKindB16x16 + list_use(first))
                           : int{direct ? kKindPSkip : kKindP16x16};
      return true;
    }
    if (entries.size() > 2) return take_quarters(entries);
    // mb_type of B_X_Y_16x8, by the lists of X and Y (Table 7-14).
    static constexpr u8 kBKinds[3][3] = {{4, 8, 12}, {10, 6, 14}, {16, 18, 20}};
    // An 8x16 kind follows its 16x8 one, so halves 8 wide add 1: list 0 then list 1 gives 8 for
    // 16x8 and 9 for 8x16.
    mb_.mb_kind =
        (is_b() ? kBKinds[list_use(first)][list_use(entries[1])] : u8{kKindP16x8}) + (first.width == 8);
    // The halves must come in coding order, upper or left first.
    return first.x == 0 && first.y == 0;
  }

  bool take_motion(const DecoderBlockEntry& e) {
    // An entry that uses both lists has its list 0 reference and vector at data_index and those of
    // list 1 right after. If no list moves the index on, the entry is refused.
    size_t at = e.data_index;
    for (int list = 0; list < 2; ++list) {
      if (!(e.flags & kEntryList0 << list)) continue;
      if (at >= data_.ref_indices.size() || at >= data_.vectors.size()) return false;
      const i8 ref_idx = data_.ref_indices[at];
      const DecoderVector vector = data_.vectors[at++];
      if (ref_idx < 0 || ref_idx >= slice_.active_refs(list) << mb_.field_flag) return false;
      ReencodeMbRecord::Motion& motion = mb_.motion_data[list];
      for_each_block(e, [&](int block) {
        motion.ref_idx[quarter_at(block % 4 * 4, block & ~3)] = ref_idx;
        motion.mv[block] = {vector.x, vector.y};
      });
    }
    return at != e.data_index;
  }

  bool take_quarters(Entries entries) {
    u32 seen = 0;
    for (const DecoderBlockEntry& e : entries) {
      const bool direct = e.flags & kEntryDirect;
      const int quarter = quarter_at(e.x, e.y);
      // Counted from kSubPart8x8: 8x4 adds 1, 4x8 adds 2 and 4x4 adds 3.
      const int shape = direct ? kSubPartDirect : kSubPart8x8 + (e.height == 4) + 2 * (e.width == 4);
      if (e.width > 8 || e.height > 8 || (direct && !is_b())) return false;
      // A quarter may come in several entries, which must agree on the shape.
      if ((seen >> quarter & 1) && mb_.sub_part[quarter] != shape) return false;
      mb_.sub_part[quarter] = static_cast<u8>(shape);
      seen |= 1u << quarter;
    }
    const bool all_direct = std::ranges::count(mb_.sub_part, kSubPartDirect) == 4;
    mb_.mb_kind = !is_b() ? kKindP8x8 : all_direct ? kKindBDirect : kKindB8x8;
    return true;
  }

  bool take_levels(Entries entries) {
    for (const DecoderBlockEntry& e : entries) {
      // Entries of other components or above 8x8 are passed over, not refused.
      if (component(e) > int{kEntryCr} || e.width > 8 || e.height > 8) continue;
      if (!(component(e) == kEntryLuma ? take_luma_block(e) : take_chroma_block(e))) return false;
      if (mb_.mb_kind == kKindPSkip) mb_.mb_kind = kKindP16x16;
    }
    return !mb_.transform_8x8 || slice_.pps->transform_8x8_mode_flag;
  }

  bool take_luma_block(const DecoderBlockEntry& e) {
    const bool large = e.width == 8;
    // The first luma block of an inter macroblock sets the transform size, and the rest must match
    // it. Intra has it from take_intra.
    if (mb_.mb_kind < kKindIntra4x4 && !mb_.coded_luma) mb_.transform_8x8 = large;
    if (e.width != e.height || !is_aligned_within(e, 16, 16) || large != mb_.transform_8x8) return false;
    mb_.coded_luma |= 1u << raster_block_at(e.x, e.y);
    // The mask goes by raster order and the levels by coding order: x 12, y 0 is raster block 3,
    // but block 1 of quarter 1, so 4 * 1 + 1 = 5.
    const int luma4x4_blk_idx = 4 * quarter_at(e.x, e.y) + quarter_at(2 * e.x % 16, 2 * e.y % 16);
    return copy_values(e, &mb_.coef_luma[16 * luma4x4_blk_idx]);
  }

  bool take_chroma_block(const DecoderBlockEntry& e) {
    if (!has_size(e, 4, 4) || !is_aligned_within(e, 8, chroma_height())) return false;
    // Two blocks to a row: x 4, y 8 gives 4 + 1 = 5.
    const int plane = component(e) - kEntryCb, block = e.y / 2 + e.x / 4;
    mb_.coded_chroma[plane] |= 1u << block;
    return copy_values(e, &mb_.coef_chroma[plane][16 * block]);
  }

  const FieldData& data_;
  const ReencodeSliceHeader& slice_;
  ReencodeMbRecord& mb_;
};

}  // namespace

Fault reencode_copy_decoder_mbs(const DecoderMbDataReply& reply, int field,
                                std::span<const ReencodeSliceHeader> slices, ReencodeMbRecord* records) {
  const FieldData data = find_field(reply, field);
  if (data.header_count != size_t(slices[0].pic_size_in_mbs()) ||
      data.header_stride < sizeof(DecoderMbHeader))
    return kFaultReply;
  // The slices must be sorted by first_mb and there must be at least one, since the index starts
  // at 0 and moves up by one at most for each macroblock.
  size_t slice = 0;
  for (size_t address = 0; address < data.header_count; ++address) {
    if (slice + 1 < slices.size() && address == size_t(slices[slice + 1].first_mb())) ++slice;
    DecoderMbHeader header;
    // Copied out, as the stride may leave a header unaligned.
    std::memcpy(&header, data.headers + address * data.header_stride, sizeof header);
    if (header.qp < 0) return kFaultNegativeQp;
    if (header.slice_number != slice || !MbImport(data, slices[slice], records[address]).convert(header))
      return kFaultReply;
  }
  return nullptr;
}

}  // namespace h264

// mb_pred() and sub_mb_pred() of an inter macroblock (clauses 7.3.5.1 and 7.3.5.2), with the vectors that
// follow from them (clause 8.4.1). The lists don't depend on each other, so each vector is final as soon as
// its difference is read.
#pragma once

#include "analysis/mv_pred.h"
#include "avcdecoder/damage.h"
#include "avcdecoder/slice.h"

namespace h264::avcdecoder {

// kBi is kL0 | kL1. kDirect has no bit set, so each_partition() passes over direct quarters in
// both lists.
enum ListUse : u8 { kDirect, kL0, kL1, kBi };  // a bit for each list

// Table 7-14: the partitions of the types from 4 on, which come in twos, 16x8 and 8x16.
inline constexpr ListUse kHalvesOfB[9][2] = {{kL0, kL0}, {kL1, kL1}, {kL0, kL1}, {kL1, kL0}, {kL0, kBi},
                                             {kL1, kBi}, {kBi, kL0}, {kBi, kL1}, {kBi, kBi}};

// Table 7-18.
struct SubMbType {
  ListUse lists;
  SubShape shape;
};
inline constexpr SubMbType kSubMbTypesOfB[13] = {
    {kDirect, kSub8x8}, {kL0, kSub8x8}, {kL1, kSub8x8}, {kBi, kSub8x8}, {kL0, kSub8x4},
    {kL0, kSub4x8},     {kL1, kSub8x4}, {kL1, kSub4x8}, {kBi, kSub8x4}, {kBi, kSub4x8},
    {kL0, kSub4x4},     {kL1, kSub4x4}, {kBi, kSub4x4}};

// For the current macroblock.
template <class Code>
class InterPrediction {
 public:
  // cur_rec must already point to the macroblock. The object serves only one, as fine_ and uses_
  // are set up once and not reset.
  InterPrediction(const Slice& slice, const MbNeighbourhood& around, Code& code)
      : slice_(slice),
        around_(around),
        mb_(*around.cur_rec),
        code_(code),
        b_(slice.header.slice_type == kSliceB) {}

  void skip() {
    if (b_) return direct_macroblock();
    // A skipped P macroblock sends neither index nor difference: its four quarters share index 0
    // of list 0 and one vector.
    std::fill_n(mb_.motion, 4,
                MotionEntry{skip_vector(around_, partition_neighbours(around_, 0, 0, 0, 4)), 0});
  }

  void read(int mb_type) {
    if (b_ && mb_type == kTypeBDirect) return direct_macroblock();
    if (mb_type >= (b_ ? kTypeB8x8 : kTypeP8x8))
      read_sub_mb_types();
    else
      set_partitions(mb_type);
    // The indices of both lists come before the first vector in the stream. Vector prediction
    // needs them too, as it compares the references of neighbours with that of the partition. P
    // macroblocks have list 0 only.
    for (int list = 0; list <= b_; ++list) read_ref_indices(list, !b_ && mb_type == kTypeP8x8Ref0);
    for (int list = 0; list <= b_; ++list) read_vectors(list);
  }

 private:
  void add_fine_motion() {
    // The slice has one place for each address. It is cleared because read_sub_mb_types() only
    // adds to `direct` and skips the shape of plain 8x8 quarters.
    mb_.fine = fine_ = &slice_.fine_motion[mb_.mb_addr];
    *fine_ = {};
  }

  void direct_macroblock() {
    mb_.flags |= kMbDirect;
    // Without inference each 4x4 block can get its own vector, which the four entries of the
    // record can't hold.
    if (!slice_.header.sps->direct_8x8_inference_flag) add_fine_motion();
    slice_.direct.derive(around_, 0b1111, fine_);
  }

  void set_partitions(int mb_type) {
    constexpr int kFirstHalves = 4;
    mb_.flags |= kMbInter;
    if (!b_) {
      mb_.partition = static_cast<u8>(mb_type);
    } else if (mb_type < kFirstHalves) {
      // Types 1 to 3 are 16x16 with list 0, list 1 or both, the same numbers as in ListUse.
      uses_[0] = static_cast<ListUse>(mb_type);
    } else {
      // Even types are 16x8 and odd ones 8x16. Type 11 is 8x16 with row (11 - 4) / 2 = 3: list 1
      // on the left, list 0 on the right.
      mb_.partition = mb_type & 1 ? kPart8x16 : kPart16x8;
      std::copy_n(kHalvesOfB[(mb_type - kFirstHalves) / 2], 2, uses_);
    }
  }

  void read_sub_mb_types() {
    mb_.flags |= kMbInter8x8;
    mb_.partition = kPart8x8;
    for (int q = 0; q < 4; ++q) {
      const int coded = code_.sub_mb_type();
      const SubMbType type = b_ ? kSubMbTypesOfB[coded] : SubMbType{kL0, static_cast<SubShape>(coded)};
      uses_[q] = type.lists;
      // A plain 8x8 quarter needs no fine motion itself, but gets it if another quarter does.
      if (type.lists != kDirect && type.shape == kSub8x8) continue;
      if (!fine_) add_fine_motion();
      fine_->shape[q] = type.shape;
      fine_->direct |= (type.lists == kDirect) << q;
    }
    // Direct quarters are filled in one go once the four types are known, and before any vector is
    // read, since the vectors of the other quarters can be predicted from them.
    if (fine_ && fine_->direct) slice_.direct.derive(around_, fine_->direct, fine_);
  }

  // Calls `visit` with the first quarter of each partition that uses the list.
  template <class Visit>
  void each_partition(int list, Visit visit) const {
    const Partitions& parts = kPartitions[mb_.partition];
    for (int i = 0; i < parts.count; ++i)
      if (uses_[i] >> list & 1) visit(parts.quarter[i]);
  }

  // Calls `visit` with the index in MbRecord::motion of each quarter of a partition, maybe more than once.
  template <class Visit>
  void each_quarter(int list, int first, Visit visit) const {
    const PartitionSize size = kPartitionSizes[mb_.partition];
    // Sizes count 4x4 blocks. For 16x8 `right` is 1 and `below` 0, which visits two quarters
    // twice; for 8x8 both are 0, which visits one quarter four times.
    const int right = size.columns / 4, below = size.rows / 4 * 2;
    for (int offset : {0, right, below, right + below}) visit(4 * list + first + offset);
  }

  void read_ref_indices(int list, bool all_zero) {
    // A field macroblock of an MBAFF frame chooses among fields, two for each entry.
    const int count = all_zero ? 1 : slice_.lists.count[list] << (around_.mbaff && around_.field_mb);
    each_partition(list, [&](int quarter) {
      // With a single entry no index is in the stream, and reading one would take bits of the next
      // element.
      const int ref_idx = count > 1 ? code_.ref_idx(list, quarter, count) : 0;
      each_quarter(list, quarter, [&](int i) { mb_.motion[i].ref_idx = ref_idx; });
    });
  }

  struct Vector {
    Mv mv, mvd;
  };
  Vector read_vector(int list, int block, int columns, int rows) {
    const Mv mvd = code_.mvd(list, block);
    const i32 ref_idx = mb_.motion[4 * list + quarter_of_block(block)].ref_idx;
    const Mv predicted =
        predict_partition_vector(around_, list, ref_idx, block & 3, block >> 2, columns, rows);
    // The sum must fit 16 bits; otherwise the picture ends here with Damage.
    return {{as_16_bits(predicted.x + mvd.x), as_16_bits(predicted.y + mvd.y)}, mvd};
  }

  void read_vectors(int list) {
    // Each vector is stored before the next is read, because the next partition may be predicted
    // from it.
    each_partition(list, [&](int quarter) {
      // Once there is fine motion, plain 8x8 quarters store their vectors there as well.
      if (fine_) return read_fine_vectors(list, quarter);
      const PartitionSize size = kPartitionSizes[mb_.partition];
      const Vector vector = read_vector(list, first_block_of(quarter), size.columns, size.rows);
      each_quarter(list, quarter, [&](int i) {
        mb_.motion[i].mv = vector.mv;
        mb_.mvd[i] = vector.mvd;
      });
    });
  }

  void read_fine_vectors(int list, int quarter) {
    const SubPartitions& parts = kSubPartitions[fine_->shape[quarter]];
    // Sub-partitions are at most 2 by 2 blocks, so their corners are all they have. For 8x4
    // `right` is 1 and `below` 0, and two blocks are written twice.
    const int right = parts.width - 1, below = 4 * (parts.height - 1);
    for (int i = 0; i < parts.count; ++i) {
      const int block = first_block_of(quarter) + parts.offset[i];
      const Vector vector = read_vector(list, block, parts.width, parts.height);
      for (int offset : {0, right, below, right + below}) {
        fine_->mv[list][block + offset] = vector.mv;
        fine_->mvd[list][block + offset] = vector.mvd;
      }
    }
  }

  const Slice& slice_;
  const MbNeighbourhood& around_;
  MbRecord& mb_;
  Code& code_;
  const bool b_;
  FineMotion* fine_ = nullptr;
  // P macroblocks keep this default for whatever partitions they have.
  ListUse uses_[4] = {kL0, kL0, kL0, kL0};  // by partition
};

}  // namespace h264::avcdecoder

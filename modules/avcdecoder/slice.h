// One slice while its data is read. Macroblocks are held in the encoder's records, so that its code finds
// their neighbours, contexts and predicted modes and vectors. B_Skip has both kMbSkip and kMbDirect.
#pragma once

#include "analysis/mb_neighbours.h"
#include "avcdecoder/direct.h"
#include "avcdecoder/reply.h"
#include "syntax/macroblock/mb_common.h"

namespace h264::avcdecoder {

// In 4x4 blocks, by MbPartition.
struct PartitionSize {
  u8 columns, rows;
};
inline constexpr PartitionSize kPartitionSizes[4] = {{4, 4}, {4, 2}, {2, 4}, {2, 2}};

// mb_type (Tables 7-11, 7-13 and 7-14). The intra types follow the inter types of a slice.
inline constexpr int kTypeIntraNxN = 0, kTypePcm = 25;
inline constexpr int kTypeP8x8 = 3, kTypeP8x8Ref0 = 4;
inline constexpr int kTypeBDirect = 0, kTypeB8x8 = 22;
inline constexpr int kFirstIntraType[3] = {5, 23, 0};  // by SliceType

struct Slice {
  const ReencodeSliceHeader& header;
  u32 number;        // in its frame or field
  RbspReader& bits;  // behind the header

  // By macroblock address.
  MbRecord* records;
  FineMotion* fine_motion;
  ColocatedMb* kept_motion;  // null unless the picture is a reference

  const ReencodeRefLists& lists;
  const DirectPredictor& direct;
  FieldReply& reply;
};

// slice_data() of clause 7.3.4. Return the address behind the last macroblock; throw Damage or
// std::bad_alloc.
int read_cavlc_slice(const Slice& slice);
int read_cabac_slice(const Slice& slice);

}  // namespace h264::avcdecoder

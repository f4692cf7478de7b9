/*
 * Turns the module's replies into plain values that tests can compare, and feeds a stream to the
 * module picture by picture. A reply is an array of blocks, eight for each field, which are copied
 * into vectors, so a description outlives the reply. Macroblock headers point to partitions and
 * coefficient blocks, and these point on to vectors, indices, modes and levels. The lookups are
 * checked, so a wrong index throws instead of reading past the end. Reading alternates between
 * putting data and taking the picture that stopped it, with a flush for the last one.
 */
#include "avcdecoder/module_support.h"

#include <gtest/gtest.h>

namespace h264 {
namespace {

// The blocks of one field, in the order in which they come.
struct FieldBlocks {
  static constexpr int kCount = 8;

  explicit FieldBlocks(const DecoderDataBlock* b)
      : headers(elements<DecoderMbHeader>(b[1], kBlockMbHeaders)),
        partitions(elements<DecoderBlockEntry>(b[2], kBlockPartitions)),
        coefficients(elements<DecoderBlockEntry>(b[3], kBlockCoefficients)),
        vectors(elements<DecoderVector>(b[4], kBlockVectors)),
        indices(elements<i8>(b[5], kBlockRefIndices)),
        modes(elements<u8>(b[6], kBlockIntraModes)),
        levels(elements<i16>(b[7], kBlockLevels)) {
    EXPECT_EQ(b[0].type, kBlockOpensField);
  }

  template <class T>
  static std::vector<T> elements(const DecoderDataBlock& block, DecoderBlockType type) {
    EXPECT_EQ(block.type, type);
    return {static_cast<const T*>(block.data), static_cast<const T*>(block.data) + block.count};
  }

  // Indices and vectors share one position, and a second list takes the next one: with both lists
  // and data_index 5, list 0 is at 5 and list 1 at 6. An entry with neither list is intra, and its
  // data_index counts into the modes instead.
  Part partition(const DecoderBlockEntry& e) const {
    Part part = {e.x, e.y, e.width, e.height, e.flags, {}};
    u32 at = e.data_index;
    for (u32 list : {kEntryList0, kEntryList1}) {
      if (!(e.flags & list)) continue;
      part.values.insert(part.values.end(), {indices.at(at), vectors.at(at).x, vectors.at(at).y});
      ++at;
    }
    if (part.values.empty()) part.values = {modes.at(at)};
    return part;
  }

  Part block(const DecoderBlockEntry& e) const {
    // Checking both ends covers the whole range: a 4x4 block at data_index 10 uses levels 10 to
    // 25.
    const i16 *first = &levels.at(e.data_index), *last = &levels.at(e.data_index + e.width * e.height - 1);
    return {e.x, e.y, e.width, e.height, e.flags, {first, last + 1}};
  }

  std::vector<DecoderMbHeader> headers;
  std::vector<DecoderBlockEntry> partitions, coefficients;
  std::vector<DecoderVector> vectors;
  std::vector<i8> indices;
  std::vector<u8> modes;
  std::vector<i16> levels;
};

}  // namespace

DescribedPicture describe(const DecoderMbDataReply& reply) {
  DescribedPicture picture;
  // A pair of fields has 16 blocks, so the second field starts at block 8 and its macroblocks
  // follow the first's. A count of 0 gives an empty picture.
  for (u32 first = 0; first < reply.count; first += FieldBlocks::kCount) {
    const FieldBlocks field(reply.blocks + first);
    for (const DecoderMbHeader& h : field.headers) {
      DescribedMb mb = {h.slice_number, h.flags == kDecoderMbField, h.qp, {}, {}};
      for (int i = 0; i < h.partition_count; ++i)
        mb.partitions.push_back(field.partition(field.partitions.at(h.first_partition + i)));
      for (int i = 0; i < h.coefficient_count; ++i)
        mb.blocks.push_back(field.block(field.coefficients.at(h.first_coefficient + i)));
      picture.push_back(std::move(mb));
    }
  }
  return picture;
}

ModuleStream::~ModuleStream() {
  stream_->close_step1(stream_, 0);
  stream_->close_step2(stream_);
}

DecoderMbDataReply ModuleStream::take() {
  // Zeroed first, so a call that fills in nothing reads as count 0.
  DecoderMbDataReply reply{};
  control(kDecoderGetMbData, &reply, sizeof reply);
  return reply;
}

void ModuleStream::read(std::span<const u8> stream,
                        const std::function<void(const DecoderMbDataReply&)>& on_picture) {
  while (!stream.empty()) {
    stream = stream.subspan(put(stream));
    // Data may be left over only because a picture is waiting. Otherwise put could return 0 for
    // ever and the loop would never end.
    ASSERT_TRUE(ready() || stream.empty());
    if (ready()) on_picture(take());
  }
  // No later slice ends the last picture, so the flush has to.
  flush();
  if (ready()) on_picture(take());
}

std::vector<DescribedPicture> ModuleStream::read(std::span<const u8> stream) {
  std::vector<DescribedPicture> pictures;
  read(stream, [&](const DecoderMbDataReply& reply) { pictures.push_back(describe(reply)); });
  return pictures;
}

}  // namespace h264

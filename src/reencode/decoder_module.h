// The contract between the library and the decoder module, which reads the slice data of compressed input and
// describes every macroblock: types, modes, vectors and quantised levels, but no samples.
//
// The library puts NAL units, polls until a picture is ready, and takes it. Pictures come in decoding order,
// a pair of fields as one, and each gets exactly one answer: a reply without blocks when it can't be read.
#pragma once

#include "runtime/types.h"

namespace h264 {

// File names without their extension, in the order in which they are tried.
inline constexpr const char* kDecoderModuleNames[] = {"tw_ks_avcdecoder", "tw_avcdecoder", "tw_qv264dec"};
inline constexpr char kDecoderModuleEntry[] = "open_h264in_Video_stream_ex";

// One thread at a time may use a stream. Streams share nothing.
struct DecoderModuleStream {
  void (*unused0[3])();
  // Whole NAL units behind four-byte start codes. Returns the bytes taken: it stops behind the slice that
  // completes a picture, or before the first slice behind an incomplete one, and takes nothing while a
  // picture is ready. No bytes (null, 0) are a flush, which ends an incomplete picture; parameter sets and
  // references stay.
  u32 (*put_data)(DecoderModuleStream* stream, const u8* bytes, u32 length);
  void (*unused4)();
  u32 (*control)(DecoderModuleStream* stream, u32 value, u32 id, void* buffer, u32 size);
  void (*unused6)();
  u32 (*close_step1)(DecoderModuleStream* stream, u32 zero);
  u32 (*close_step2)(DecoderModuleStream* stream);  // frees the stream
};

// The module's one export, called with zeroes. Null without memory.
using OpenDecoderStream = DecoderModuleStream* (*)(u32, u32, u32);

// The control calls that have an effect.
enum DecoderControl : u32 {
  kDecoderTakePicture = 0x10007,  // drops the ready picture
  kDecoderGetStatus = 0x10010,    // returns DecoderStatus bits
  kDecoderGetMbData = 0x10098,    // fills a DecoderMbDataReply and takes the picture
};

enum DecoderStatus : u32 {
  kDecoderPictureReady = 0x400001,  // both bits
  kDecoderNeedsInput = 0x2000,      // never reported by our own module
};

enum DecoderBlockType : u32 {
  kBlockOpensField = 0x200000,    // no data; the blocks behind it describe the next field, or the frame
  kBlockMbHeaders = 0x200003,     // DecoderMbHeader, by macroblock address
  kBlockPartitions = 0x400000,    // DecoderBlockEntry
  kBlockCoefficients = 0x400001,  // DecoderBlockEntry
  kBlockVectors = 0x430002,       // DecoderVector
  kBlockRefIndices = 0x430004,    // i8, side by side with the vectors
  kBlockIntraModes = 0x430005,    // u8
  kBlockLevels = 0x430006,        // i16
};

struct DecoderDataBlock {
  u32 type;  // DecoderBlockType
  const void* data;
  u32 reserved0;
  u32 count;       // elements
  u32 has_stride;  // macroblock headers only: they lie `stride` bytes apart, not side by side
  u32 stride;
  u32 reserved1[3];
};

// Valid until the next put.
struct DecoderMbDataReply {
  const DecoderDataBlock* blocks;
  u32 count;  // 0: the picture is damaged, incomplete or of a kind that the module doesn't read
};

inline constexpr u8 kDecoderMbField = 1;  // mb_field_decoding_flag, sent or inferred; 0 outside MBAFF frames

struct DecoderMbHeader {
  u32 reserved0;
  u32 slice_number;  // from 0 in each field
  u32 reserved1;
  u8 flags;  // kDecoderMbField
  u8 reserved2[3];
  i8 qp;  // QP_Y; the running one where no delta is sent
  u8 reserved3;
  u8 partition_count;  // 0: I_PCM
  u8 coefficient_count;
  u32 first_partition;
  u32 first_coefficient;
};
static_assert(sizeof(DecoderMbHeader) == 28 && offsetof(DecoderMbHeader, slice_number) == 4 &&
              offsetof(DecoderMbHeader, flags) == 12 && offsetof(DecoderMbHeader, qp) == 16 &&
              offsetof(DecoderMbHeader, partition_count) == 18 &&
              offsetof(DecoderMbHeader, first_partition) == 20);

enum DecoderEntryFlag : u32 {
  kEntryLuma = 0,
  kEntryCb = 1,
  kEntryCr = 2,
  kEntryComponent = 3,  // the mask of the three above
  kEntryDirect = 4,     // skipped or direct: the motion was derived
  kEntryList0 = 8,
  kEntryList1 = 16,
};

// A rectangle of a macroblock, in samples of its component.
//
// Partitions, in decoding order. Intra: 1, 4 or 16 luma entries with their derived modes, then a Cb entry
// with intra_chroma_pred_mode. Inter: one for each partition or sub-partition, with final vectors, list 0
// first; P_Skip has one, a direct quadrant one, or four without direct_8x8_inference_flag. Field macroblocks
// keep their field indices and vectors.
//
// Coefficients: one for each 4x4 or 8x8 block that holds a value, the levels row by row. Position 0 of chroma
// and Intra 16x16 blocks is the DC after the inverse Hadamard transform, unscaled (f of clauses 8.5.10 and
// 8.5.11). I_PCM has one entry for each component, with its samples row by row.
struct DecoderBlockEntry {
  u8 x, y, width, height;
  u32 flags;       // DecoderEntryFlag
  u32 data_index;  // of the first level, of the first reference index and vector, or of the intra mode
};
static_assert(sizeof(DecoderBlockEntry) == 12 && offsetof(DecoderBlockEntry, flags) == 4);

struct DecoderVector {
  i16 x, y;  // quarter samples
};

}  // namespace h264

// Why compressed input is dropped: the ends of the error lines. Whatever returns a Fault gives null when all
// is well.
#pragma once

namespace h264 {

using Fault = const char*;

// Given both when the scanner can't enlarge its buffer and when an allocation fails while a unit
// is handled.
inline constexpr char kFaultMemory[] = "a lack of memory";
// For a unit that would grow beyond kMaxInputBytes, start code included.
inline constexpr char kFaultTooLarge[] = "too many bytes in one piece";
// The driver reports this for NAL units of partitions A, B and C, except when it only extracts
// SEI, where slice data doesn't matter.
inline constexpr char kFaultPartitions[] = "data partitions";
// The driver puts this on the unit itself, and only when transrating.
inline constexpr char kFaultParameterSet[] = "a damaged parameter set";
// The driver gives this for each failure to parse a slice header other than damage.
inline constexpr char kFaultNoParameterSet[] = "a missing parameter set";
inline constexpr char kFaultSliceHeader[] = "a damaged slice header";
inline constexpr char kFaultNoStart[] = "a stream without an I picture behind its parameter sets";
inline constexpr char kFaultNewSequence[] = "a new sequence parameter set without an IDR picture";
inline constexpr char kFaultSliceOrder[] = "a missing slice or arbitrary slice order";
inline constexpr char kFaultMixedPps[] = "slices of one picture with different picture parameter sets";
inline constexpr char kFaultLoneField[] = "a field without its partner";
inline constexpr char kFaultGap[] = "a gap in frame_num";
inline constexpr char kFaultNegativeQp[] = "a QP below 0";
inline constexpr char kFaultSliceData[] = "a damaged or incomplete picture";
inline constexpr char kFaultReply[] = "an impossible reply of the decoder module";
inline constexpr char kFaultModuleStuck[] = "a decoder module that doesn't answer";
inline constexpr char kFaultNoStream[] = "a decoder module that opens no stream";

}  // namespace h264

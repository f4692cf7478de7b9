// The road for compressed input: takes chunks of an H.264 byte stream and, by the mode, passes its frames on,
// picks user data out of it, or codes it again at a lower rate. Everything happens on the caller's thread.
//
//   driver.put(mode, chunk);  // again and again, in one mode
//   driver.drain();           // then another stream or mode may follow
//
// Both return false when input was dropped; a line to the host's error printer says why.
#pragma once

#include "reencode/pass_through.h"
#include "reencode/transrater.h"

namespace h264 {

class ReencodeDriver {
 public:
  // Null, after an error line, without a decoder module: every mode asks for one. Throws std::bad_alloc.
  // `module` stands in for the one that would be loaded.
  static HostPtr<ReencodeDriver> create(const ReencodeContextParams& params, ReencodeOutput& output,
                                        OpenDecoderStream module = nullptr);
  ReencodeDriver(const ReencodeContextParams& params, ReencodeOutput& output);

  // An empty chunk ends the last unit, and the sequence.
  [[nodiscard]] bool put(ReencodeMode mode, std::span<const u8> chunk, u32 tag);
  [[nodiscard]] bool drain();
  void warn_of_missed_rate() const { context_.warn_of_missed_rate(); }  // at the end of the session

  struct UserData {
    bool registered;
    HostVector<u8> payload;
  };
  // What the last chunk gave in the mode of SEI extraction.
  std::span<UserData> user_data() { return user_data_; }

 private:
  void handle(const InputUnit& unit);
  void handle_slice(const InputUnit& unit);
  void handle_parameter_set(InputUnit unit);
  void handle_other(const InputUnit& unit);
  void extract_user_data(const InputUnit& unit);
  void end_sequence();
  void report(Fault fault);
  std::span<const u8> rbsp(const InputUnit& unit);  // through the reader
  Fault parse_header(const InputUnit& unit);

  ReencodeContext context_;
  NalScanner scanner_;
  RbspReader reader_;
  ReencodeSliceHeader header_;
  PictureBoundary boundary_;
  const SpsValues* last_sps_ = nullptr;
  FieldOrderReader field_order_;
  i64 frames_read_ = 0;

  ReencodeMode mode_ = H264_REENCODE_PASS_THROUGH;
  PassThrough pass_through_;
  HostVector<UserData> user_data_;
  Transrater transrater_;
};

}  // namespace h264

/*
 * Carries picture records from one pass to the next: the writer sends them to a file, to a host
 * block or to both, and the loader reads them back from the block if there is one, else from the
 * file. Records are copied byte for byte, so both passes must agree on the layout of
 * RcPictureRecord. Loading checks the size, then the header, then the values, and an error comes
 * back as text, with null for success.
 */
#include "ratecontrol/stats_file.h"

#include <algorithm>
#include <cstring>

#include "records/picture.h"

namespace h264 {
namespace {

constexpr size_t kHeader = sizeof(StatisticsHeader), kRecord = sizeof(RcPictureRecord);
constexpr size_t kMostBytes = 0x7fffffff;
constexpr i32 kMostLeading = 14;  // fields before number 0: B pictures that lead the first key frame

struct Closer {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, Closer>;

// kBeyondMaxQp passes because a picture that repeats another carries it. One record that fails
// here makes load_statistics drop the whole set.
bool is_plausible(const RcPictureRecord& r) {
  return r.type >= kPictureI && r.type <= kPictureRefB && r.qp >= 0 && r.qp <= kBeyondMaxQp &&
         r.number >= -kMostLeading && r.duration >= 0 && r.gop_time >= 0 && r.next_gop_time >= r.gop_time &&
         r.residual_bits >= 0 && r.header_bits >= 0 && r.other_bits >= 0 && r.intra_mbs >= 0 &&
         r.coded_mbs >= 0 && r.uncoded_mbs >= 0;
}

// At least one whole record must follow the header, and a cut-off record leaves a remainder. The
// lower bound is tested first, or the subtraction could wrap round.
bool has_valid_size(size_t bytes) {
  return bytes >= kHeader + kRecord && bytes <= kMostBytes && (bytes - kHeader) % kRecord == 0;
}

const char* read_file(const char* name, HostVector<u8>& bytes) {
  const File file(name[0] ? std::fopen(name, "rb") : nullptr);
  if (!file) return "the statistics file can't be opened";
  // A failed seek or ftell gives -1, which must be caught while the size is still signed.
  const long size = std::fseek(file.get(), 0, SEEK_END) == 0 ? std::ftell(file.get()) : -1;
  if (size < 0 || !has_valid_size(size)) return "the statistics file is damaged";
  std::rewind(file.get());
  bytes.resize(size);
  return std::fread(bytes.data(), 1, size, file.get()) == bytes.size() ? nullptr
                                                                       : "the statistics file can't be read";
}

}  // namespace

void StatisticsWriter::Open(const EncSettings& s, const SettingsLinks& links) {
  std::memcpy(name_, s.StatFile, sizeof name_);
  name_[sizeof name_ - 1] = 0;
  block_ = links.stat_out_buffer;
  block_size_ = links.stat_out_count;
}

const char* StatisticsWriter::Write(const RcPictureRecord& record) {
  if (record.number == last_number_ && record.qp == kBeyondMaxQp) return nullptr;  // a repeated picture
  const char* error = nullptr;
  u8 bytes[kHeader + kRecord];
  size_t size = 0;
  if (!started_) {
    started_ = true;
    if (name_[0]) file_.reset(std::fopen(name_, "wb"));
    if (name_[0] && !file_) error = "the statistics file can't be created";
    const StatisticsHeader header;
    // Only the first call sends header and record together; later ones start at size 0 and send
    // the record alone.
    std::memcpy(bytes, &header, size = kHeader);
  }
  std::memcpy(bytes + size, &record, kRecord);
  size += kRecord;

  // Each call overwrites the block from its start, so the host has to take a record before the
  // next one comes.
  if (block_) std::memcpy(block_, bytes, size);
  if (block_size_) *block_size_ = static_cast<u32>(size);
  // Flushed at once: of a failure while closing nobody would hear.
  if (file_ && (std::fwrite(bytes, 1, size, file_.get()) != size || std::fflush(file_.get()) != 0)) {
    // started_ stays true, so the file isn't opened again; later calls serve the block alone and
    // return null.
    file_.reset();
    error = "the statistics file can't be written";
  }
  last_number_ = record.number;
  return error;
}

const char* load_statistics(const EncSettings& s, const SettingsLinks& links,
                            HostVector<RcPictureRecord>& records) {
  records.clear();
  HostVector<u8> content(records.get_allocator().pair);
  const u8* bytes = links.stat_in_buffer;
  // A negative size becomes a value above kMostBytes, which has_valid_size turns down.
  size_t size = static_cast<u32>(s.StatInSize);
  if (!bytes) {
    char name[sizeof s.StatFile];
    std::memcpy(name, s.StatFile, sizeof name);
    name[sizeof name - 1] = 0;
    if (const char* reason = read_file(name, content)) return reason;
    bytes = content.data();
    size = content.size();
  }
  if (!has_valid_size(size)) return "the statistics are damaged";
  StatisticsHeader header;
  std::memcpy(&header, bytes, kHeader);
  if (header != StatisticsHeader{}) return "the statistics are of another kind";

  const size_t count = (size - kHeader) / kRecord;
  const size_t first = std::max(s.StatFirstRecord, 0);
  if (first >= count) return "the statistics end before the range asked for";
  // With 100 records, StatFirstRecord 40 and no count, wanted is 100 and the resize cuts it to the
  // 60 that remain.
  const size_t wanted = s.StatRecordCount > 0 ? s.StatRecordCount : count;
  records.resize(std::min(wanted, count - first));
  std::memcpy(records.data(), bytes + kHeader + first * kRecord, records.size() * kRecord);
  if (!std::all_of(records.begin(), records.end(), is_plausible)) {
    records.clear();
    return "the statistics hold impossible values";
  }
  // After a start at record 40, the picture numbered 40 becomes 0. The shift follows the
  // plausibility check, which is meant for the numbers as stored.
  for (RcPictureRecord& r : records) r.number -= static_cast<i32>(first);
  return nullptr;
}

void remove_statistics_file(const char* name) {
  StatisticsHeader header;
  header.version = 0;
  File file(std::fopen(name, "rb"));
  if (!file || std::fread(&header, 1, kHeader, file.get()) != kHeader || header != StatisticsHeader{}) return;
  // Closed before the removal, as some platforms refuse to delete an open file.
  file.reset();
  std::remove(name);
}

}  // namespace h264

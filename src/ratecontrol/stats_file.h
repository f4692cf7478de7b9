// The two-pass statistics: a header of 8 bytes and one RcPictureRecord for each coded picture, in coding
// order, little-endian. They travel in a file, or in memory blocks that the host lends.
#pragma once

#include <cstdio>
#include <memory>

#include "records/rate.h"
#include "runtime/host.h"
#include "settings/enc_settings.h"

namespace h264 {

struct StatisticsHeader {
  char magic[4] = {'A', 'V', 'C', 'S'};
  i16 version = 7;
  i16 record_size = sizeof(RcPictureRecord);

  bool operator==(const StatisticsHeader&) const = default;
};
static_assert(sizeof(StatisticsHeader) == 8);

// Hands out the records of one session. The file opens with the first one.
class StatisticsWriter {
 public:
  void Open(const EncSettings& settings, const SettingsLinks& links);
  // Returns null, or why the file is given up with this record. The block goes on.
  const char* Write(const RcPictureRecord& record);

 private:
  struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  char name_[1024] = "";
  std::unique_ptr<std::FILE, CloseFile> file_;
  u8* block_ = nullptr;  // takes the latest record; before the first one, the header
  u32* block_size_ = nullptr;
  bool started_ = false;
  i32 last_number_ = -1;
};

// Reads what the settings name: the host's block, else the file; all records, or the range asked for, whose
// picture numbers then count from its start.
// Returns null, or why there are none: damaged statistics aren't used in part.
const char* load_statistics(const EncSettings& settings, const SettingsLinks& links,
                            HostVector<RcPictureRecord>& records);

// Removes the file when it begins with a statistics header; any other file stays.
void remove_statistics_file(const char* name);

}  // namespace h264

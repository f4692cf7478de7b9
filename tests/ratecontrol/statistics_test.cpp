/*
 * Checks how statistics are loaded, removed and recorded, with files of known bytes and with whole
 * modelled sessions. The fixture owns one temporary file: Content() makes its bytes, Store()
 * writes them, and Load() reads them back under the current settings_ and links_. The last two
 * tests let run_model write the file, then read it back or feed it to a second pass.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "ratecontrol/stats_file.h"
#include "ratecontrol/stream_model_support.h"

namespace h264 {
namespace {

class Statistics : public testing::Test {
 protected:
  Statistics() {
    // The process id keeps test processes that run side by side from sharing a file.
    name_ = testing::TempDir() + "statistics" + std::to_string(getpid()) + ".log";
    std::strcpy(settings_.StatFile, name_.c_str());
  }
  ~Statistics() override { std::filesystem::remove(name_); }

  // A header and five plausible records.
  static std::string Content() {
    const StatisticsHeader header;
    std::string bytes(reinterpret_cast<const char*>(&header), sizeof header);
    for (int i = 0; i < 5; ++i) {
      RcPictureRecord r;
      r.type = i % 4, r.qp = 20 + i, r.number = i, r.duration = 2, r.next_gop_time = 2,
      r.residual_bits = 1000;
      bytes.append(reinterpret_cast<const char*>(&r), sizeof r);
    }
    return bytes;
  }
  void Store(const std::string& bytes) { std::ofstream(name_, std::ios::binary) << bytes; }
  // Returns the number of records loaded, 0 after a refusal. It also checks that a reason comes
  // exactly when no records do, and that numbering starts at 0 whichever record of the file was
  // first.
  size_t Load() {
    HostVector<RcPictureRecord> records;
    const char* reason = load_statistics(settings_, links_, records);
    EXPECT_EQ(reason == nullptr, !records.empty());
    if (!records.empty()) {
      first_qp_ = records[0].qp;
      EXPECT_EQ(records[0].number, 0);
    }
    return records.size();
  }

  EncSettings settings_{};
  SettingsLinks links_;
  std::string name_;
  i32 first_qp_ = 0;
};

TEST_F(Statistics, RefuseWhatIsDamaged) {
  EXPECT_EQ(Load(), 0u);  // no file
  const std::string good = Content();
  Store(good);
  EXPECT_EQ(Load(), 5u);
  // The header takes 8 bytes and a record 68, so 75 and 77 lie one byte to either side of a file
  // with a single record.
  for (const size_t size : {size_t{0}, size_t{8}, size_t{75}, size_t{77}, good.size() - 1}) {
    Store(good.substr(0, size));
    EXPECT_EQ(Load(), 0u) << size << " bytes";
  }
  struct {
    size_t word;  // of the second record; the header's words count before 0
    i32 value;
  } const damages[] = {{0, 4},   {0, -1},  {4, 53},  {4, -1},  {5, -15}, {7, -2},
                       {10, -1}, {11, -1}, {12, -1}, {13, -1}, {15, -1}};
  for (const auto& d : damages) {
    std::string bad = good;
    std::memcpy(&bad[8 + 68 + 4 * d.word], &d.value, 4);
    Store(bad);
    EXPECT_EQ(Load(), 0u) << "word " << d.word << " is " << d.value;
  }
  for (const size_t at : {0, 4, 6}) {  // magic, version, record size
    std::string bad = good;
    ++bad[at];
    Store(bad);
    EXPECT_EQ(Load(), 0u) << "header byte " << at;
  }
}

TEST_F(Statistics, LoadTheRangeAskedForFromFileOrMemory) {
  const std::string content = Content();
  Store(content);
  for (const bool memory : {false, true}) {
    // Of records 0 to 4, those from 2 on are three, though ten are asked for; the first has qp 20
    // + 2 = 22. Starting at 5 leaves none.
    settings_.StatFirstRecord = 2, settings_.StatRecordCount = 10;
    EXPECT_EQ(Load(), 3u);
    EXPECT_EQ(first_qp_, 22);
    settings_.StatRecordCount = 1;
    EXPECT_EQ(Load(), 1u);
    settings_.StatFirstRecord = 5;
    EXPECT_EQ(Load(), 0u);
    if (memory) break;
    // With the file gone, the second round can take its records from the buffer alone.
    std::filesystem::remove(name_);
    links_.stat_in_buffer = reinterpret_cast<const u8*>(content.data());
    settings_.StatInSize = static_cast<i32>(content.size());
  }
}

TEST_F(Statistics, RemoveOnlyTheirOwnFile) {
  // The name alone doesn't get a file removed: its content must be recognised, and these four
  // letters followed by prose are not enough.
  Store("AVCS, but a letter to somebody");
  remove_statistics_file(name_.c_str());
  EXPECT_TRUE(std::filesystem::exists(name_));
  Store(Content());
  remove_statistics_file(name_.c_str());
  EXPECT_FALSE(std::filesystem::exists(name_));
}

// The writing controller alone writes, once for each picture, in coding order; the host's block takes the
// same bytes. A damaged file then starts a first pass, which leaves a sound one.
TEST_F(Statistics, RecordOneSession) {
  u8 block[1024];
  u32 size = 0;
  links_.stat_out_buffer = block;
  links_.stat_out_count = &size;
  Store("no statistics");
  ModelCase c;
  c.in_flight = 3;
  c.tune = [&](EncSettings& s) {
    s.RCMode = static_cast<i32>(RateMode::Vbr);
    s.AvgBitrate = s.CpbSize = s.HssRate = 4000000;
    s.Pass = 2;
    s.UpdateStatFile = 1;
    std::strcpy(s.StatFile, name_.c_str());
  };
  const ModelResult r = run_model(c, make_frames(40, 12, 2), links_);
  EXPECT_EQ(std::filesystem::file_size(name_), 8 + 68 * 40u);
  // The count ends at one record, without the header, not at the 2728 bytes of the file.
  EXPECT_EQ(size, 68u);
  HostVector<RcPictureRecord> records;
  ASSERT_EQ(load_statistics(settings_, links_, records), nullptr);
  for (size_t i = 0; i < records.size(); ++i) {
    EXPECT_EQ(records[i].qp, r.pictures[i].qp);
    EXPECT_EQ(records[i].residual_bits + records[i].header_bits + records[i].other_bits, r.pictures[i].bits);
  }
}

// More pictures than the first pass had: the rest is coded as in one pass, without a jump.
TEST_F(Statistics, EndBeforeTheStream) {
  const std::vector<ModelFrame> frames = make_frames(300, 25, 2);
  for (const RateMode mode : {RateMode::Vbr, RateMode::Cbr}) {
    ModelCase c;
    int pass = 1;
    // `pass` is captured by reference, so the same case runs as a second pass once the variable is
    // 2.
    c.tune = [&](EncSettings& s) {
      s.RCMode = static_cast<i32>(mode);
      s.AvgBitrate = s.CpbSize = s.HssRate = 4000000;
      s.Pass = pass;
      s.UpdateStatFile = pass == 1;
      std::strcpy(s.StatFile, name_.c_str());
    };
    run_model(c, {frames.begin(), frames.begin() + 150});
    pass = 2;
    const ModelResult r = run_model(c, frames);
    EXPECT_NEAR(r.bit_rate, 4000000, 130000);
    EXPECT_EQ(r.buffer_faults(), "");
    // A group has 25 pictures, so i - 25 is the same place in the group before. The range spans
    // picture 150, where the records run out.
    for (size_t i = 100; i < 200; ++i) EXPECT_NEAR(r.pictures[i].qp, r.pictures[i - 25].qp, 4) << i;
  }
}

}  // namespace
}  // namespace h264

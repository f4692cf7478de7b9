/*
 * Plays both users of the input queue: the calling thread draws frames and puts them in, while a
 * second thread takes them out, notes them and gives them back in the order it got them. Settings
 * and thread count must be set before Init, which builds the pool and opens the queue. The second
 * thread writes the notes without a lock, so they are read after StopEncoder has joined it. A
 * later StartEncoder adds to the same notes.
 */
#include "pipeline/inque_support.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <thread>

namespace h264 {

Scene moving_texture(int seed) {
  return [seed](int frame, int x, int y) {
    const double u = x + 2 * frame + 31 * seed, v = y + frame;
    // The two waves add at most 50 and 30 to the middle value, so samples stay within 48 and 208
    // and aren't clipped.
    return 128 + static_cast<int>(50 * std::sin(u / (3 + seed % 5)) * std::cos(v / (5 + seed % 3)) +
                                  30 * std::sin((u + v) / 2));
  };
}

InputRun::InputRun() {
  EncSettings& s = coding.settings;
  s.EnableSCD = s.AdaptiveB = s.BFramesCount = s.BFramesReference = s.PyramidCoding = s.LeadingBFrames = 0;
  s.GopFlag = s.WeightedPred = s.WeightedBiPred = 0;
  s.MaxIntraPeriod = 100;
  s.MinIntraPeriod = 1;
  s.IDRPeriod = 1;
  s.DetachThreads = 1;
  s.Buffering = s.EncodingBuffering = 0;
  s.SearchPattern = 16;
}

void InputRun::Init(int pictures_in_flight) {
  coding.settings.NumThreads = threads;
  coding.derive();
  pool_ = std::make_unique<SharedThreadPool>(CExtAllacator(), threads == 1 ? -2 : threads, 1);
  u16 weights[64];
  std::fill(std::begin(weights), std::end(weights), u16{13107});
  // ASSERT_EQ leaves the function without a value, which is why Init returns void.
  ASSERT_EQ(0, queue.Init(coding.context, fill_queue_config(coding.context, pictures_in_flight, weights), 0,
                          pool_.get(), printers));
}

// Chroma planes take every second position of the scene in both directions, so a picture has 4096
// + 2 * 1024 = 6144 samples. The buffer is shared by successive calls, so only one thread may put
// frames in.
int InputRun::Put(int frame, const std::function<void(FrameDescriptor&)>& edit) {
  picture_.clear();
  for (int plane = 0; plane < 3; ++plane)
    for (int y = 0; y < kClipHeight >> (plane > 0); ++y)
      for (int x = 0; x < kClipWidth >> (plane > 0); ++x)
        picture_.push_back(
            static_cast<u8>(std::clamp(scene(frame, x << (plane > 0), y << (plane > 0)), 0, 255)));
  FrameDescriptor d;
  d.width = kClipWidth;
  d.height = kClipHeight;
  d.fourcc = fourcc("I420");
  d.single_buffer = 1;
  d.plane[0] = picture_.data();
  // Comes last so that a test can override what is set above.
  if (edit) edit(d);
  return queue.PutFrame(d);
}

void InputRun::Note(const SourceFrameData& frame, const std::vector<LookaheadEntry>& following) {
  const FrameInfo& i = frame.info;
  // The order of the tests matters: an IDR picture must be caught before its decision is looked
  // at, and a P frame before the reference flag would call it R.
  const std::string type = i.idr             ? "I"
                           : i.decision == 0 ? "K"
                           : i.decision == 1 ? "P"
                           : i.reference     ? "R"
                                             : "B";
  order += type + std::to_string(i.frame_counter) + " ";
  const FieldAnalysisRecord& r = *frame.analysis;
  const SourcePicture& p = frame.picture;
  details += type;
  for (const i64 value :
       {i64{i.number}, i64{i.frame_counter}, i64{i.level}, i64{i.presentation_time}, i64{r.decode_time},
        i64{r.kind}, i64{r.output_delay}, i64{p.complexity}, i64{p.intra_cost}, i64{p.static_mb_count},
        p.mean_activity, i64{p.grain_estimate}, i64{frame.group_end}})
    details += " " + std::to_string(value);
  for (const LookaheadEntry& e : following)
    details += " /" + std::to_string(e.type) + " " + std::to_string(e.complexity);
  details += "\n";
}

void InputRun::Encode(int in_flight, const std::function<void(SourceFrameData&)>& work) {
  std::vector<LookaheadEntry> following;
  std::deque<SourceFrameData*> coding_now;
  const auto give_back = [&] {
    queue.ReturnFrame(coding_now.front());
    coding_now.pop_front();
  };
  while (!stop_) {
    SourceFrameData* frame = queue.GetFrame(following);
    // Nothing is ready, so the held frames go back at once; otherwise a host that drains the queue
    // could wait for them without end.
    if (!frame) {
      while (!coding_now.empty()) give_back();
      std::this_thread::yield();
      continue;
    }
    Note(*frame, following);
    if (work) work(*frame);
    coding_now.push_back(frame);
    // With `in_flight` at 1 a frame goes back right after its work; with 2 the first one stays
    // until the second has been worked on.
    if (static_cast<int>(coding_now.size()) == in_flight) give_back();
  }
  while (!coding_now.empty()) give_back();
}

void InputRun::StartEncoder(int in_flight, std::function<void(SourceFrameData&)> work) {
  // StopEncoder leaves this set, so without the reset a restarted encoder would quit at once.
  stop_ = false;
  encoder_ = std::thread([=, this] { Encode(in_flight, work); });
}

void InputRun::StopEncoder() {
  // Set before the abort, so that the encoder finds it when GetFrame returns, and before the join,
  // which would otherwise never end.
  stop_ = true;
  queue.Abort();
  encoder_.join();
}

void InputRun::Run(int frames, int in_flight) {
  StartEncoder(in_flight);
  for (int i = 0; i < frames; ++i) EXPECT_EQ(0, Put(i));
  queue.Drain();
  StopEncoder();
}

}  // namespace h264

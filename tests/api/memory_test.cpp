// A host whose memory runs out, at any one allocation of a session.
#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <cstdlib>
#include <new>
#include <random>

#include "api/host_support.h"
#include "h264outvideo/formats.h"

namespace {

using test_host::Bytes;
using test_host::Clip;
using test_host::Host;

// Calls since the last reset, and blocks that were given out and not yet returned. They are atomic
// because the library's own threads allocate too.
std::atomic<int> g_calls{0}, g_live{0};
// Zero switches this off, since g_calls is at least 1 when the two are compared.
std::atomic<int> g_failing{0};     // the number of the call that gets nothing
std::atomic<bool> g_gone{false};   // no call gets anything
// Zero switches this off as well: the count is lowered before the comparison, so it goes on to -1,
// -2 and so on. Other threads have their own and can't use it up.
thread_local int t_countdown = 0;  // to this thread's call that gets nothing

// What the library takes with `new`, past the host's allocator.
std::atomic<int> g_news_of_others{0};   // by threads that aren't the test's
thread_local bool t_is_test = false;    // set where that matters
thread_local int t_news_countdown = 0;  // to this thread's `new` that gets nothing

void* limited_malloc(size_t size) {
  // Each call is counted, also one that gets nothing. The countdown comes last, so it moves only
  // when the first two conditions let the call pass.
  if (++g_calls == g_failing || g_gone || --t_countdown == 0) return nullptr;
  void* block = std::malloc(size);
  std::memset(block, 0xA5, size);  // nobody may count on zeroes
  ++g_live;
  return block;
}
// Lowers the count for whatever pointer it gets, so a balance of zero also tells that nothing was
// freed twice or without need.
void counted_free(void* block) {
  --g_live;
  std::free(block);
}
void* limited_resources(const char* name) {
  if (!std::strcmp(name, "malloc")) return reinterpret_cast<void*>(&limited_malloc);
  if (!std::strcmp(name, "free")) return reinterpret_cast<void*>(&counted_free);
  return test_host::resources()(name);
}

// What a session may do when memory fails: either it complains, or its stream is the same as that
// of an undisturbed one.
struct Outcome {
  bool complaint = false;  // by a result or by a message
  Bytes stream;
};

// A bit of everything: previews, user data, quality measures, a restart and a change of settings.
Outcome run_session(const OutVideoSettings& settings, const OutVideoSettings& later) {
  const Clip clip{64, 48};
  Outcome outcome;
  // Drops the messages of earlier sessions, or the check at the end would take them for complaints
  // of this one.
  test_host::take_messages();
  Host host(settings, clip, limited_resources);
  // A complaint stays once it is made, however well the later calls go. The session runs on after
  // it, so the steps behind a failure are tested too.
  const auto expect_success = [&](bool success) { outcome.complaint |= !success; };
  expect_success(host.encoder);
  if (!host.encoder) return outcome;
  expect_success(host.init() == 0);

  // The samples of all previews go into this one buffer. Nobody compares them here.
  Bytes text(40, 'x'), source(clip.frame(0).size());
  UserDataRecord user_data{2, uint32_t(text.size()), text.data(), 0, nullptr, 0, 0};
  for (int i = 0; i < 7; ++i) {
    PreviewFrame preview = test_host::preview_frame(clip, source.data());
    // The words stand in the order of the flags: first the preview, then the user data.
    expect_success(
        host.put(H264_FRAME_SOURCE_PREVIEW | H264_FRAME_USER_DATA,
                 {reinterpret_cast<uintptr_t>(&preview), reinterpret_cast<uintptr_t>(&user_data)}) == 0);
    // The restart falls behind the third picture and the new settings behind the fifth, so both
    // hit a session that is under way and has pictures after them.
    if (i == 2) expect_success(host.flush(true) == 0);
    if (i == 4) expect_success(h264OutVideoUpdateSettings(host.encoder, &later) == 0);
    expect_success(host.flush() == 0);  // the preview frame goes
  }
  expect_success(host.done() == 0);
  expect_success(test_host::take_messages().empty());
  outcome.stream = std::move(host.sink.stream);
  return outcome;
}

TEST(Memory, MayRunOutAtAnyAllocation) {
  const test_host::Fields fields = {{"num_threads", 2},
                                    {"num_parallel_pics", 2},
                                    {"slice_arg", 2},
                                    {"calc_quality", 3},
                                    {"me_weighted_p_mode", 1}};
  test_host::Fields changes = fields;
  changes.emplace_back("quant_pI", 40);
  changes.emplace_back("quant_pP", 41);
  const OutVideoSettings settings = test_host::make_settings(5, Clip{64, 48}, fields);
  const OutVideoSettings later = test_host::make_settings(5, Clip{64, 48}, changes);

  g_failing = 0;
  g_calls = 0;
  // The first pass has no failure. It gives the stream to compare with and the number of
  // allocations to go through.
  const Outcome whole = run_session(settings, later);
  EXPECT_FALSE(whole.complaint);
  // Makes sure that the comparisons below have a real stream to hold on to.
  ASSERT_GT(whole.stream.size(), 1000u);
  EXPECT_EQ(g_live, 0);
  // Copied, because the rounds below set the counter back.
  const int calls = g_calls;
  for (int n = 1; n <= calls; ++n) {
    g_calls = 0;
    g_failing = n;
    const Outcome outcome = run_session(settings, later);
    EXPECT_TRUE(outcome.complaint || outcome.stream == whole.stream)
        << "a silent failure at allocation " << n;
    // Stops at the first loss: the count isn't reset between rounds, so one lost block would make
    // all later rounds fail too.
    ASSERT_EQ(g_live, 0) << "lost memory after a failure at allocation " << n;
  }
  RecordProperty("allocations", calls);
  std::printf("%d allocations\n", calls);
}

// Noise outgrows the writers. A unit that was cut short must not count as small and be coded again in
// silence.
TEST(Memory, MissingForAUnitIsNotHiddenByCodingItAgain) {
  const Clip clip{96, 128};
  OutVideoSettings settings = test_host::make_settings(5, clip, {{"num_threads", 1}});
  // A constant rate with a small buffer is what makes the encoder code a picture again when it
  // comes out too large.
  const test_host::Fields constant_rate = {
      {"bit_rate_mode", 0}, {"hrd_maintain", 1},           {"bit_rate", 2e6},       {"max_bit_rate", 2e6},
      {"level_id", 41},     {"bit_rate_buffer_size", 6e4}, {"vbv_buffer_units", 0}, {"hrd_preview", 0}};
  for (const auto& [name, value] : constant_rate) test_host::set_field(settings, name, value);
  for (auto& size : settings.max_frame_size) size = 70000;
  const auto run = [&](int failing) {
    Host host(settings, clip, limited_resources);
    host.with_recon = false;
    EXPECT_EQ(host.init(), 0);
    // Counts from here, after the start of the session. With 0 it names a call that is already
    // past, and since the counter only grows, nothing fails.
    g_failing = g_calls + failing;
    Outcome outcome;
    // Starts from the same seed in each run, so all runs code the same noise and their streams can
    // be compared.
    std::minstd_rand random;
    Bytes picture = clip.frame(0);
    for (int i = 0; i < 4; ++i) {
      // Pictures 0 and 2 are nearly flat, with samples from 60 to 62. Pictures 1 and 3 are noise
      // from 60 to 179 and far larger.
      for (uint8_t& sample : picture) sample = static_cast<uint8_t>(60 + random() % (i % 2 ? 120 : 3));
      outcome.complaint |= h264OutVideoPutFrame(host.encoder, picture.data(), clip.stride(), clip.width,
                                                clip.height, clip.fourcc(), 0, nullptr) != 0;
    }
    outcome.complaint |= host.done() != 0;
    // Only the results of the calls count as a complaint here; the messages are thrown away.
    test_host::take_messages();
    outcome.stream = std::move(host.sink.stream);
    return outcome;
  };
  g_failing = 0;
  const Outcome whole = run(0);
  ASSERT_FALSE(whole.complaint);
  for (int n = 1;; ++n) {
    const Outcome outcome = run(n);
    EXPECT_TRUE(outcome.complaint || outcome.stream == whole.stream)
        << "a silent failure at allocation " << n;
    // If the number was never reached, this run failed nowhere and all allocations have had their
    // turn. The exchange switches the failure off for the reference to g_calls and for whatever
    // follows.
    if (g_failing.exchange(0) > g_calls) break;
  }
}

TEST(Memory, MayBeGoneOnceTheSessionRuns) {
  const Clip clip{64, 48};
  test_host::take_messages();
  Host host(test_host::make_settings(5, clip, {{"reordering_delay", 3}, {"num_threads", 2}}), clip,
            limited_resources);
  ASSERT_EQ(host.init(), 0);
  host.put_frames(5);
  g_gone = true;
  host.with_recon = false;
  int accepted = 5;
  // Pictures may be refused from now on. The count holds those that the library took, with the
  // five from before.
  for (int i = 0; i < 200; ++i) accepted += host.put() == 0;
  g_gone = false;
  const bool complete = host.done() == 0;
  // Each accepted picture makes a unit, and the end of the sequence one more. The result of the
  // last call must say whether that is so, in both directions.
  EXPECT_EQ(host.sink.units.size() == size_t(accepted) + 1, complete) << "a stream with holes is no success";
  // Either the session gets along with the memory that it holds, takes all 205 pictures and ends
  // well, or it must have said something.
  EXPECT_TRUE((accepted == 205 && complete) || !test_host::take_messages().empty());
}

// A picture of a new shape needs a plan, each of whose allocations fails in turn.
TEST(Memory, MissingForAConversionCostsOnlyItsPicture) {
  using Messages = std::vector<std::string>;
  constexpr uint32_t kBgra = H264_FOURCC('B', 'G', 'R', 'A');
  const Clip clip{64, 48};
  g_failing = 0;
  Host host(test_host::make_settings(5, clip, {{"num_threads", 3}}), clip, limited_resources);
  ASSERT_EQ(host.init(), 0);
  test_host::take_messages();
  Bytes picture(4 * 100 * 48, 90);
  int refused = 0;
  for (;; ++refused) {
    // Set anew in each round, to 1, 2, 3 and so on. It counts only this thread's calls, so the
    // workers can't shift which allocation fails.
    t_countdown = refused + 1;
    if (h264OutVideoPutFrame(host.encoder, picture.data(), 4 * 100, 100, 48, kBgra, 0, nullptr) == 0) break;
    ASSERT_EQ(test_host::take_messages(), Messages{"H.264/AVC Error: failed to attach video data."});
  }
  t_countdown = 0;
  // Without this the test would also pass if the conversion took no memory through the host at
  // all.
  EXPECT_GT(refused, 20);
  EXPECT_EQ(host.done(), 0);
  // One picture and the end of the sequence: none of the refused pictures left a unit behind, nor
  // do the statistics count them as received.
  ASSERT_EQ(host.sink.units.size(), 2u);
  EXPECT_EQ(host.sink.units[0].get<AuxStatisticsInfo>(H264_AUX_STATISTICS).frames_received, 1u);
}

// Both previews need a buffer and a plan, the second one tables too. They come marked by an earlier fill.
TEST(Memory, MissingForAPreviewLeavesItUnmarked) {
  constexpr uint32_t kWidth = 24, kHeight = 16;
  constexpr uint32_t kCodes[2] = {H264_FOURCC('R', 'G', 'B', '3'), H264_FOURCC('X', 'Y', 'Z', 8)};
  const Clip clip{16, 16};
  g_failing = 0;
  Host host(test_host::make_settings(5, clip, {{"num_threads", 1}}), clip, limited_resources);
  ASSERT_EQ(host.init(), 0);
  host.with_recon = false;
  host.put_frames(1);  // all that a picture without previews needs is there now
  ASSERT_EQ(host.flush(), 0);
  test_host::take_messages();

  Bytes picture = clip.frame(0);
  Bytes shown[2];
  int n = 0;
  do {
    Bytes samples[2];
    PreviewFrame previews[2];
    uintptr_t words[2];
    for (int i : {0, 1}) {
      samples[i].resize(3 * kWidth * kHeight);
      // The mark is set beforehand, so the library must clear it when a preview fails. Leaving it
      // alone isn't enough.
      previews[i] = {kWidth,       kHeight, kCodes[i], H264_PREVIEW_FILLED, {samples[i].data()},
                     {3 * kWidth}, nullptr};
      words[i] = reinterpret_cast<uintptr_t>(&previews[i]);
    }
    // Moves the failure one allocation further in each round, counted from just before the picture
    // is put.
    g_failing = g_calls + ++n;
    // A preview that can't be made mustn't cost the picture itself, so the call has to succeed in
    // all rounds.
    ASSERT_EQ(h264OutVideoPutFrame(host.encoder, picture.data(), 0, clip.width, clip.height, clip.fourcc(),
                                   H264_FRAME_SOURCE_PREVIEW | H264_FRAME_RECON_PREVIEW, words),
              0);
    ASSERT_EQ(host.flush(), 0);
    size_t unfilled = 0;
    for (int i : {0, 1}) {
      unfilled += !previews[i].flags;
      if (!previews[i].flags) continue;
      // The first preview that gets through sets the pattern for the later rounds, which put the
      // same picture. A preview that is marked but only partly filled would differ from it.
      if (shown[i].empty()) shown[i] = samples[i];
      ASSERT_TRUE(samples[i] == shown[i]) << "allocation " << n;
    }
    // One message for each preview that is missing, and none for the others. A single failed
    // allocation may cost one of the two at most.
    ASSERT_EQ(test_host::take_messages().size(), unfilled) << "allocation " << n;
    ASSERT_LE(unfilled, 1u) << "allocation " << n;
  } while (g_calls >= g_failing);
  g_failing = 0;
  EXPECT_GT(n, 20);
  EXPECT_EQ(host.done(), 0);
}

// Noise after flat pictures needs more room than there is.
TEST(Memory, MissingForAPictureFailsTheSession) {
  const Clip clip{352, 288};
  Host host(test_host::make_settings(5, clip, {{"quant_pI", 0}, {"quant_pP", 0}, {"quant_pB", 0}}), clip,
            limited_resources);
  host.with_recon = false;
  ASSERT_EQ(host.init(), 0);
  Bytes picture(clip.frame(0).size(), 128);
  const auto put = [&] {
    return h264OutVideoPutFrame(host.encoder, picture.data(), clip.stride(), clip.width, clip.height,
                                clip.fourcc(), 0, nullptr);
  };
  // Flat pictures need few bits even at the finest quantiser, so the session settles with little
  // room for its output before memory goes.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(put(), 0);
  EXPECT_EQ(host.flush(), 0);
  test_host::take_messages();
  g_gone = true;
  for (uint8_t& sample : picture) sample = static_cast<uint8_t>(std::rand());
  // The results are left open: a picture may be refused at once or be lost later, while it is
  // coded.
  for (int i = 0; i < 10; ++i) put();
  EXPECT_EQ(host.flush(), 0);
  g_gone = false;
  // The flush before still succeeds, and it is the end of the session that must report the loss,
  // even though memory is back by then.
  EXPECT_EQ(host.done(), 1);
  // Five flat pictures, ten of noise and the end of the sequence would make 16 units.
  EXPECT_LT(host.sink.units.size(), 16u);
  EXPECT_FALSE(test_host::take_messages().empty());
}

// Drops the stream. The library's threads call it, so it takes no memory either.
constexpr OutputStreamFunctions kNoStream = {
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    [](OutputStream*) { return 0; },
    [](OutputStream*, uint32_t, uint32_t, void*, uint32_t) { return 0; }};

// On the library's own threads nobody could catch a `new` that fails.
TEST(Memory, OfARunningSessionIsTheHosts) {
  const Clip clip{.width = 64, .height = 48, .rate = 5};
  OutVideoSettings settings = test_host::preset_settings(5, clip);
  // Without look-ahead the higher frame rate below would need no further frames, and the test
  // would show nothing.
  ASSERT_GT(settings.encoding_buffering, 0);
  settings.num_threads = settings.num_parallel_pics = 3;
  Host host(settings, clip);
  OutputStream stream{&kNoStream};
  ASSERT_EQ(h264OutVideoInit(host.encoder, &stream, 0, nullptr), 0);
  // Takes this thread out of the count, so only the `new` of other threads is seen. The count is
  // cleared after the start of the session, which may still use `new`.
  t_is_test = true;
  g_news_of_others = 0;
  host.put_frames(20);
  settings.frame_rate = 10;  // look-ahead keeps its seconds: it has more frames from the next sequence on
  EXPECT_EQ(h264OutVideoChkSettings(test_host::resources(), &settings, 0), 0);
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &settings), 0);
  EXPECT_EQ(host.flush(true), 0);
  host.put_frames(40);
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(g_news_of_others, 0);
}

TEST(Memory, MayRunOutForThreadsAndTexts) {
  const Clip clip{64, 48};
  const OutVideoSettings settings = test_host::make_settings(5, clip, {{"num_threads", 2}});
  Bytes picture = clip.frame(0);
  OutputStream stream{&kNoStream};
  int refused_sessions = 0;
  const auto run = [&] {
    EncoderHandle* encoder = h264OutVideoNew(limited_resources, &settings);
    const int result = encoder ? h264OutVideoInit(encoder, &stream, 0, nullptr) : 1;
    // Counts the rounds in which the encoder was made but its session was refused with 6, the
    // result for a thread that can't be started.
    refused_sessions += encoder && result == 6;
    if (result == 0) {
      h264OutVideoPutFrame(encoder, picture.data(), 0, clip.width, clip.height, clip.fourcc(), 0, nullptr);
      h264OutVideoFlush(encoder, 1);
      h264OutVideoDone(encoder, 0);
    }
    h264OutVideoFree(encoder);
    EXPECT_EQ(g_live, 0);
  };
  g_failing = 0;
  // In the last round the countdown stays above zero, because the session needed fewer than n
  // calls of `new`: with four calls, n = 5 leaves 1. A countdown that struck ends at zero or
  // below, and the loop goes on.
  for (int n = 1; t_news_countdown <= 0; ++n) {
    SCOPED_TRACE(n);
    // Armed after the trace, whose own text may use `new`.
    t_news_countdown = n;
    run();
  }
  t_news_countdown = 0;
  EXPECT_GE(refused_sessions, 3) << "the loop and two workers have a thread each";

  // No thread finds room for such a stack.
  pthread_attr_t usual, huge;
  // The usual attributes are kept to be put back at the end, as the default holds for the whole
  // process and a later test couldn't start a thread.
  ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
  ASSERT_EQ(pthread_attr_init(&huge), 0);
  // 2 to the power of 47 bytes are 128 TiB, more than a process can map, so starting any thread
  // with the default attributes fails.
  ASSERT_EQ(pthread_attr_setstacksize(&huge, size_t{1} << 47), 0);
  ASSERT_EQ(pthread_setattr_default_np(&huge), 0);
  refused_sessions = 0;
  run();
  EXPECT_EQ(refused_sessions, 1);
  EXPECT_EQ(pthread_setattr_default_np(&usual), 0);
}

}  // namespace

// The linker leads every `new` of this program here.
extern "C" void* __real__Znwm(size_t size);
// With the linker's wrap option, calls of _Znwm, the mangled name of operator new(size_t), come
// here, and the __real_ name leads to the usual one. Both counters belong to the calling thread,
// so a failure strikes only the thread that asked for it. It throws before anything is allocated,
// so nothing is lost.
extern "C" void* __wrap__Znwm(size_t size) {
  if (!t_is_test) ++g_news_of_others;
  if (--t_news_countdown == 0) throw std::bad_alloc();
  return __real__Znwm(size);
}

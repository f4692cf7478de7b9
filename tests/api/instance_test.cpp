// Instances: how they begin and end, what they report, and that they don't meet.
#include <gtest/gtest.h>
#include <unistd.h>

#include <clocale>
#include <cmath>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <regex>
#include <thread>
#include <utility>

#include "api/host_support.h"
#include "referee/stream_reader.h"
#include "runtime/module.h"

namespace {

using test_host::Bytes;
using test_host::Clip;
using test_host::Host;

// Gathers the text of both callbacks below. They only append, so a test that reads it clears it
// before it makes its host.
std::string g_notes;

// Adds one formatted message without a line end. The buffer bounds it: of a message longer than
// 511 characters the rest is dropped, and the text still ends properly.
void note(const char* format, va_list args) {
  char text[512];
  std::vsnprintf(text, sizeof text, format, args);
  g_notes += text;
}
void take_note(const char* format, ...) {
  va_list args;
  va_start(args, format);
  note(format, args);
  va_end(args);
  g_notes += "\n";
}
// The life of the instance; finer levels tell of each picture.
void take_debug_note(void* instance, int level, const char* format, ...) {
  if (level > 1) return;
  va_list args;
  va_start(args, format);
  note(format, args);
  va_end(args);
  // A message that comes without an instance gets a different ending, so a lost handle shows up
  // where a test compares whole lines.
  g_notes += instance ? "\n" : " of nobody\n";
}
// Swaps the two printing functions and leaves every other name to the shared test resources. The
// casts hide the signatures from the compiler, so the functions above must take exactly the
// arguments that the library passes.
void* noting_resources(const char* name) {
  if (!std::strcmp(name, "inf_printf")) return reinterpret_cast<void*>(&take_note);
  if (!std::strcmp(name, "dbg_printf")) return reinterpret_cast<void*>(&take_debug_note);
  return test_host::resources()(name);
}

// Pools the squared errors of one region over all frames before it takes the logarithm, which
// isn't the mean of the values per frame. The region begins at `from` within each frame and has
// `size` samples. An error of 1 in each sample gives 10 * log10(65025), about 48.13 dB; equal
// inputs give infinity. The bytes of b must reach as far as those of a.
double psnr(const Bytes& a, const Bytes& b, size_t frame, size_t from, size_t size) {
  double error = 0, count = 0;
  for (size_t start = from; start < a.size(); start += frame)
    for (size_t i = start; i < start + size; ++i, ++count) error += (a[i] - b[i]) * (a[i] - b[i]);
  return 10 * std::log10(count * 255 * 255 / error);
}

TEST(Instance, ReportsItsSession) {
  const Clip clip{176, 144};
  // The report below hangs on these settings: with no B frames in the session, its row for them
  // reads NA.
  const OutVideoSettings settings = test_host::make_settings(5, clip,
                                                             {{"calc_quality", 3},
                                                              {"cpu_opt", 1},
                                                              {"reordering_delay", 1},
                                                              {"b_slice_reference", 0},
                                                              {"b_slice_pyramid", 0},
                                                              {"adaptive_b_frames", 0}});
  g_notes.clear();
  Host host(settings, clip, noting_resources);
  ASSERT_EQ(host.init(), 0);
  host.put_frames(10);
  ASSERT_EQ(host.done(), 0);

  const std::string line = "\n" + std::string(80, '-') + "\n";
  // Numbers change with the machine and the time, so each becomes one mark, along with the blanks
  // before it and any parts joined by a dot or colon: "   0:01.25" turns into "#". A minus sign
  // stays, which is why the expected text has "-#:-#".
  const std::string text = std::regex_replace(g_notes, std::regex(" *[0-9]+([.:][0-9]+)*"), "#");
  EXPECT_EQ(text,
            "Creating Tarnwell (Keystone) H.#/AVC video encoder ...\n  Version:#\n"
            "H.#/AVC: Creating new encoder instance ...\n  Platform: Linux#bit (Plain-C)\n"
            "H.#/AVC: Initializing encoder instance ...\nH.#/AVC: Finishing encoding session ...\n" +
                line +
                "  H.# Encoding Done.\n  Format:     H.# High Generic Preset High@#,#x#@#p -#:-#\n"
                "  Chroma:#\n  Bitdepth:# bit\n" +
                line +
                "  Bits/pic:   avg =#\n  Bits/sec:   avg =#\n"
                "  PSNR (dp):  overall =#,   y =#,   u =#,   v =#\n"
                "  SSIM:       overall =#,   y =#,   u =#,   v =#\n" +
                line +
                "\n  I frames:       QP avg =#   QP min =#   QP max =#\n"
                "  P frames:       QP avg =#   QP min =#   QP max =#\n"
                "  B frames:       QP avg = NA       QP min = NA   QP max = NA\n"
                "All frames:       QP avg =#   QP min =#   QP max =#\n" +
                line + "\n  Total size:# bytes (# KB)\n  Total time:#, time per frame:# (#) seconds\n" +
                line +
                "  Frames (incoming/encoding):#/#\n  Speed  (incoming/encoding):#/#(#) fps\n"
                "  Load   (average):#\n" +
                line);

  // The mask hides all values, so this checks the one that can be known exactly. The end of the
  // sequence takes 5 bytes, a start code of four and a header of one, and the reported total
  // leaves them out.
  EXPECT_NE(g_notes.find(std::to_string(host.sink.stream.size() - 5) + " bytes"), std::string::npos)
      << "without the end of the sequence";
}

// Eight frames, by the time that they are shown.
TEST(Instance, ReportsItsRate) {
  struct Case {
    const char* field;
    int value;
    double later_frame_rate;  // of the second half
    double seconds;
  };
  // The seconds are written as frame times. Pulldown 1 stretches eight frames to ten frame times
  // and pulldown 7 to sixteen. The last case has four frames at 30 and four at 15 a second: 0.133
  // + 0.267 = 0.4 seconds.
  for (const Case& c :
       {Case{"interlace_mode", 1, 30, 8 / 30.0}, Case{"video_pulldown_flag", 1, 30, 10 / 30.0},
        Case{"video_pulldown_flag", 7, 30, 16 / 30.0},
        Case{"video_pulldown_flag", 0, 15, 4 / 30.0 + 4 / 15.0}}) {
    SCOPED_TRACE(testing::Message() << c.field << " " << c.value << ", " << c.later_frame_rate);
    Clip clip{352, 300};
    clip.rate = 30;
    g_notes.clear();
    Host host(test_host::make_settings(5, clip, {{c.field, c.value}}), clip, noting_resources);
    ASSERT_EQ(host.init(), 0);
    host.put_frames(4);
    clip.rate = c.later_frame_rate;
    const OutVideoSettings later = test_host::make_settings(5, clip, {{c.field, c.value}});
    ASSERT_EQ(host.flush(), 0);
    ASSERT_EQ(h264OutVideoUpdateSettings(host.encoder, &later), 0);
    host.put_frames(4);
    ASSERT_EQ(host.done(), 0);
    // Reads the number behind the first place where the label stands, or gives 0 if it isn't
    // there. stod skips the blanks in front and stops at the first character that can't belong to
    // the number.
    const auto noted = [](const char* label) {
      const size_t at = g_notes.find(label);
      return at == std::string::npos ? 0 : std::stod(g_notes.substr(at + std::strlen(label)));
    };
    // The average must come from the time on display and not from the count of frames. With 1000
    // bytes in 8 / 30 seconds it is 30000 bits a second. The tolerance of 1 leaves room for the
    // rounding in the printed rate.
    EXPECT_NEAR(noted("Bits/sec:   avg ="), noted("Total size:") * 8 / c.seconds, 1);
  }
}

// Against the pictures themselves, coded as frames and as fields.
TEST(Instance, MeasuresItsQuality) {
  // The value is the interlace mode, and further down also the first row, the extra row step and
  // the shift that halves a picture.
  for (int structure : {0, 1}) {
    SCOPED_TRACE(structure);
    const Clip clip{352, 300};
    Host host(test_host::make_settings(5, clip,
                                       {{"calc_quality", 3},
                                        {"interlace_mode", structure},
                                        {"reordering_delay", 1},
                                        {"b_slice_reference", 0},
                                        {"b_slice_pyramid", 0},
                                        {"adaptive_b_frames", 0}}),
              clip);
    ASSERT_EQ(host.init(), 0);
    constexpr int kFrames = 4;
    host.put_frames(kFrames);
    ASSERT_EQ(host.done(), 0);
    Bytes source;
    for (int i = 0; i < kFrames; ++i) {
      const Bytes frame = clip.frame(i);
      source.insert(source.end(), frame.begin(), frame.end());
    }
    const Bytes recon = host.recon();
    // In samples: luma is 352 * 300 = 105600, a frame with its two quarter-size chroma planes
    // 158400, and the last of the four frames begins at 475200. This holds for 8 bits and 4:2:0
    // only.
    const size_t luma = clip.width * clip.height, frame = luma * 3 / 2, last = (kFrames - 1) * frame;
    const auto& units = host.sink.units;
    const auto one = units[0].get<AuxStatisticsInfo>(H264_AUX_STATISTICS);
    // Indices 0 to 2 are the planes and 3 is all of them together. After the first unit the
    // session has seen a single picture, so both kinds of figures must agree.
    for (int plane = 0; plane < 4; ++plane)
      EXPECT_EQ(one.psnr_overall[plane], one.psnr_picture[plane]) << "of a single picture, or field";
    // The last unit holds the end of the sequence, so the last picture is the one before it. Its
    // overall figures take in the whole session.
    const auto s = units[units.size() - 2].get<AuxStatisticsInfo>(H264_AUX_STATISTICS);
    EXPECT_NEAR(s.psnr_overall[0], psnr(source, recon, frame, 0, luma), 1e-6);
    EXPECT_NEAR(s.psnr_overall[1], psnr(source, recon, frame, luma, luma / 4), 1e-6);
    EXPECT_NEAR(s.psnr_overall[2], psnr(source, recon, frame, luma * 5 / 4, luma / 4), 1e-6);
    EXPECT_NEAR(s.psnr_overall[3], psnr(source, recon, frame, 0, frame), 1e-6);

    // The last picture: a frame, or the lower field.
    const auto picture = [&](const Bytes& frames) {
      Bytes rows;
      for (int y = structure; y < clip.height; y += 1 + structure) {
        const auto row = frames.begin() + last + y * clip.width;
        rows.insert(rows.end(), row, row + clip.width);
      }
      return rows;
    };
    // The rows are at most one luma plane long, so with that as the frame size psnr makes a single
    // round: over 105600 samples for a frame, 52800 for a field.
    EXPECT_NEAR(s.psnr_picture[0], psnr(picture(source), picture(recon), luma, 0, luma >> structure), 1e-6);
  }
}

// A host's locale may have a decimal comma. Machines may lack such a locale, so this makes one.
void take_decimal_comma() {
  // The process number keeps test programs that run at the same time out of each other's folder.
  const std::string folder = testing::TempDir() + "locale" + std::to_string(getpid());
  std::filesystem::create_directory(folder);
  std::ofstream(folder + "/characters") << "CHARMAP\nEND CHARMAP\n";
  std::ofstream(folder + "/numbers") << "LC_NUMERIC\ndecimal_point \",\"\nEND LC_NUMERIC\n";
  // It returns 1 all the same: it misses the rest of a locale.
  const std::string make = "localedef -c --quiet -f ./characters -i ./numbers ./comma";
  // Only a shell that couldn't be started counts as an error here, since the exit status of
  // localedef says nothing useful. Whether the locale came out right shows when it is set.
  EXPECT_NE(std::system(("cd '" + folder + "' && " + make).c_str()), -1);
  // The C library looks for "comma" in this folder. It needs the variable and the files only while
  // setlocale loads the locale, so both can go right afterwards.
  setenv("LOCPATH", folder.c_str(), 1);
  EXPECT_TRUE(std::setlocale(LC_NUMERIC, "comma"));
  unsetenv("LOCPATH");
  std::filesystem::remove_all(folder);
}

// The configuration module stands beside the library, which is this program here.
TEST(Instance, DescribesItsSettingsInTheStream) {
  const std::string module = h264::module_folder() + "tw_avcsettings.so";
  const std::string built = h264::module_folder() + "../tw_avcsettings.so";
  // Without the built module the link made below would lead nowhere, and the failure would look
  // like one of the library.
  ASSERT_EQ(access(built.c_str(), R_OK), 0) << "the module isn't built";
  take_decimal_comma();
  Clip clip;
  // A rate with a fraction, because a decimal comma would show in it as "12,5".
  clip.rate = 12.5;
  // Encodes three frames and returns the settings text of the first unit, or nothing if it has
  // none. SEI message 5 is unregistered user data, whose first 16 bytes are an identifier and not
  // text.
  const auto described = [&](int expected_warnings) {
    OutVideoSettings settings = test_host::make_settings(5, clip, {});
    settings.write_settings_info = 1;
    const test_host::Result result = test_host::encode(settings, clip, 3, false);
    EXPECT_EQ(result.errors.size(), size_t(expected_warnings));
    const auto units = referee::read_stream(result.stream);
    EXPECT_EQ(units[1].find_sei(5), nullptr) << "once is enough";
    const referee::SeiMessage* message = units[0].find_sei(5);
    return message ? std::string(message->payload.begin() + 16, message->payload.end()) : "";
  };
  // An earlier run that broke off may have left the link. The result doesn't matter, as it usually
  // isn't there.
  unlink(module.c_str());
  EXPECT_EQ(described(1), "") << "without the module";
  // A relative target counts from the folder of the link and not from the working directory, so
  // this names the same file as `built`. The sessions above ran without the module, so a load that
  // failed once mustn't be remembered.
  ASSERT_EQ(symlink("../tw_avcsettings.so", module.c_str()), 0);
  const std::string text = described(0);
  EXPECT_NE(text.find("size=128x96 rate=12.5 "), std::string::npos) << text;
  // The locale belongs to the whole process, and other tests here read numbers with stod, which
  // follows it.
  std::setlocale(LC_NUMERIC, "C");

  // Every IDR picture tells the settings that it has, however far the host is ahead. A session with a
  // constant quantiser keeps it, and a group of two pictures has room for one B picture.
  const auto with_quantiser = [&](int qp) {
    OutVideoSettings s =
        test_host::make_settings(5, clip, {{"quant_pI", qp}, {"idr_interval", 2}, {"buffering", 2}});
    s.write_settings_info = 2;
    if (qp > 20) s.bit_rate_mode = 3;
    return s;
  };
  const OutVideoSettings settings[] = {with_quantiser(20), with_quantiser(30), with_quantiser(40)};
  Host host(settings[0], clip);
  for (int session = 0; session < 2; ++session) {
    ASSERT_EQ(host.init(), 0);
    for (const OutVideoSettings& s : settings) {
      if (host.frames_put()) {
        EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &s), 0);
      }
      // Two frames fill one group, as idr_interval is 2, so the settings of each round get an IDR
      // picture of their own.
      host.put_frames(2);
    }
    EXPECT_EQ(host.done(), 0);
  }
  int described_pictures = 0;
  for (const referee::AccessUnit& unit : referee::read_stream(host.sink.stream))
    if (const referee::SeiMessage* message = unit.find_sei(5)) {
      const std::string found(message->payload.begin() + 16, message->payload.end());
      // The text is held against the slice in the same unit. An encoder that wrote the newest
      // settings instead of those of the picture would fail here.
      EXPECT_NE(found.find("qp=" + std::to_string(unit.slices[0].qp())), std::string::npos) << found;
      EXPECT_NE(found.find("mode=1 "), std::string::npos) << found;
      EXPECT_NE(found.find("reorder=2 "), std::string::npos) << found;
      ++described_pictures;
    }
  // Two sessions with three groups each, and one IDR picture in each group.
  EXPECT_EQ(described_pictures, 6);

  // An update that finds no memory, for itself or for its text, leaves this session and the next one as they
  // were. Before the first frame it makes the whole session anew: one allocation in a while will do.
  for (const int frames : {0, 1})
    for (int failing = 1;; failing += frames ? 1 : failing) {
      // Behind one frame the failing allocation goes 1, 2, 3 and so on. Before the first frame it
      // doubles, 1, 2, 4, 8, which only samples the many allocations of a new session.
      SCOPED_TRACE(testing::Message() << "allocation " << failing << " behind " << frames << " frames");
      Host poor_host(settings[0], clip, test_host::scarce_resources);
      ASSERT_EQ(poor_host.init(), 0);
      poor_host.put_frames(frames);
      // Set as late as this, so that the count begins with the update and not with the start of
      // the session.
      test_host::failing_allocation = failing;
      const int result = h264OutVideoUpdateSettings(poor_host.encoder, &settings[1]);
      // A count that is left over means that the update got all its memory, so the loop has tried
      // enough. The exchange also clears it, or a later call would fail.
      if (std::exchange(test_host::failing_allocation, 0)) break;  // it needs fewer
      EXPECT_EQ(result, 1);
      // Brings the session to one frame in both cases, so that two sessions make two units.
      poor_host.put_frames(1 - frames);
      EXPECT_EQ(poor_host.done() | poor_host.init(), 0);
      poor_host.put_frames(1);
      EXPECT_EQ(poor_host.done(), 0);
      const std::vector<referee::AccessUnit> units = referee::read_stream(poor_host.sink.stream);
      ASSERT_EQ(units.size(), 2u);
      for (const referee::AccessUnit& unit : units) {
        const referee::SeiMessage* message = unit.find_sei(5);
        ASSERT_TRUE(message);
        const std::string found(message->payload.begin() + 16, message->payload.end());
        EXPECT_NE(found.find("qp=20"), std::string::npos) << found;
        EXPECT_EQ(unit.slices[0].qp(), 20);
      }
    }
  unlink(module.c_str());
}

TEST(Instance, AnswersQuestions) {
  EXPECT_EQ(h264OutVideoGetMaxBitrate(), 0);
  EXPECT_EQ(h264OutVideoGetAPIExt(2), nullptr);
  const auto info = reinterpret_cast<ProductInfoFunction>(h264OutVideoGetAPIExt(1));
  ASSERT_TRUE(info);
  char text[64] = {};
  EXPECT_EQ(info(4, text), 0);
  EXPECT_STREQ(text, "10.5.18.6517");
  EXPECT_EQ(info(6, text), 1);
  EXPECT_EQ(info(1, nullptr), 1);
  // Null handles get an answer and no crash: -1 for a state, 1 for a failed call, and nothing at
  // all from the one that frees.
  EXPECT_EQ(h264OutVideoGetVBVState(nullptr), -1);
  EXPECT_EQ(h264OutVideoDone(nullptr, 0), 1);
  h264OutVideoFree(nullptr);

  // A session that never was can be ended, too.
  Host host(test_host::make_settings(5, Clip{}, {}), Clip{});
  EXPECT_EQ(host.done(), 0);
}

TEST(Instance, RefusesImpossibleSettings) {
  OutVideoSettings settings = test_host::make_settings(5, Clip{}, {});
  // A profile is an index in these settings. The matrix test knows 0 to 5, so 99 has no meaning.
  settings.profile_id = 99;
  // Takes away what earlier tests left, so that the messages checked below can only come from this
  // refusal.
  test_host::take_messages();
  g_notes.clear();
  EXPECT_EQ(h264OutVideoNew(noting_resources, &settings), nullptr);
  EXPECT_FALSE(test_host::take_messages().empty());
  // The caller gets no handle that it could free, so the encoder must take itself down. The notes
  // show that it does, right after the failed check.
  EXPECT_NE(
      g_notes.find("H.264/AVC: \t \t check settings failed.\nH.264/AVC: Destroying encoder instance ...\n"),
      std::string::npos)
      << g_notes;
  EXPECT_EQ(h264OutVideoNew(test_host::resources(), nullptr), nullptr);
}

// Different formats side by side, each driven by its own thread.
TEST(Instance, DoesNotDisturbOthers) {
  struct Job {
    int preset;
    Clip clip;
    test_host::Fields fields;
    OutVideoSettings settings{};
    Bytes alone{}, together{};
  };
  // The jobs differ in depth, chroma, structure, threads and rate control, so anything that the
  // instances shared by mistake would have different values to mix up.
  Job jobs[] = {{5, Clip{128, 96}, {{"num_threads", 2}}},
                {6, Clip{96, 64, 10}, {{"cpu_opt", 1}, {"num_threads", 1}}},
                {7, Clip{64, 80, 8, true}, {{"cpu_opt", 5}, {"num_threads", 3}}},
                {5, Clip{352, 300}, {{"interlace_mode", 2}, {"num_threads", 2}}},
                {5, Clip{128, 96}, {{"bit_rate_mode", 2}, {"bit_rate", 200000}, {"max_bit_rate", 400000}}}};
  // Runs on plain threads and leaves the results of the calls alone: a step that fails shows as an
  // empty stream in the first pass or as a difference in the second.
  const auto code = [](const Job& job) {
    Host host(job.settings, job.clip);
    host.with_recon = false;
    host.init();
    for (int i = 0; i < 12; ++i) host.put();
    host.done();
    return host.sink.stream;
  };
  for (Job& job : jobs) {
    job.settings = test_host::make_settings(job.preset, job.clip, job.fields);
    job.alone = code(job);
    EXPECT_FALSE(job.alone.empty());
  }
  std::vector<std::thread> threads;
  // Each thread writes only to its own element of the array, which outlives them all because they
  // are joined below.
  for (Job& job : jobs) threads.emplace_back([&] { job.together = code(job); });
  for (std::thread& t : threads) t.join();
  // Compared inside EXPECT_TRUE, so that a difference prints the number of the job and not two
  // whole streams.
  for (const Job& job : jobs) EXPECT_TRUE(job.alone == job.together) << "job " << &job - jobs;
}

}  // namespace

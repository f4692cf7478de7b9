// What a host can say with a frame, and what it gets back for it.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>

#include "api/host_support.h"
#include "referee/referee.h"
#include "referee/stream_reader.h"

namespace {

using referee::AccessUnit;
using test_host::Bytes;
using test_host::Clip;
using test_host::Host;

constexpr int kHigh = 5;

// Display numbers of the IDR and of the other I pictures.
struct KeyPictures {
  std::vector<int> idr, other;
};
// Pairs unit i of the parsed stream with unit i of the sink, so both must come in the same order
// and the sink needs a unit for every access unit. The display number is taken from the sink's
// picture record, since the place in the stream only gives the coding order.
KeyPictures key_pictures(const Host& host) {
  KeyPictures keys;
  const std::vector<AccessUnit> units = referee::read_stream(host.sink.stream);
  for (size_t i = 0; i < units.size(); ++i) {
    if (units[i].slices[0].kind() != referee::kSliceKindI) continue;
    const int frame = host.sink.units[i].get<AuxPictureInfo>(H264_AUX_PICTURE).frame_number;
    (units[i].slices[0].idr ? keys.idr : keys.other).push_back(frame);
  }
  return keys;
}

TEST(Frames, BecomeKeyPicturesOnDemand) {
  const Clip clip;
  // 60 is more than the 30 frames put, so the IDR interval by itself asks for none after frame 0.
  Host host(
      test_host::make_settings(
          kHigh, clip,
          {{"reordering_delay", 3}, {"idr_interval", 60}, {"idr_frequency", 5}, {"min_idr_interval", 1}}),
      clip);
  const ChapterEntry chapters[] = {
      {17, H264_CHAPTER_SECOND_CODE}, {9, 0}, {23, H264_CHAPTER_SCENE_CUT}, {H264_CHAPTERS_END, 0}};
  ASSERT_EQ(host.init(H264_INIT_CHAPTERS, {reinterpret_cast<uintptr_t>(chapters)}), 0);
  // Every accepted frame is followed by a refused one. If those counted, input 5 would get display
  // number 10 and the chapters would hit other pictures.
  for (int i = 0; i < 30; ++i) {
    EXPECT_EQ(host.put(i == 5 ? H264_FRAME_FORCE_KEY_PICTURE : 0), 0);
    // One whose rows don't fit its stride is refused, and doesn't count.
    EXPECT_EQ(h264OutVideoPutFrame(host.encoder, clip.frame(0).data(), clip.stride() / 2, clip.width,
                                   clip.height, clip.fourcc(), 0, nullptr),
              1);
  }
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(referee::check(host.sink.stream, host.recon()), "");
  const KeyPictures keys = key_pictures(host);
  EXPECT_EQ(keys.idr, (std::vector<int>{0, 5, 17}));
  EXPECT_EQ(keys.other, (std::vector<int>{9, 23}));
}

void expect_user_data(int scene_detection) {
  const Clip clip;
  Host host(test_host::make_settings(
                kHigh, clip, {{"reordering_delay", 3}, {"idr_interval", 8}, {"vcsd_mode", scene_detection}}),
            clip);
  ASSERT_EQ(host.init(), 0);
  // For the next IDR picture, which may be this one; a later list replaces one that waits.
  const std::set<int> key_of{0, 1, 3, 9, 16};
  // Maps an IDR frame to the last byte of the list it carries, with an IDR picture every 8 frames.
  // Lists 1 and 3 both wait for frame 8 and 3 wins; list 9 waits for frame 16, but that frame
  // brings its own.
  const std::map<int, int> expected_keys{{0, 0}, {8, 3}, {16, 16}};
  std::map<int, int> keys;
  for (int i = 0; i < 20; ++i) {
    // Lent for the call alone.
    Bytes text(16 + 4, uint8_t('a' + i)), key_text{0xB5, 0, 0x31, uint8_t(i)};
    // An unregistered SEI message begins with a 16-byte UUID, so 20 bytes leave 4 of text. Here
    // all of them hold the frame's letter, from 'a' for 0 to 't' for 19.
    UserDataRecord own{2, uint32_t(text.size()), text.data(), 0, nullptr, 0, 0};
    UserDataRecord key{1, uint32_t(key_text.size()), key_text.data(), 0, nullptr, 0, 0};
    const bool with_key = key_of.contains(i);
    std::vector<uintptr_t> words{reinterpret_cast<uintptr_t>(&own)};
    // The word for the IDR list goes before the word for the frame's own list when both options
    // are set.
    if (with_key) words.insert(words.begin(), reinterpret_cast<uintptr_t>(&key));
    EXPECT_EQ(host.put(H264_FRAME_USER_DATA | (with_key ? H264_FRAME_IDR_USER_DATA : 0), words), 0);
    // An encoder that read the text after the call would find zeroes, and the payload comparison
    // below would fail.
    std::fill(text.begin(), text.end(), 0);
  }
  EXPECT_EQ(host.done(), 0);
  const std::vector<AccessUnit> units = referee::read_stream(host.sink.stream);
  ASSERT_EQ(units.size(), 20u);
  for (size_t i = 0; i < units.size(); ++i) {
    // Units come in coding order, which may differ from the order of input, so the expected letter
    // is derived from the frame number and not from i.
    const int frame = host.sink.units[i].get<AuxPictureInfo>(H264_AUX_PICTURE).frame_number;
    const referee::SeiMessage* own = units[i].find_sei(5);
    ASSERT_TRUE(own) << "unit " << i;
    EXPECT_EQ(own->payload, Bytes(20, uint8_t('a' + frame)));
    // A message on a frame that should have none is recorded too, and then fails the comparison of
    // the maps.
    if (const referee::SeiMessage* key = units[i].find_sei(4)) keys[frame] = key->payload.back();
  }
  EXPECT_EQ(keys, expected_keys);
}

TEST(Frames, CarryUserData) {
  for (const int scene_detection : {0, 1}) {
    SCOPED_TRACE(scene_detection);
    expect_user_data(scene_detection);
  }
}

// The list is handed over with frame 3, just before the flush. Whether the flush finishes or
// aborts the waiting frames, the list has to turn up on the last IDR picture, and once only.
TEST(Frames, KeepUserDataForTheIdrPictureBehindAFlush) {
  const Clip clip{64, 48};
  for (const int scene_detection : {0, 1})
    for (const bool abort : {false, true}) {
      SCOPED_TRACE(testing::Message() << scene_detection << abort);
      Host host(test_host::make_settings(kHigh, clip, {{"vcsd_mode", scene_detection}}), clip);
      ASSERT_EQ(host.init(), 0);
      host.put_frames(3);
      uint8_t text[] = {0xB5, 0, 0x31, 7};
      UserDataRecord key{1, sizeof text, text, 0, nullptr, 0, 0};
      EXPECT_EQ(host.put(H264_FRAME_IDR_USER_DATA, {reinterpret_cast<uintptr_t>(&key)}), 0);
      EXPECT_EQ(host.flush(abort), 0);
      host.put_frames(2);
      EXPECT_EQ(host.done(), 0);
      std::vector<bool> carried;
      for (const AccessUnit& unit : referee::read_stream(host.sink.stream))
        if (unit.slices[0].idr) carried.push_back(unit.find_sei(4));
      ASSERT_FALSE(carried.empty());
      EXPECT_TRUE(carried.back());
      EXPECT_EQ(std::count(carried.begin(), carried.end(), true), 1);
    }
}

// Both previews of every frame, also of those coded as two fields, in the depth of the clip.
TEST(Frames, AreShownAsTheyCameAndAsTheyWereCoded) {
  // 150 by 86 and 352 by 300 don't divide into macroblocks of 16 by 16, so the coded picture is
  // larger than what the previews may show.
  for (const auto& [clip, structure] : {std::pair{Clip{150, 86}, 0}, std::pair{Clip{128, 96, 10, true}, 0},
                                        std::pair{Clip{352, 300}, 1}, std::pair{Clip{352, 300}, 2}}) {
    SCOPED_TRACE(testing::Message() << clip.width << " " << clip.depth << " " << structure);
    const int preset = clip.depth > 8 ? 7 : kHigh;
    Host host(
        test_host::make_settings(preset, clip, {{"interlace_mode", structure}, {"reordering_delay", 3}}),
        clip);
    ASSERT_EQ(host.init(), 0);
    constexpr int kFrames = 5;
    // Both vectors get their full size first: the encoder is lent addresses inside them, and
    // growth would move the elements.
    std::vector<Bytes> samples(kFrames, Bytes(clip.frame(0).size()));
    std::vector<PreviewFrame> previews(kFrames);
    static int completed;
    // The callback can't capture, so the count is static and has to be reset for each case.
    completed = 0;
    for (int i = 0; i < kFrames; ++i) {
      previews[i] = test_host::preview_frame(clip, samples[i].data());
      previews[i].complete = [](PreviewFrame* f) { completed += f->flags == H264_PREVIEW_FILLED; };
      // Host::put adds its own reconstruction preview behind this word, so each frame carries
      // both.
      EXPECT_EQ(host.put(H264_FRAME_SOURCE_PREVIEW, {reinterpret_cast<uintptr_t>(&previews[i])}), 0);
    }
    EXPECT_EQ(host.done(), 0);
    EXPECT_EQ(completed, kFrames);
    // The source preview must equal the input byte for byte; the reconstruction goes to the
    // referee together with the stream.
    for (int i = 0; i < kFrames; ++i) EXPECT_TRUE(samples[i] == clip.frame(i)) << "frame " << i;
    EXPECT_EQ(referee::check(host.sink.stream, host.recon()), "");
  }
}

TEST(Frames, AreNotShownWhereTheyDoNotFit) {
  const Clip clip{64, 48};
  Bytes samples(clip.frame(0).size());
  const PreviewFrame good = test_host::preview_frame(clip, samples.data());
  PreviewFrame small = good, narrow = good, torn = good, odd = good;
  small.height -= 16;
  narrow.width -= 16;
  torn.plane[2] = nullptr;
  odd.fourcc = 'N' | 'O' << 8 | 'N' << 16 | 'E' << 24;
  const std::vector<std::string> invalid{"Invalid preview frame."};
  const std::vector<std::string> no_room{
      "Target buffer is bigger than preview buffer. Check the sizes of preview frame."};
  const std::pair<PreviewFrame, std::vector<std::string>> cases[] = {
      {good, {}},
      {small, no_room},
      {narrow, no_room},
      {torn, invalid},
      {odd,
       {"H.264/AVC Warning: NONE color space of preview frame isn't supported for this chroma sampling and "
        "bit "
        "depth. Please use one of supported FourCCs. Preview will be disabled.",
        invalid[0]}}};
  for (auto [preview, messages] : cases) {
    Host host(test_host::make_settings(kHigh, clip, {}), clip);
    // Otherwise put would add a preview of its own in front of the one under test.
    host.with_recon = false;
    ASSERT_EQ(host.init(), 0);
    test_host::take_messages();
    preview.flags = 1 | H264_PREVIEW_FILLED;  // from an earlier use
    EXPECT_EQ(host.put(H264_FRAME_RECON_PREVIEW, {reinterpret_cast<uintptr_t>(&preview)}), 0);
    EXPECT_EQ(host.done(), 0);
    EXPECT_EQ(test_host::take_messages(), messages);
    // A refused preview loses the old filled flag but keeps the 1, so a host can't take stale
    // samples for a new picture.
    EXPECT_EQ(preview.flags, messages.empty() ? 1 | H264_PREVIEW_FILLED : 1);
    EXPECT_EQ(host.sink.units.size(), 2u);
  }
}

TEST(Frames, AreRefusedWhenTheyCannotBeRead) {
  const Clip clip;
  Host host(test_host::make_settings(kHigh, clip, {}), clip);
  ASSERT_EQ(host.init(), 0);
  Bytes picture = clip.frame(0);
  static int released;
  released = 0;
  const auto put = [&](uint32_t fourcc, uint8_t* y, uint8_t* u, uint8_t* v, int width, int height) {
    InputVideoFrame frame{};
    frame.plane[0] = {y, clip.width, width, height};
    frame.plane[1] = {u, clip.width / 2, 0, 0};
    frame.plane[2] = {v, clip.width / 2, 0, 0};
    frame.fourcc = fourcc;
    frame.release = [](InputVideoFrame*) { ++released; };
    const int result = h264OutVideoPutFrameV(host.encoder, &frame, 0, nullptr);
    // The size in the record has to be even after the call. The one-buffer case hands in 129 by
    // 97, so there the call itself must change it.
    EXPECT_EQ(frame.plane[0].width % 2 + frame.plane[0].height % 2, 0);
    return result;
  };
  uint8_t *y = picture.data(), *u = y + clip.width * clip.height, *v = u + clip.width * clip.height / 4;
  test_host::take_messages();
  EXPECT_EQ(put(clip.fourcc(), y, u, v, clip.width, clip.height), 0);
  EXPECT_EQ(put(clip.fourcc(), y, nullptr, nullptr, clip.width + 1, clip.height + 1), 0) << "one buffer";
  EXPECT_EQ(test_host::take_messages(), std::vector<std::string>());
  EXPECT_EQ(put('N' | 'O' << 8 | 'N' << 16 | 'E' << 24, y, u, v, clip.width, clip.height), 1);
  EXPECT_EQ(test_host::take_messages(),
            std::vector<std::string>{"H.264/AVC Error: NONE color space isn't supported"});
  EXPECT_EQ(put(clip.fourcc(), nullptr, u, v, clip.width, clip.height), 1);
  EXPECT_EQ(put(clip.fourcc(), y, u, nullptr, clip.width, clip.height), 1);
  EXPECT_EQ(put(clip.fourcc(), y, u, v, 0, 0), 1);
  // Six calls, four of them refused: a frame is released once whatever the result.
  EXPECT_EQ(released, 6);
  ReencodeSideInfo unknown{4, 3, 0, y, nullptr};
  EXPECT_EQ(host.put(H264_FRAME_SIDE_INFO, {reinterpret_cast<uintptr_t>(&unknown)}), 1);
  // The decoder module doesn't stand beside this program.
  ReencodeInputChunk chunk{0, 4, y};
  ReencodeSideInfo compressed{H264_SIDE_COMPRESSED, H264_REENCODE_TRANSRATE, 0, &chunk, nullptr};
  EXPECT_EQ(host.put(H264_FRAME_SIDE_INFO, {reinterpret_cast<uintptr_t>(&compressed)}), 1);
  EXPECT_EQ(put(clip.fourcc(), y, u, v, clip.width, clip.height), 0) << "the session goes on";
  EXPECT_EQ(host.done(), 0);
  const auto units = referee::read_stream(host.sink.stream);
  ASSERT_EQ(units.size(), 3u);
  EXPECT_EQ(units[2].sps().seq_parameter_set_id, 0) << "as h264OutVideoGetParSets gives it";
}

}  // namespace

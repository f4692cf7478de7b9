// A picture from the host: its options, its checks, and the description that the encoder gets.
#include <algorithm>
#include <cstdlib>
#include <tuple>
#include <utility>

#include "api/instance.h"
#include "convert/fourcc.h"
#include "pipeline/inque/user_data.h"

using namespace h264;

namespace {

// Everything that the option words of one frame say and that doesn't stay for the next.
struct FrameOptions {
  UserDataRecord* idr_user_data = nullptr;
  UserDataRecord* user_data = nullptr;
  i32 pic_struct = 0;
  ReencodeSideInfo* side_info = nullptr;
  // Filled only when the same frame also brings a preview word.
  DecodedPictureInfo* preview_picture = nullptr;
  // This is an option bit without a word of its own, so it holds even when the host passes no
  // words.
  bool force_key_picture = false;
};

// What the chapter list says about one frame; forced_kind picks the frame kind from distance and
// flags together.
struct ChapterLookup {
  i32 distance = -1;  // to the next scene cut ahead, 0 on an entry, -1 none
  u32 flags = 0;      // of the entry that was hit
  bool near = false;  // an entry lies closer than the shortest intra period
};

// The entries may stand in any order, as the smallest positive distance wins, and near looks at
// both sides of the frame. For frame 100 and a minimum of 12, a plain entry at 95 sets near; scene
// cuts at 250 and then 130 bring distance to 150 and then 30.
ChapterLookup lookup_chapter(const ChapterEntry* list, i64 frame, i32 minimum_distance) {
  ChapterLookup result;
  if (!list) return result;
  for (; list->frame != H264_CHAPTERS_END; ++list) {
    const i64 distance = i64{list->frame} - frame;
    if (std::abs(distance) < minimum_distance) result.near = true;
    // An exact hit ends the search, whether or not the entry is a scene cut. Only the second-code
    // bit is kept, so flags is either zero or not, which is all that forced_kind asks.
    if (distance == 0) {
      result.distance = 0;
      result.flags = list->flags & H264_CHAPTER_SECOND_CODE;
      return result;
    }
    // The start value -1 would win every comparison, hence the separate test for a negative
    // distance.
    if ((list->flags & H264_CHAPTER_SCENE_CUT) && distance > 0 &&
        (result.distance < 0 || distance < result.distance))
      result.distance = static_cast<i32>(std::min<i64>(distance, 0x7fffffff));
  }
  return result;
}

// Kept with the settings; the buffer model of a running session doesn't ask for it again.
void set_buffer_level(EncoderHandle& handle, i32 level) {
  EncSettings& s = handle.settings;
  // The host tells what is free, in percent or bits.
  const i64 whole = handle.fullness_units == 0 ? 100 : s.CpbSize;
  // With units of 0 a level of 30 becomes 100 - 30 = 70 percent full; with units of 1 it is
  // subtracted from CpbSize. Above 1 the level is stored as it comes. The difference is formed in
  // 64 bits and clamped, so an extreme level can't wrap around.
  s.CpbFullness = handle.fullness_units > 1
                      ? level
                      : static_cast<i32>(std::clamp<i64>(whole - level, INT32_MIN, INT32_MAX));
}

void check_preview(EncoderHandle& handle, const PreviewFrame* frame) {
  if (!frame || check_input_fourcc(frame->width, frame->height, frame->fourcc) == 0) return;
  handle.printers.wrn_printf(
      "H.264/AVC Warning: %s color space of preview frame isn't supported for this chroma sampling and "
      "bit depth. Please use one of supported FourCCs. Preview will be disabled.",
      fourcc_text(frame->fourcc).data());
}

// It hangs on the fourth record of the side information.
DecodedPictureInfo* find_preview_picture(const ReencodeSideInfo* info) {
  // A chain of fewer than four records leaves info null, which ends as no preview picture.
  for (int i = 0; info && i < 3; ++i) info = info->next;
  return info && (info->kind & H264_SIDE_PREVIEW_PICTURE) ? static_cast<DecodedPictureInfo*>(info->data)
                                                          : nullptr;
}

// The order of the words is the order of these lines.
FrameOptions read_options(EncoderHandle& handle, u32 options, const uintptr_t* words) {
  FrameOptions result;
  result.force_key_picture = options & H264_FRAME_FORCE_KEY_PICTURE;
  if (!words) return result;
  // Words stand without gaps: one is there only if its bit is set, and each hit moves on by one.
  // With just H264_FRAME_USER_DATA and H264_FRAME_TAG set, words[0] is the user data and words[1]
  // the tag. A take in the wrong place would shift all words behind it.
  const auto take = [&words, options](u32 bit, auto& out) {
    if (!(options & bit)) return false;
    out = (std::remove_reference_t<decltype(out)>)(*words++);
    return true;
  };

  // Previews, user information and the tag go straight into the handle and stay for later frames
  // until another word replaces them. A null pointer whose bit is set clears the old one.
  take(H264_FRAME_SOURCE_PREVIEW, handle.source_preview);
  if (take(H264_FRAME_RECON_PREVIEW, handle.recon_preview)) check_preview(handle, handle.recon_preview);
  take(H264_FRAME_IDR_USER_DATA, result.idr_user_data);
  take(H264_FRAME_USER_DATA, result.user_data);
  // This waits until both words have been consumed, so that dropping the user data doesn't shift
  // the words that follow.
  if (!writes_user_data(handle.settings)) result.idr_user_data = result.user_data = nullptr;
  if (const BufferLevel* level = nullptr; take(H264_FRAME_BUFFER_LEVEL, level) && level)
    set_buffer_level(handle, level->level);
  take(H264_FRAME_USER_INFO, handle.user_info);
  // The offset adds up over the frames: words of 2 and then 4 leave it 6 higher than before.
  if (const u32* fields = nullptr; take(H264_FRAME_FIELD_OFFSET, fields) && fields)
    handle.field_offset += *fields;
  if (const u32* code = nullptr; take(H264_FRAME_PIC_STRUCT, code) && code)
    result.pic_struct = *code <= 8 ? *code : 0;
  take(H264_FRAME_TAG, handle.frame_tag);
  take(H264_FRAME_SIDE_INFO, result.side_info);
  if (options & (H264_FRAME_SOURCE_PREVIEW | H264_FRAME_RECON_PREVIEW))
    result.preview_picture = find_preview_picture(result.side_info);
  return result;
}

// The two modes named here are cast as they are, so their constants must equal the InputRoad
// values. Other modes of compressed input become Transrate; an unknown kind becomes None, which
// check_side_info refuses.
InputRoad road_of(const ReencodeSideInfo* info) {
  if (!info) return InputRoad::Ordinary;
  if (info->kind == H264_SIDE_PRECODED) return InputRoad::Precoded;
  if (info->kind != H264_SIDE_COMPRESSED) return InputRoad::None;
  const bool known = info->mode == H264_REENCODE_PASS_THROUGH || info->mode == H264_REENCODE_EXTRACT_SEI;
  return known ? static_cast<InputRoad>(info->mode) : InputRoad::Transrate;
}

// Pre-coded units and compressed input come in place of a picture.
bool has_picture(InputRoad road) { return road == InputRoad::Ordinary || road == InputRoad::ExtractSei; }
// ExtractSei belongs here and to the compressed roads too: put_frame first hands over its chunk
// and then queues its picture.
bool uses_queue(InputRoad road) { return has_picture(road) || road == InputRoad::Precoded; }
// This holds for None as well, but check_side_info turns that road away before it asks.
bool is_compressed(InputRoad road) { return road != InputRoad::Ordinary && road != InputRoad::Precoded; }

// Plane 0 alone is one contiguous buffer; otherwise every plane of the format must be there.
bool has_all_planes(const InputVideoFrame& frame) {
  if (!frame.plane[0].data) return false;
  if (!frame.plane[1].data && !frame.plane[2].data && !frame.plane[3].data) return true;
  PlaneLayout layout;
  if (describe_frame_planes(frame.fourcc, frame.plane[0].width, frame.plane[0].height, frame.plane[0].stride,
                            layout) != 0)
    return true;  // the converter decides
  // Some further plane was given, so this isn't one buffer. A format of three planes fails here if
  // plane 2 is missing, while planes beyond plane_count don't matter.
  for (int i = 0; i < layout.plane_count; ++i)
    if (!frame.plane[i].data) return false;
  return true;
}

// The host's wish beats the chapter list. Only distance 0 means an entry on this very frame; -1
// and a cut still ahead both leave it a normal one.
FrameKind forced_kind(const FrameOptions& options, const ChapterLookup& chapter) {
  if (options.force_key_picture) return FrameKind::ForcedIdr;
  if (chapter.distance != 0) return FrameKind::Normal;
  return chapter.flags ? FrameKind::ChapterIdr : FrameKind::Chapter;
}

FrameDescriptor describe(EncoderHandle& handle, const InputVideoFrame& frame, const FrameOptions& options) {
  EncoderStatistics statistics;
  handle.encoder.GetStatistics(statistics);
  // The offsets count fields, two to a frame. Offsets of 0 and 6 with 10 frames received give 6 /
  // 2 + 10 = 13. This must be worked out before the frame is put, because putting it raises the
  // count.
  const i64 number = (handle.settings.PicNumOffset + handle.field_offset) / 2 + statistics.frames_received;
  const ChapterLookup chapter = lookup_chapter(handle.chapters, number, handle.settings.MinIntraPeriod);

  FrameDescriptor d;
  d.user_info = handle.user_info;
  d.user_info_size = handle.user_info ? sizeof(FrameUserInfo) : 0;
  const i32 chroma = handle.settings.ChromaFormat;
  // Whatever isn't 0, 2 or 3 goes on as 1, which is 4:2:0.
  d.chroma_format = chroma == 0 || chroma == 2 || chroma == 3 ? chroma : 1;
  d.forced_code = forced_kind(options, chapter);
  d.near_chapter = chapter.near;
  d.pic_struct = options.pic_struct;
  d.chapter_distance = chapter.distance;
  d.field_offset = handle.field_offset;
  d.preview_source = handle.source_preview;
  d.preview_recon = handle.recon_preview;
  d.idr_user_data = options.idr_user_data;
  d.frame_user_data = options.user_data;
  for (UserDataRecord* list : {d.idr_user_data, d.frame_user_data})
    if (list) list->flags = 1;  // lent for this call only
  d.host_word = handle.frame_tag;
  d.side_info = options.side_info;
  d.preview_picture = options.preview_picture;
  d.precoded = road_of(options.side_info) == InputRoad::Precoded;
  d.single_buffer = frame.plane[0].data && !frame.plane[1].data && !frame.plane[2].data;
  d.width = frame.plane[0].width;
  d.height = frame.plane[0].height;
  d.fourcc = frame.fourcc;
  for (int i = 0; i < 4; ++i) {
    d.plane[i] = frame.plane[i].data;
    d.stride[i] = frame.plane[i].stride;
  }
  return d;
}

// The old road delivers all that it has before the new one begins, and pictures of our own go on with a new
// sequence. Only pre-coded units line up behind ordinary pictures. False when the old road dropped a picture.
bool change_road(EncoderHandle& handle, InputRoad road) {
  // The new road is noted even when nothing has to be drained; put_frame sets the old one back if
  // compressed input can't be opened.
  const InputRoad old = std::exchange(handle.last_road, road);
  // Nothing has to leave first if the road stays, if no input has begun, or if pre-coded units
  // follow ordinary pictures through the same queue. The way back from pre-coded units to ordinary
  // pictures does flush.
  if (old == road || !handle.encoder.HasBegun() ||
      (old == InputRoad::Ordinary && road == InputRoad::Precoded))
    return true;
  handle.encoder.Flush();
  handle.flushed = true;
  const bool drained = handle.encoder.DrainCompressed();
  if (uses_queue(road)) {
    // Finish waits until the coding loop has ended, so the parameter set ids change while no
    // picture is in coding. Start then sets the loop going again for the new sequence.
    handle.encoder.Finish();
    handle.encoder.AdvanceParameterSetIds();
    handle.encoder.Start(handle.session.last_reference);
  }
  return drained;
}

// Asked only for roads that have a picture, since the others may come with empty planes.
bool check_picture(EncoderHandle& handle, const InputVideoFrame& frame) {
  if (check_input_fourcc(frame.plane[0].width, frame.plane[0].height, frame.fourcc) != 0) {
    handle.printers.err_printf("H.264/AVC Error: %s color space isn't supported",
                               fourcc_text(frame.fourcc).data());
    return false;
  }
  if (has_all_planes(frame)) return true;
  handle.printers.err_printf("H.264/AVC Error: failed to attach video data.");
  return false;
}

bool check_side_info(EncoderHandle& handle, const ReencodeSideInfo* info) {
  const InputRoad road = road_of(info);
  if (road == InputRoad::None) {
    handle.printers.err_printf("H.264/AVC Error: side information of kind %d isn't supported.", info->kind);
    return false;
  }
  if (road == InputRoad::Precoded && (!info->data || !info->size)) {
    handle.printers.err_printf("H.264/AVC Error: a pre-coded access unit has no data.");
    return false;
  }
  // Only compressed roads carry a chunk. A missing chunk or a length of 0 passes, a positive
  // length needs data, and a negative one ends in the error below.
  const auto* chunk = is_compressed(road) ? static_cast<const ReencodeInputChunk*>(info->data) : nullptr;
  if (!chunk || chunk->length == 0 || (chunk->length > 0 && chunk->data)) return true;
  handle.printers.err_printf(
      "H.264/AVC Error: a chunk of compressed input has a negative length or no data.");
  return false;
}

bool queue_frame(EncoderHandle& handle, const FrameDescriptor& frame) {
  const int result = handle.encoder.PutFrame(frame);
  if (result == 0) {
    // Cleared only when the frame is in, so a refused one leaves the flushed state alone.
    handle.flushed = false;
    return true;
  }
  static constexpr const char* kFormats[] = {"I400", "I420", "I422", "I444"};
  if (result == kFrameNotDescribed)
    handle.printers.err_printf("H.264/AVC Error: failed to convert %s to %dbit %s.",
                               fourcc_text(frame.fourcc).data(),
                               std::max(handle.settings.BitDepthLuma, handle.settings.BitDepthChroma),
                               kFormats[handle.settings.ChromaFormat & 3]);
  else
    handle.printers.err_printf("H.264/AVC Error: failed to attach video data.");
  return false;
}

// What the words of a frame set for the following ones too. A refused call leaves it as it was.
using KeptWords = std::tuple<PreviewFrame*, PreviewFrame*, const FrameUserInfo*, i64, i32>;

bool put_frame(EncoderHandle& handle, InputVideoFrame& frame, u32 option_bits, const uintptr_t* words) {
  // Odd sizes are rounded down before anything checks or describes them: 1921 becomes 1920.
  frame.plane[0].width &= ~1;
  frame.plane[0].height &= ~1;
  auto kept = std::tie(handle.source_preview, handle.recon_preview, handle.user_info, handle.field_offset,
                       handle.frame_tag);
  // kept refers to the fields in the handle and before holds their values, so the assignment in
  // refuse writes the old values back. The copy has to precede read_options, which already
  // overwrites these fields.
  const KeptWords before = kept;
  const auto refuse = [&] { return kept = before, false; };
  const FrameOptions options = read_options(handle, option_bits, words);
  const InputRoad road = road_of(options.side_info);
  if (!check_side_info(handle, options.side_info)) return refuse();
  if (has_picture(road) && !check_picture(handle, frame)) return refuse();
  const InputRoad old_road = handle.last_road;
  // A false result doesn't stop this frame. It is still passed on and its words stay in force, but
  // the call reports failure at the end.
  bool whole = change_road(handle, road);

  const FrameDescriptor descriptor = describe(handle, frame, options);
  if (is_compressed(road)) {
    // The cast needs the compressed InputRoad entries to have the same values as ReencodeMode.
    const auto mode = static_cast<ReencodeMode>(road);
    if (!handle.encoder.OpenCompressed(mode)) {
      handle.last_road = old_road;  // our own pictures go on with their parameter sets
      return refuse();
    }
    whole &= handle.encoder.PutCompressed(descriptor, mode);
  }
  if (uses_queue(road) && !queue_frame(handle, descriptor)) return refuse();
  return whole;
}

}  // namespace

extern "C" {

int32_t h264OutVideoPutFrameV(EncoderHandle* handle, InputVideoFrame* frame, uint32_t options,
                              const uintptr_t* words) {
  if (!handle || !frame || handle->encoder.GetState() != EncoderState::Ready) return 1;
  int result = 1;
  if (!handle->callback.ended() && handle->session.stream) {
    // An exception must not cross the C interface, so a failed allocation ends here as result 1.
    try {
      result = put_frame(*handle, *frame, options, words) ? 0 : 1;
    } catch (const std::bad_alloc&) {
      handle->printers.err_printf("H.264/AVC Error: failed to attach video data.");
    }
  }
  // Control gets here with a taken frame, a refused one and after a failed allocation, so the
  // host's buffer is released once in each case.
  if (frame->release) frame->release(frame);
  return result;
}

int32_t h264OutVideoPutFrame(EncoderHandle* handle, uint8_t* data, int32_t stride, uint32_t width,
                             uint32_t height, uint32_t fourcc, uint32_t options, const uintptr_t* words) {
  if (!handle) return 1;
  // Zeroed, so the other planes and release are null: has_all_planes takes the data as one
  // contiguous buffer, and no release is called.
  InputVideoFrame frame{};
  frame.plane[0] = {data, stride, static_cast<int32_t>(width), static_cast<int32_t>(height)};
  frame.fourcc = fourcc;
  frame.context = handle;
  return h264OutVideoPutFrameV(handle, &frame, options, words);
}

}  // extern "C"

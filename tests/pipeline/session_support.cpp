/*
 * Codes a list of drawn frames into one stream and collects the reconstructed pictures in display
 * order. FullCoding prepares the context, ListSource feeds the frames to the coding queue, and
 * run_session takes each picture through references, encoding, deblocking, writing and storage
 * before it fetches the next. That order matters, because later pictures predict from stored ones.
 * Failures come back as text in the result.
 */
#include "pipeline/session_support.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <map>

#include "analysis/denoise.h"
#include "analysis/mv_cost.h"
#include "pipeline/borders.h"
#include "pipeline/dpb.h"
#include "pipeline/enc_queue.h"
#include "pipeline/pipeline_support.h"
#include "referee/referee.h"
#include "syntax/headers/parameter_sets.h"

namespace h264 {
namespace {

// A context ready for coding.
struct FullCoding : TestCoding {
  explicit FullCoding(const SessionCase& c) : TestCoding(c.width, c.height) {
    EncSettings& s = settings;
    s.BFramesCount = 0;
    s.TransformType = 1;
    s.EnableIntra_16x16 = s.EnableInter_16x16 = 0x1f;  // every mode
    s.EnableIntra_8x8 = s.EnableInter_8x8 = s.EnableIntra_4x4 = s.EnableInter_4x4 = 0x3ff;
    s.Log2MaxFrameNum = s.Log2MaxPOC = 8;
    s.CalcQuality = 1;  // so that every reconstruction is filtered
    s.AlphaC0Offset = 2, s.BetaOffset = 1;
    s.NumThreads = c.threads;
    s.SearchPattern = 32;
    // The case has its say after the defaults and before derive(), so its changes reach the
    // derived parameters and the choice of bit depth.
    if (c.tune) c.tune(s);
    derive();
    CodingContext& coding = context;
    const int depth = coding.bit_depth;
    if (coding.deep()) {
      coding.intra16 = &kernel_table_intra<u16>(SimdTier::Portable, depth);
      coding.tq16 = &kernel_table_tq<u16>(SimdTier::Portable, depth);
    } else {
      coding.intra8 = &kernel_table_intra<u8>(SimdTier::Portable, depth);
      coding.tq8 = &kernel_table_tq<u8>(SimdTier::Portable, depth);
    }
    // The factor stays at its base up to a quantiser of 12 and then doubles every 3 steps: at 30
    // and 8 bits it is 2^6 * 11 = 704.
    for (int q = 0; q < 52; ++q)
      coding.rd_lambda[q] =
          static_cast<int>(std::pow(2.0, std::max(q - 12, 0) / 3.0) * (depth == 8 ? 11 : 110));
    for (auto& thresholds : coding.denoise_threshold) build_denoise_thresholds(thresholds, 0, depth);
    init_me_tables(coding.mv_cost, params.luma, 8191, s.SearchMode, coding.alloc);
  }
  // The motion tables were allocated through the context, which belongs to the base class and so
  // still exists here.
  ~FullCoding() { free_me_tables(context.mv_cost, context.alloc); }
};

// Frames of a moving pattern, in the coding order that the case names.
class ListSource : public FrameSource {
 public:
  // Works out display numbers from types in coding order. For "IPRBB", P finds three B frames
  // after it and becomes 4, R takes 2, and the plain B frames get 1 and 3, the second one stepping
  // over R.
  ListSource(const SessionCase& c, const FullCoding& coding) : case_(c), coding_(coding) {
    const std::string types = c.types;
    int last = 0, next_b = 0, offset = 0;
    for (size_t i = 0; i < types.size(); ++i) {
      auto frame = std::make_unique<Frame>();
      FrameInfo& info = frame->data.info;
      const char t = types[i];
      info.idr = t == 'I';
      info.decision = t == 'I' || t == 'K' ? kPictureI : t == 'P' ? kPictureP : kPictureB;
      info.reference = t != 'B';
      if (info.decision == kPictureB) {
        // The reference among the B frames is the second one in display order.
        const bool after_reference = reference_b_ == next_b;
        info.frame_counter = t == 'R' ? reference_b_ = next_b + 1 : next_b += after_reference;
        if (t == 'B') ++next_b;
      } else {
        size_t b = i + 1;
        while (b < types.size() && (types[b] == 'B' || types[b] == 'R')) ++b;
        // Must come before `last` moves on: the B frames that follow are shown right after the
        // previous anchor, not after this one.
        next_b = last + 1;
        reference_b_ = -1;
        info.frame_counter = last = i == 0 ? 0 : last + static_cast<int>(b - i);
        // Numbers restart from zero at an IDR picture, while another key frame goes on counting.
        if (info.idr) offset = last;
      }
      info.number = info.frame_counter - offset;
      info.duration = 2;
      frame->analysis.kind = static_cast<i32>(c.fade ? FrameKind::Fade : FrameKind::Normal);
      draw(*frame);
      frames_.push_back(std::move(frame));
    }
  }

  // The source keeps ownership; the pointer stays valid as long as the source lives. Null tells
  // the queue that the list is at its end.
  SourceFrameData* GetFrame(std::vector<LookaheadEntry>& following) override {
    following.clear();
    return next_ < frames_.size() ? &frames_[next_++]->data : nullptr;
  }
  void ReturnFrame(SourceFrameData*) override { ++returned; }
  int PendingCount() override { return static_cast<int>(frames_.size() - next_); }
  i32 LookaheadDepth() const override { return 0; }

  size_t returned = 0;

 private:
  // After draw(), `data` holds pointers to `analysis` and into `samples`, so a Frame must stay
  // where it is. The list therefore holds unique_ptrs, and its growth moves only those.
  struct Frame {
    SourceFrameData data;
    FieldAnalysisRecord analysis;
    std::vector<u16> samples[3];
  };

  void draw(Frame& frame) {
    const CodingContext& coding = coding_.context;
    const int deep = coding.deep(), scale = 1 << (coding.bit_depth - 8);
    const int time = frame.data.info.frame_counter;
    SourcePicture& picture = frame.data.picture;
    frame.data.analysis = &frame.analysis;
    picture.luma = coding.luma;
    picture.chroma = coding.chroma;
    picture.field_pair = coding.field_pictures();
    const bool interlaced = !coding.sps->frame_mbs_only_flag;
    for (int plane = 0; plane < 3; ++plane) {
      const PlaneGeometry& g = plane ? *coding.chroma : *coding.luma;
      frame.samples[plane].assign(g.buffer_size, 0);
      // Counted in samples, not bytes: it skips the padding rows above and the padding to the
      // left. The buffer always has room for 16-bit samples; 8-bit pictures use just its first
      // half.
      const i64 start = i64{g.padding} * g.stride + g.padding;
      u16* deep_origin = frame.samples[plane].data() + start;
      u8* origin = reinterpret_cast<u8*>(frame.samples[plane].data()) + start;
      for (int y = 0; y < g.height; ++y)
        for (int x = 0; x < g.width; ++x) {
          // The pattern shifts by 3 luma samples per frame. Chroma columns stand for two luma
          // columns each, and the odd rows of interlaced pictures are drawn half a frame later,
          // like a real second field.
          const double t = time + (interlaced && (y & 1) ? 0.5 : 0), px = x * (plane ? 2 : 1) + 3 * t;
          double v = 128 + 60 * std::sin(px / 9) * std::cos((y + t) / 7) + 30 * std::sin((px + 2 * y) / 3);
          // Each frame loses another 6 percent of the brightness, so frame 5 has 70 percent left;
          // from frame 17 on the factor is negative and the clamp below makes the picture black.
          if (case_.fade) v *= 1 - 0.06 * time;
          const int sample = std::clamp(static_cast<int>(v * scale), 0, 256 * scale - 1);
          if (deep)
            deep_origin[i64{y} * g.stride + x] = static_cast<u16>(sample);
          else
            origin[i64{y} * g.stride + x] = static_cast<u8>(sample);
        }
      picture.planes.origin[plane] = deep ? static_cast<void*>(deep_origin) : origin;
    }
    // The borders can be filled only now that the samples they extend are drawn.
    pad_source_borders(picture.planes, *coding.luma, *coding.chroma, deep);
  }

  const SessionCase& case_;
  const FullCoding& coding_;
  std::vector<std::unique_ptr<Frame>> frames_;
  size_t next_ = 0;
  int reference_b_ = -1;
};

void append_picture(std::vector<u8>& video, const DpbPicture& frame, const CodingContext& coding) {
  for (int plane = 0; plane < 3; ++plane) {
    const PlaneGeometry& g = plane ? *coding.chroma : *coding.luma;
    if (coding.deep())
      referee::append_plane(video, frame.planes.get<u16>(plane), g.stride, g.width, g.height);
    else
      referee::append_plane(video, frame.planes.get<u8>(plane), g.stride, g.width, g.height);
  }
}

}  // namespace

SessionResult run_session(const SessionCase& c) {
  SessionResult result;
  FullCoding coding(c);
  SharedThreadPool pool(CExtAllacator(), c.threads == 1 ? -2 : c.threads, 1);
  ListSource source(c, coding);
  // Declared after the coding context, pool and source that it is given, so it is destroyed before
  // them.
  CEncQueue queue{CExtAllacator()};
  CDPBQueue dpb{CExtAllacator()};
  if (queue.Init(coding.context, coding.params.pps, &source, &pool, 1) || dpb.Init(coding.context, 1)) {
    result.error = "initialisation failed";
    return result;
  }
  CodingSlot& slot = queue.slot(0);
  BitWriter out;
  out.allocate(1 << 20, CExtAllacator());
  // Both parameter sets must precede the first slice, and the sequence set comes first because the
  // picture set refers to it.
  write_sps_nal(slot.headers, out, coding.params.sps, 1);
  write_pps_nal(slot.headers, out, coding.params.sps, coding.params.pps.record[0], 1);

  // The map's ascending keys turn coding order back into display order when the pictures are
  // joined at the end.
  std::map<int, std::vector<u8>> shown;
  size_t frames = 0;
  while (EncFrameContext* context = queue.GetFrame(true)) {
    context->pps = &coding.params.pps.record[0];
    slot.context = context;
    slot.picture = dpb.AcquirePicture(context->flags);
    dpb.SetupReferences(*slot.picture, *context);
    result.weighted_pictures += context->weights.used;
    // With varied quantisers the offset runs through -4 to 4 from macroblock to macroblock: -4, 3,
    // 1 and so on, which gives 26, 33 and 31 around 30.
    for (size_t i = 0; i < context->aq_map.size(); ++i)
      context->aq_map[i] = static_cast<i8>(c.qp + (c.vary_qp ? static_cast<int>(i * 7 % 9) - 4 : 0));

    start_slice_encoding(slot, c.qp, true);
    // Encoding must be complete before the deblocking and writing jobs start, as both work on its
    // results. Those two may overlap, each with its own group to wait for.
    slot.slice_group->Join();
    start_deblocking(slot);
    start_slice_writing(slot);
    slot.slice_group->Join();
    slot.filter_group->Join();
    // The slices are appended by index after both joins, so the stream doesn't depend on which
    // thread finished first.
    for (int i = 0; i < slot.slice_count; ++i)
      write_nal_unit(*slot.slices[i].writer, out, slot.slices[i].nal);

    dpb.StorePicture(*slot.picture, context->marking);
    // The first field of a pair is only half a frame; the picture is copied once the second field
    // is in. Display numbers count fields, hence the division by 2.
    if (!(context->flags & kPicFirstField)) {
      append_picture(shown[context->display_number / 2], *slot.picture->frame, coding.context);
      ++frames;
    }
    queue.ReleaseFrame(context);
  }
  // Each listed frame must have been coded and also given back to the source.
  if (source.returned != frames || frames != std::string(c.types).size()) result.error = "frames lost";
  result.stream.assign(out.bytes(), out.bytes() + out.bytes_written());
  for (const auto& [display, samples] : shown)
    result.reconstruction.insert(result.reconstruction.end(), samples.begin(), samples.end());
  return result;
}

}  // namespace h264

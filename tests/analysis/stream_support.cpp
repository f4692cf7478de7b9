/*
 * Encodes a short synthetic sequence with the real analysis and syntax writers, then has the
 * referee compare the stream with the encoder's own reconstruction. For each letter of the type
 * string, code_frame draws a source and codes one frame or two fields, slice by slice. Each slice
 * is first analysed completely, leaving records and levels, and then written from them.
 * Reconstructed frames serve as references for later ones and are kept for the final check in
 * display order. The first error text ends the coding of slices and skips the comparison.
 */
#include "analysis/stream_support.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <random>

#include "analysis/denoise.h"
#include "analysis/mv_cost.h"
#include "referee/referee.h"
#include "syntax/bitstream/bit_writer.h"
#include "syntax/bitstream/cabac.h"
#include "syntax/bitstream/nal.h"
#include "syntax/macroblock/mb_writer.h"
#include "transform/quant_tables.h"

namespace h264 {
namespace {

// Decoder and encoder must agree on this size: it goes into the sequence parameter set and limits
// references_ as well.
constexpr int kRefFrames = 3;

PlaneGeometry make_geometry(int width, int height, int padding) {
  PlaneGeometry g;
  g.width = g.aligned_width = width;
  g.height = g.aligned_height = height;
  g.padding = padding;
  g.stride = width + 2 * padding;
  g.plane_size = width * height;
  g.buffer_size = g.stride * (height + 4 * padding) + 64;
  return g;
}

// Two 4x4 defaults serve six lists: 0 to 2 take the first, 3 to 5 the second.
ScalingWeights default_scaling() {
  ScalingWeights w;
  for (int i = 0; i < 6; ++i) std::copy_n(DefaultScaling4x4[i / 3], 16, w.w4x4[i]);
  for (int i = 0; i < 2; ++i) std::copy_n(DefaultScaling8x8[i], 64, w.w8x8[i]);
  return w;
}

// One sample buffer seen as a frame and two fields. The entries point at each other and at the
// buffers, so a frame used for coding stays at one heap address, and references_ moves only its
// owner.
template <class Pel>
struct Frame {
  std::vector<Pel> samples[3];
  std::vector<MbMotionRecord> motion[3];
  DpbPicture entry[3];  // frame, top, bottom
  int poc = 0;
  bool second_field_pending = false;
};

template <class Pel>
class StreamEncoder {
 public:
  // The seed also chooses how many contexts take turns: seed 4 gives 1 + 4 % 3 = 2.
  StreamEncoder(const StreamCase& c, u32 seed) : c_(c), contexts_(1 + seed % kContexts), rng_(seed) {
    set_up();
  }
  ~StreamEncoder() { free_me_tables(coding_.mv_cost, coding_.alloc); }

  StreamResult run() {
    write_parameter_sets();
    const std::string types = c_.types;
    for (size_t i = 0; i < types.size(); ++i) code_frame(types, i);
    result_.bytes = out_.bytes_written();
    if (result_.error.empty()) result_.error = check();
    return result_;
  }

 private:
  static constexpr int kDepth = sizeof(Pel) == 1 ? 8 : 10;
  static constexpr int kMax = (1 << kDepth) - 1;
  static constexpr int kContexts = 3;

  int random(int low, int high) { return std::uniform_int_distribution<int>(low, high)(rng_); }
  const PlaneGeometry& geometry(int plane) const { return plane ? chroma_ : luma_; }
  Pel* origin(Frame<Pel>& f, int plane) const {
    const PlaneGeometry& g = geometry(plane);
    return f.samples[plane].data() + 2 * g.padding * g.stride + g.padding;
  }

  void set_up() {
    luma_ = make_geometry(16 * c_.mb_width, 16 * c_.mb_height, 32);
    chroma_ = make_geometry(8 * c_.mb_width, (c_.chroma_format == 2 ? 16 : 8) * c_.mb_height, 16);
    mb_map_ = make_geometry(c_.mb_width, c_.mb_height, 0);

    sps_.profile_idc = c_.profile;
    sps_.chroma_format_idc = c_.chroma_format;
    sps_.bit_depth_luma_minus8 = sps_.bit_depth_chroma_minus8 = kDepth - 8;
    sps_.field_pictures = c_.fields;
    sps_.mb_adaptive_frame_field_flag = c_.mbaff;
    // Either interlaced tool needs this flag at 0, and the standard then demands
    // direct_8x8_inference_flag 1.
    sps_.frame_mbs_only_flag = !c_.fields && !c_.mbaff;
    sps_.direct_8x8_inference_flag = 1;

    EncSettings& s = settings_;
    s = {};
    s.ChromaFormat = c_.chroma_format;
    s.BitDepthLuma = s.BitDepthChroma = kDepth;
    s.EntropyMode = c_.cabac;
    s.TransformType = c_.profile >= 100;
    s.SubPelMode = 2;
    s.SubBlockMode = 2;
    s.SearchPattern = 32;
    s.OutOfPicMVs = 1;
    s.MaxIntraPeriod = 10;
    s.EnableIntra_16x16 = s.EnableInter_16x16 = 0x1f;
    s.EnableIntra_4x4 = s.EnableInter_4x4 = 0x3ff;
    if (c_.profile >= 100) s.EnableIntra_8x8 = s.EnableInter_8x8 = 0x3ff;
    s.UseScalingMatrix = c_.scaling_lists;
    // The hook runs after the defaults and before anything is derived from them, so the parameter
    // sets and tables below follow its changes.
    if (c_.tune) c_.tune(s);

    pps_.entropy_coding_mode_flag = c_.cabac;
    pps_.weighted_pred_flag = pps_.weighted_bipred_idc = c_.weights;
    pps_.constrained_intra_pred_flag = s.ConstrainedIntraPred;
    pps_.transform_8x8_mode_flag = c_.profile >= 100;
    pps_.chroma_qp_index_offset = s.CbOffset;
    // Before the High profile the syntax has no second offset and a decoder uses the first for
    // both planes, so both must be equal.
    pps_.second_chroma_qp_index_offset = c_.profile >= 100 ? s.CrOffset : s.CbOffset;
    pps_.bottom_field_pic_order_in_frame_present_flag = s.BottomFieldPicOrder;

    coding_.settings = &settings_;
    coding_.sps = &sps_;
    coding_.luma = &luma_;
    coding_.chroma = &chroma_;
    coding_.mb_map = &mb_map_;
    coding_.bit_depth = kDepth;
    if constexpr (sizeof(Pel) == 1) {
      coding_.kernels8 = &kernel_table<u8>(SimdTier::Portable, kDepth);
      coding_.intra8 = &kernel_table_intra<u8>(SimdTier::Portable, kDepth);
      coding_.tq8 = &kernel_table_tq<u8>(SimdTier::Portable, kDepth);
    } else {
      coding_.kernels16 = &kernel_table<u16>(SimdTier::Portable, kDepth);
      coding_.intra16 = &kernel_table_intra<u16>(SimdTier::Portable, kDepth);
      coding_.tq16 = &kernel_table_tq<u16>(SimdTier::Portable, kDepth);
    }
    // The factor doubles every 3 steps above 12 and is constant below. At 8 bits, quantiser 30
    // gives 64 * 68 * 16 / 100 = 696.
    for (int q = 0; q < 52; ++q)
      coding_.rd_lambda[q] =
          static_cast<int>(std::pow(2.0, std::max(q - 12, 0) / 3.0) * (kDepth == 8 ? 68 : 680) * 16 / 100);
    build_denoise_thresholds(coding_.denoise_threshold[0], s.DenoiseStrengthY, kDepth);
    build_denoise_thresholds(coding_.denoise_threshold[1], s.DenoiseStrengthC, kDepth);
    init_me_tables(coding_.mv_cost, luma_, 8191, s.SearchMode, coding_.alloc);
    fill_quant_tables(*quant_, c_.scaling_lists ? default_scaling() : flat_scaling(), s.QuantOptimization);

    for (auto& ctx : ctx_) {
      ctx = std::make_unique<MbEncoderContext<Pel>>();
      if (!init_mb_encoder(*ctx, coding_)) throw std::bad_alloc();
    }
    // Room for the levels of a whole frame. Each slice starts again at the front, which works
    // because a slice is written before the next is analysed.
    levels_.resize(static_cast<size_t>(c_.mb_width) * c_.mb_height * kLevelsPerMb);
    // out_ collects the whole stream, while rbsp_ holds one NAL unit at a time and is reset for
    // each.
    out_.allocate(1 << 20, coding_.alloc);
    rbsp_.allocate(1 << 20, coding_.alloc);
    texture_.resize(3);
    for (auto& t : texture_) {
      t.resize(64 * 64);
      for (int& v : t) v = random(0, kMax);
    }
  }

  // Field order and widths follow the syntax of the standard. Values that slice headers rely on,
  // such as the 8-bit counters, must match write_header.
  void write_parameter_sets() {
    BitWriter& w = rbsp_;
    w.reset();
    w.put(c_.profile, 8);
    w.put(0, 8);
    w.put(40, 8);
    write_ue(w, 0);
    // Chroma format, bit depths and scaling lists exist in the syntax only from the High profiles
    // on.
    if (c_.profile >= 100) {
      write_ue(w, c_.chroma_format);
      write_ue(w, kDepth - 8);
      write_ue(w, kDepth - 8);
      w.put(0, 1);
      w.put(c_.scaling_lists, 1);
      if (c_.scaling_lists) w.put(0, 8);  // absent lists fall back on the default ones
    }
    write_ue(w, 4);  // frame_num: 8 bits
    write_ue(w, 0);
    write_ue(w, 4);  // pic_order_cnt_lsb: 8 bits
    write_ue(w, kRefFrames);
    w.put(0, 1);
    write_ue(w, c_.mb_width - 1);
    // With interlaced tools the height counts pairs of macroblock rows: 6 rows are 3 units,
    // written as 2.
    write_ue(w, (sps_.frame_mbs_only_flag ? c_.mb_height : c_.mb_height / 2) - 1);
    w.put(sps_.frame_mbs_only_flag, 1);
    if (!sps_.frame_mbs_only_flag) w.put(c_.mbaff, 1);
    w.put(1, 1);  // direct_8x8_inference_flag
    w.put(0, 1);
    w.put(1, 1);     // VUI: only the bitstream restriction
    w.put(0, 8);     // up to pic_struct_present_flag
    w.put(0b11, 2);  // bitstream_restriction_flag, motion_vectors_over_pic_boundaries_flag
    write_ue(w, 0);
    write_ue(w, 0);
    write_ue(w, 16);
    write_ue(w, 16);
    // Tells the decoder how many pictures may wait for reordering; a B picture used as reference
    // needs the second place.
    write_ue(w, 2);           // max_num_reorder_frames
    write_ue(w, kRefFrames);  // max_dec_frame_buffering
    write_rbsp_trailing_bits(w);
    write_nal_unit(w, out_, {3, kNalSps, 1});

    w.reset();
    write_ue(w, 0);
    write_ue(w, 0);
    w.put(pps_.entropy_coding_mode_flag, 1);
    w.put(pps_.bottom_field_pic_order_in_frame_present_flag, 1);
    write_ue(w, 0);
    // Both default reference counts are 1; P and B slice headers override them with the real
    // numbers.
    write_ue(w, 0);
    write_ue(w, 0);
    w.put(pps_.weighted_pred_flag, 1);
    w.put(pps_.weighted_bipred_idc, 2);
    // The initial quantiser stays at 26, which is why write_header sends slice.qp - 26.
    write_se(w, 0);
    write_se(w, 0);
    write_se(w, pps_.chroma_qp_index_offset);
    // Without this flag a slice header could not switch the deblocking filter off.
    w.put(1, 1);  // deblocking_filter_control_present_flag
    w.put(pps_.constrained_intra_pred_flag, 1);
    w.put(0, 1);
    if (c_.profile >= 100) {
      w.put(1, 1);
      w.put(0, 1);
      write_se(w, pps_.second_chroma_qp_index_offset);
    }
    write_rbsp_trailing_bits(w);
    write_nal_unit(w, out_, {3, kNalPps, 1});
  }

  // Moving texture with a field offset, so that interlaced tools have something to do.
  void draw_source(Frame<Pel>& f, int time) {
    for (int plane = 0; plane < 3; ++plane) {
      const PlaneGeometry& g = geometry(plane);
      f.samples[plane].assign(g.buffer_size, 0);
      Pel* out = origin(f, plane);
      const std::vector<int>& grid = texture_[plane];
      for (int y = 0; y < g.height; ++y)
        for (int x = 0; x < g.width; ++x) {
          // In interlaced streams odd lines are drawn half a frame later, as a camera with fields
          // would see them.
          const int t = 2 * time + (c_.fields || c_.mbaff ? y & 1 : 0);
          // Positions count sixteenths of a grid step. Each sample advances by 3 and each frame by
          // 10 and 4, so the texture moves by 10/3 samples across and 4/3 down. The added 300
          // keeps the offset clear of the grid's corner, and indices wrap after 64 nodes.
          const int px = x * 3 + 5 * t + 300, py = y * 3 + 2 * t + 300;
          const int gx = px / 16 & 63, gy = py / 16 & 63, fx = px & 15, fy = py & 15;
          const auto at = [&](int i, int j) { return grid[64 * ((gy + j) & 63) + ((gx + i) & 63)]; };
          int v = ((16 - fy) * ((16 - fx) * at(0, 0) + fx * at(1, 0)) +
                   fy * ((16 - fx) * at(0, 1) + fx * at(1, 1))) >>
                  8;
          // The brightness runs through 10, 12, 14 and 16 sixteenths over four pictures, a fade
          // that gives weighted prediction a purpose.
          if (c_.weights) v = v * (10 + 2 * (time & 3)) / 16;
          // Noise replaces the texture altogether: three samples in four are random, the rest
          // black or white. Such macroblocks are very expensive to code.
          if (c_.noise) v = random(0, 3) ? random(0, kMax) : random(0, 1) * kMax;
          out[y * g.stride + x] = static_cast<Pel>(std::clamp(v + random(-3, 3), 0, kMax));
        }
    }
  }

  std::unique_ptr<Frame<Pel>> make_frame(int type, int poc) {
    auto f = std::make_unique<Frame<Pel>>();
    f->poc = poc;
    for (int plane = 0; plane < 3; ++plane) f->samples[plane].assign(geometry(plane).buffer_size, 0);
    for (int e = 0; e < 3; ++e) {
      DpbPicture& p = f->entry[e];
      f->motion[e].resize(c_.mb_width * c_.mb_height);
      // Ids start at 1 and are never used twice in a run, also not between a frame and its fields.
      p.id = ++next_id_;
      p.type = type;
      p.flags = e == 0 ? kPicFrame : e == 1 ? kPicTop : kPicBottom;
      // The bottom field comes one count after the top. write_header sends the same difference of
      // 1 when the picture parameter set asks for it.
      p.poc = poc + (e == 2);
      p.frame_num = frame_num_;
      p.luma = &luma_;
      p.chroma = &chroma_;
      p.motion = f->motion[e].data();
      for (int plane = 0; plane < 3; ++plane)
        p.planes.origin[plane] = origin(*f, plane) + (e == 2 ? geometry(plane).stride : 0);
      p.weighted_luma = p.planes.origin[0];
      p.frame = &f->entry[0];
      p.top = &f->entry[1];
      p.bottom = &f->entry[2];
    }
    return f;
  }

  // Repeats the edges, in field pictures those of each field.
  void pad(Frame<Pel>& f) {
    for (int plane = 0; plane < 3; ++plane) {
      const PlaneGeometry& g = geometry(plane);
      Pel* out = origin(f, plane);
      // Side borders first; the line copies below span the whole stride and take the corners with
      // them.
      for (int y = 0; y < g.height; ++y) {
        std::fill_n(out + y * g.stride - g.padding, g.padding, out[y * g.stride]);
        std::fill_n(out + y * g.stride + g.width, g.padding, out[y * g.stride + g.width - 1]);
      }
      for (int y = 1; y <= 2 * g.padding; ++y) {
        const int top = c_.fields ? y & 1 : 0, bottom = g.height - 1 - (c_.fields ? y & 1 : 0);
        std::copy_n(out + top * g.stride - g.padding, g.stride, out - y * g.stride - g.padding);
        std::copy_n(out + bottom * g.stride - g.padding, g.stride,
                    out + (g.height - 1 + y) * g.stride - g.padding);
      }
    }
  }

  // Clause 8.2.4.2: frames in list order, then the alternation of fields.
  void fill_lists(EncFrameContext& ctx, Frame<Pel>& current, int entry, bool second_field) {
    RefPicLists& refs = ctx.refs;
    if (ctx.type == kPictureI) return;
    std::vector<Frame<Pel>*> all;
    for (auto& f : references_) all.push_back(f.get());
    // The second field may refer to the first field of its own frame, which is not in references_
    // yet. It joins as the most recent entry.
    if (second_field && ctx.is_reference()) {
      // The first field has taken the place of the oldest frame.
      if (all.size() == kRefFrames) all.erase(all.begin());
      all.push_back(&current);
    }
    std::vector<Frame<Pel>*> frames[2];
    if (ctx.type == kPictureP) {
      // references_ is in coding order, oldest first, so walking it backwards gives the most
      // recent frame first.
      frames[0].assign(all.rbegin(), all.rend());
    } else {
      std::vector<Frame<Pel>*> past, future;
      // The current frame can itself be in the list, for its second field. Its equal order count
      // puts it among the past ones.
      for (Frame<Pel>* f : all) (f->poc <= current.poc ? past : future).push_back(f);
      std::sort(past.begin(), past.end(), [](auto* a, auto* b) { return a->poc > b->poc; });
      std::sort(future.begin(), future.end(), [](auto* a, auto* b) { return a->poc < b->poc; });
      // List 0 takes the past, nearest first, and then the future; list 1 does the opposite.
      for (int list = 0; list < 2; ++list) {
        frames[list] = list ? future : past;
        const auto& rest = list ? past : future;
        frames[list].insert(frames[list].end(), rest.begin(), rest.end());
      }
      for (int set = 0; set < 3; ++set) {
        refs.past[set] = static_cast<int>(past.size()) << (set > 0);
        refs.future[set] = static_cast<int>(future.size()) << (set > 0);
      }
    }
    const int lists = ctx.type == kPictureP ? 1 : 2;
    for (int list = 0; list < lists; ++list) {
      auto& order = frames[list];
      for (size_t i = 0; i < order.size(); ++i) refs.list[0][list][i] = &order[i]->entry[0];
      refs.active[0][list] = static_cast<int>(order.size());
      if (c_.fields) refs.active[1][list] = alternate(order, current, entry, refs.list[1][list]);
    }
    // Looks at the frame set or the field set, whichever this stream codes with. If list 1 has
    // more than one entry and equals list 0, the standard swaps its first two. This must happen
    // before the Mbaff sets are derived from the frame lists below.
    for (int set : {0, 1}) {
      if (lists == 1 || (set == 1) != c_.fields || refs.active[set][1] < 2) continue;
      if (std::equal(refs.list[set][0], refs.list[set][0] + refs.active[set][0], refs.list[set][1])) {
        std::swap(refs.list[set][1][0], refs.list[set][1][1]);
        refs.l1_swapped = 1;
      }
    }
    if (!c_.mbaff) return;
    for (int list = 0; list < lists; ++list)
      for (int i = 0; i < refs.active[0][list]; ++i)
        for (int set = 1; set < 3; ++set) {
          // Each frame entry i becomes field entries 2 * i and 2 * i + 1, the field of the
          // macroblock's own parity first: top for set 1, bottom for set 2.
          DpbPicture* f = refs.list[0][list][i];
          refs.list[set][list][2 * i] = set == 1 ? f->top : f->bottom;
          refs.list[set][list][2 * i + 1] = set == 1 ? f->bottom : f->top;
          refs.active[set][list] = 2 * refs.active[0][list];
        }
  }

  // Clause 8.2.4.2.5: fields of the current parity and of the other one in turn.
  int alternate(const std::vector<Frame<Pel>*>& order, Frame<Pel>& current, int entry, DpbPicture** out) {
    // The frame being coded offers only its other field, since the one with the current parity is
    // not decoded.
    const auto has = [&](Frame<Pel>* f, int parity) { return f != &current || parity != entry; };
    // One cursor for each parity, advancing independently and passing over missing fields. For a
    // bottom field with order {current, A}, the result is A's bottom, the current top, then A's
    // top.
    size_t next[2] = {0, 0};
    const int parity[2] = {entry, 3 - entry};
    int count = 0;
    for (int turn = 0;; turn ^= 1) {
      size_t& n = next[turn];
      while (n < order.size() && !has(order[n], parity[turn])) ++n;
      // Once one parity has run out, the remaining fields of the other follow in their order.
      if (n == order.size()) {
        size_t& m = next[turn ^ 1];
        for (; m < order.size(); ++m)
          if (has(order[m], parity[turn ^ 1])) out[count++] = &order[m]->entry[parity[turn ^ 1]];
        return count;
      }
      out[count++] = &order[n++]->entry[parity[turn]];
    }
  }

  void code_frame(const std::string& types, size_t index) {
    const char t = types[index];
    const int type = t == 'I' ? kPictureI : t == 'P' ? kPictureP : t == 'R' ? kPictureRefB : kPictureB;
    // A picture is shown behind those B pictures that follow it in coding order.
    int display = 0;
    if (type == kPictureI || type == kPictureP) {
      // For the types IPRBB the display places are 0, 4, 2, 1 and 3: P leaves room for the three B
      // pictures behind it, R takes the second place and each B the next free one.
      size_t b = index + 1;
      while (b < types.size() && (types[b] == 'B' || types[b] == 'R')) ++b;
      display = last_display_ + static_cast<int>(b - index);
      next_b_ = last_display_ + 1;
      reference_b_ = -1;
      last_display_ = display;
    } else if (type == kPictureRefB) {
      display = reference_b_ = next_b_ + 1;
    } else {
      display = next_b_ == reference_b_ ? next_b_ + 1 : next_b_;
      next_b_ = display + 1;
    }
    const bool reference = type != kPictureB;
    if (type == kPictureI) references_.clear(), frame_num_ = 0, first_display_ = display;

    Frame<Pel> source;
    draw_source(source, display);
    auto frame = make_frame(type, 2 * (display - first_display_));
    const int fields = c_.fields ? 2 : 1;
    for (int f = 0; f < fields && result_.error.empty(); ++f)
      code_picture(*frame, source, f == 1 && type == kPictureI ? kPictureP : type, c_.fields ? 1 + f : 0,
                   reference, f == 1);
    // Both measuring and the copy for the final check must precede the move into references_,
    // which leaves the frame pointer empty.
    measure(*frame, source);
    shown_.push_back({display, {}});
    for (int plane = 0; plane < 3; ++plane) {
      const PlaneGeometry& g = geometry(plane);
      referee::append_plane(shown_.back().second, origin(*frame, plane), g.stride, g.width, g.height);
    }
    if (!reference) return;
    references_.push_back(std::move(frame));
    // Drops the oldest frame, as the decoder's sliding window does, since the slice headers send
    // no marking commands.
    if (references_.size() > kRefFrames) references_.erase(references_.begin());
    // The number grows only after reference pictures, so a B picture that is not one does not
    // change it for its successor.
    ++frame_num_;
  }

  void measure(Frame<Pel>& a, Frame<Pel>& b) {
    for (int y = 0; y < luma_.height; ++y)
      for (int x = 0; x < luma_.width; ++x) {
        const double d = origin(a, 0)[y * luma_.stride + x] - origin(b, 0)[y * luma_.stride + x];
        squared_error_ += d * d;
      }
    measured_ += luma_.plane_size;
    // The sums run over all frames so far, so the last call leaves the value for the whole stream.
    // The lower bound avoids a division by zero when the pictures are identical.
    result_.psnr = 10 * std::log10(kMax * 1.0 * kMax / std::max(squared_error_ / measured_, 1e-9));
  }

  void code_picture(Frame<Pel>& frame, Frame<Pel>& source, int type, int entry, bool reference,
                    bool second_field) {
    auto ctx = std::make_unique<EncFrameContext>();
    DpbPicture& picture = frame.entry[entry];
    ctx->type = type;
    ctx->flags = picture.flags;
    if (reference) ctx->flags |= kPicReference;
    if (type == kPictureI) ctx->flags |= kPicIdr;
    ctx->poc = picture.poc;
    ctx->luma = &luma_;
    ctx->chroma = &chroma_;
    ctx->mb_map = &mb_map_;
    for (int plane = 0; plane < 3; ++plane)
      ctx->source.origin[plane] = origin(source, plane) + (entry == 2 ? geometry(plane).stride : 0);
    ctx->settings = settings_;
    ctx->pps = &pps_;
    ctx->picture = &picture;
    ctx->emergency = c_.emergency && type != kPictureI;
    ctx->weights.reset();
    if (c_.weights && type != kPictureI) randomize(ctx->weights);
    const int mb_count = c_.mb_width * c_.mb_height >> c_.fields;
    std::vector<MbRecord> records(mb_count);
    // Must come before the records are used. Any field that the encoder reads before writing it
    // then holds a stray value instead of zero.
    if (c_.used_records) leave_traces(records);
    for (int i = 0; i < mb_count; ++i) records[i].mb_addr = i;
    ctx->mb_records = records.data();
    // Type and flags have to be set by now, because the lists depend on both.
    fill_lists(*ctx, frame, entry, second_field);

    const int unit = 1 << c_.mbaff;
    for (int s = 0; s < c_.slices; ++s) {
      // Slice borders fall on whole pairs in Mbaff. 36 macroblocks in 4 slices give 0, 8, 18, 26
      // and 36. One slice's end is computed like the next one's start, so there are neither gaps
      // nor overlaps.
      const int first = mb_count / unit * s / c_.slices * unit,
                end = mb_count / unit * (s + 1) / c_.slices * unit;
      code_slice(*ctx, s, first, end);
      if (!result_.error.empty()) return;
    }
    // Collected here because the records are gone when this function returns; the motion that
    // later pictures need is kept with the frame.
    for (const MbRecord& r : records) result_.kinds |= r.flags & 0xfff;
    // Done after each field, since the second field may already predict from beyond the first
    // one's edges.
    pad(frame);
  }

  static void leave_traces(std::vector<MbRecord>& records) {
    // A generator of its own leaves the sequence of rng_, and with it the rest of the stream,
    // unchanged by this option.
    std::mt19937 rng(1);
    const auto component = [&] { return static_cast<i16>(rng() % 64 - 32); };
    for (MbRecord& r : records) {
      for (Mv& mv : r.mv16) mv = {component(), component()};
      // The cast precedes the subtraction, so the index really becomes -1, 0 or 1 instead of
      // wrapping around.
      for (MotionEntry& e : r.motion) e = {{component(), component()}, static_cast<i32>(rng() % 3) - 1};
      r.mv_cost = static_cast<i32>(rng() % 4000);
      r.flags = rng();
      std::fill_n(r.intra_modes[0], sizeof r.intra_modes, static_cast<u8>(rng() % 9));
    }
  }

  void randomize(WeightTables& w) {
    for (int list = 0; list < 2; ++list)
      for (int i = 0; i < 32; ++i) {
        if (random(0, 2) == 0) continue;
        // Weights lie around 32, which is a factor of one with the denominator of 2 to the power
        // of 5 that write_weights sends.
        w.luma_weight[list][i] = random(24, 40);
        // Offsets are multiples of 4 at 10 bits, so the shift down in write_weights loses nothing.
        w.luma_offset[list][i] = random(-10, 10) * (1 << (kDepth - 8));
        if (random(0, 1))
          for (int p = 0; p < 2; ++p) w.chroma_offset[list][p][i] = random(-10, 10) * (1 << (kDepth - 8));
      }
    w.used = true;
  }

  void code_slice(EncFrameContext& frame, int index, int first, int end) {
    SliceEncoder slice;
    CabacEngine engine;
    slice.index = index;
    slice.first_mb = first;
    slice.mb_count = end - first;
    slice.coding = &coding_;
    slice.quant = quant_.get();
    slice.writer = &rbsp_;
    slice.levels = levels_.data();
    slice.context = &frame;
    slice.picture = frame.picture;
    slice.mb_records = frame.mb_records;
    slice.slice_type = slice_type_of(frame.type);
    slice.qp = c_.qp;
    slice.emergency = frame.emergency;
    slice.header.sps = &sps_;
    slice.header.pps = &pps_;
    slice.header.weights = frame.weights;
    slice.cabac = &engine;
    // CABAC's starting states depend on slice type and quantiser, so both are set before this
    // call.
    init_cabac_contexts(slice);
    analyse(slice, first, end);
    if (result_.error.empty()) write_slice(slice, first, end);
  }

  void analyse(SliceEncoder& slice, int first, int end) {
    // All contexts are prepared, as any of them may get a row of this slice.
    for (auto& ctx : ctx_) setup_mb_encoder_for_slice(*ctx, slice);
    // In Mbaff a row is a row of pairs and has twice as many addresses.
    const int row_length = c_.mb_width << c_.mbaff;
    i16* levels = levels_.data();
    int row = 0;
    for (int addr = first; addr < end; ++row) {
      MbEncoderContext<Pel>& ctx = *ctx_[row % contexts_];
      // A slice may begin inside a row: from address 9 with 6 to a row, the first stretch ends at
      // (9 / 6 + 1) * 6 = 12.
      const int row_end = std::min(end, (addr / row_length + 1) * row_length);
      // The slice's first row has no predecessor, so it gets null instead of a context left over
      // from another slice. With a single context the predecessor is that same context.
      begin_mb_row(ctx, row ? ctx_[(row - 1) % contexts_].get() : nullptr, (addr % row_length) >> c_.mbaff,
                   levels);
      for (; addr < row_end; ++addr) {
        // Drawn at even addresses only, so both macroblocks of a pair share the choice. Emergency
        // slices keep to frame macroblocks.
        if (!(addr & 1) || !c_.mbaff)
          ctx.field_mb = c_.fields || (c_.mbaff && !slice.emergency && random(0, 1));
        code_macroblock(ctx, addr);
        if (!result_.error.empty()) return;
      }
      // The next row appends its levels where this one stopped, which leaves the slice's levels in
      // coding order for the writer.
      levels = ctx.level_cursor;
    }
  }

  void code_macroblock(MbEncoderContext<Pel>& ctx, int addr) {
    ctx.air_intra = random(1, 100) <= c_.refresh;
    // The spread varies the quantiser between macroblocks, so that differences have to be written
    // too.
    int qp = std::clamp(c_.qp + random(-c_.qp_spread, c_.qp_spread), 0, 51);
    set_mb_qp(ctx, qp);
    begin_mb(ctx, addr);
    // If no mode can be coded, the next coarser quantiser is tried. At 51 there is none left, and
    // the error stops the run.
    while (!decide_mb_mode(ctx)) {
      if (qp == 51) {
        result_.error = "no way to code a macroblock";
        return;
      }
      set_mb_qp(ctx, ++qp);
    }
    // The record is filled for the neighbours and the writer, which work from it after this
    // context has moved on.
    finish_mb(ctx);
    fill_mb_record(ctx);
    collect_mb_residual(ctx);
  }

  void write_slice(SliceEncoder& slice, int first, int end) {
    const EncFrameContext& frame = *slice.context;
    BitWriter& w = rbsp_;
    w.reset();
    write_header(w, slice);
    // CABAC data start on a byte boundary, and the standard fills the gap with ones.
    if (c_.cabac) w.align(~0u);
    MbWriterContext& ctx = slice.write;
    ctx.sps = &sps_;
    ctx.pps = &pps_;
    ctx.slice_type = slice.slice_type;
    ctx.writer = &w;
    ctx.levels = levels_.data();
    ctx.mb_width = c_.mb_width;
    // Macroblocks send their quantiser as a difference to the one before, so the first must start
    // from the value in the header.
    ctx.previous_qp = slice.qp;
    ctx.cabac = slice.cabac;
    ctx.contexts = slice.contexts;
    start_slice_data(ctx);
    for (int addr = first; addr < end; ++addr) {
      ctx.current = &frame.mb_records[addr];
      ctx.last_macroblock = addr == end - 1;
      // Looked up for each macroblock: field macroblocks of an Mbaff picture have twice the
      // references, which changes how an index is written.
      for (int list = 0; list < 2; ++list)
        ctx.active_refs[list] = frame.refs.active[ctx.current->list_set][list];
      c_.cabac ? write_mb_cabac(ctx) : write_mb_cavlc(ctx);
      ctx.previous = ctx.current;
    }
    finish_slice_data(ctx);
    // Zero as the first value marks a picture that no other refers to.
    write_nal_unit(w, out_, {frame.is_reference() ? 2 : 0, frame.is_idr() ? kNalIdrSlice : kNalSlice, 1});
  }

  void write_header(BitWriter& w, const SliceEncoder& slice) {
    const EncFrameContext& frame = *slice.context;
    // In Mbaff the header counts pairs, so the address is halved.
    write_ue(w, slice.first_mb >> c_.mbaff);
    write_ue(w, slice.slice_type);
    write_ue(w, 0);
    w.put(frame_num_, 8);
    if (!sps_.frame_mbs_only_flag) {
      w.put(c_.fields, 1);
      if (c_.fields) w.put(frame.is_bottom(), 1);
    }
    if (frame.is_idr()) write_ue(w, idr_pic_id_ = (idr_pic_id_ + 1) & 1);
    w.put(frame.poc, 8);
    if (pps_.bottom_field_pic_order_in_frame_present_flag && !c_.fields) write_se(w, 1);
    const int set = c_.fields;
    // Selects spatial direct prediction.
    if (slice.slice_type == kSliceB) w.put(1, 1);
    if (slice.slice_type != kSliceI) {
      w.put(1, 1);
      for (int list = 0; list <= (slice.slice_type == kSliceB); ++list)
        write_ue(w, frame.refs.active[set][list] - 1);
      // No reordering is sent, so the decoder builds its default lists, and fill_lists must arrive
      // at exactly the same order.
      for (int list = 0; list <= (slice.slice_type == kSliceB); ++list) w.put(0, 1);
      if (c_.weights) write_weights(w, slice, set);
    }
    // The zeros stand for two flags in an IDR picture and for one otherwise, where 0 selects the
    // sliding window.
    if (frame.is_reference()) w.put(0, frame.is_idr() ? 2 : 1);
    if (c_.cabac && slice.slice_type != kSliceI) write_ue(w, 0);
    write_se(w, slice.qp - 26);
    write_ue(w, 1);  // no deblocking
  }

  void write_weights(BitWriter& w, const SliceEncoder& slice, int set) {
    const WeightTables& t = slice.header.weights;
    const int shift = kDepth - 8;
    // The denominators are 2 to the power of 5 for luma and 0 for chroma, so 32 and 1 are the
    // neutral weights.
    write_ue(w, 5);
    write_ue(w, 0);
    for (int list = 0; list <= (slice.slice_type == kSliceB); ++list)
      for (int i = 0; i < slice.context->refs.active[set][list]; ++i) {
        // Neutral entries cost a single 0 bit, and the decoder fills in the default weight.
        const bool luma = t.luma_weight[list][i] != 32 || t.luma_offset[list][i];
        w.put(luma, 1);
        if (luma) write_se(w, t.luma_weight[list][i]), write_se(w, t.luma_offset[list][i] >> shift);
        // randomize changes only the chroma offsets, so they alone decide whether chroma values
        // are sent.
        const bool chroma = t.chroma_offset[list][0][i] || t.chroma_offset[list][1][i];
        w.put(chroma, 1);
        // The offsets are sent on the 8-bit scale; the decoder scales them up to the bit depth
        // again.
        for (int p = 0; chroma && p < 2; ++p)
          write_se(w, t.chroma_weight[list][p][i]), write_se(w, t.chroma_offset[list][p][i] >> shift);
      }
  }

  std::string check() {
    // Frames were stored in coding order, but the comparison needs them as a decoder puts them
    // out.
    std::sort(shown_.begin(), shown_.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    referee::Bytes video;
    for (const auto& [display, samples] : shown_) video.insert(video.end(), samples.begin(), samples.end());
    return referee::check(referee::Bytes(out_.bytes(), out_.bytes() + out_.bytes_written()), video);
  }

  const StreamCase c_;
  const int contexts_;  // rows take turns with as many, as they do with as many threads
  std::mt19937 rng_;
  StreamResult result_;
  SpsValues sps_{};
  PpsRecord pps_{};
  EncSettings settings_{};
  PlaneGeometry luma_, chroma_, mb_map_;
  CodingContext coding_;
  std::unique_ptr<QuantTables> quant_ = std::make_unique<QuantTables>();
  std::unique_ptr<MbEncoderContext<Pel>> ctx_[kContexts];
  std::vector<i16> levels_;
  std::vector<std::vector<int>> texture_;
  BitWriter out_, rbsp_;

  // In coding order, oldest first; fill_lists and the sliding window depend on it.
  std::vector<std::unique_ptr<Frame<Pel>>> references_;
  u32 next_id_ = 0;
  int frame_num_ = 0, idr_pic_id_ = 0;
  // last_display_ starts at -1 so that a first picture without B pictures lands on place 0. A
  // reference_b_ of -1 means that the current group has no reference B picture.
  int last_display_ = -1, first_display_ = 0, next_b_ = 0, reference_b_ = -1;

  std::vector<std::pair<int, referee::Bytes>> shown_;  // place in display order, reconstruction
  double squared_error_ = 0, measured_ = 0;
};

}  // namespace

template <class Pel>
StreamResult code_and_check(const StreamCase& c, u32 seed) {
  return std::make_unique<StreamEncoder<Pel>>(c, seed)->run();
}

// The template is defined in this file, so callers can link only with these two sample types.
template StreamResult code_and_check<u8>(const StreamCase&, u32);
template StreamResult code_and_check<u16>(const StreamCase&, u32);

}  // namespace h264

/*
 * Carries a macroblock encoder through its life: init_mb_encoder once, setup_mb_encoder_for_slice
 * for each slice, begin_mb_row for each row, then begin_mb and finish_mb round the coding of each
 * macroblock. begin_mb finds the position, neighbours and references and copies the source into a
 * packed buffer. finish_mb writes the trial reconstruction to the picture and keeps its border
 * samples. Those pass through row, top_ptr, left_col and corner, which mb_edge reads for later
 * macroblocks, so macroblocks of a row must be finished from left to right.
 */
#include "analysis/mb_context.h"

#include <algorithm>
#include <cstring>

#include "analysis/analysis.h"
#include "analysis/denoise.h"
#include "analysis/mb_neighbours.h"
#include "analysis/prefetch.h"
#include "settings/presets/video_types.h"

namespace h264 {
namespace {

// Samples of a plane's macroblock.
template <class Pel>
int mb_width_of(const MbEncoderContext<Pel>&, int plane) {
  return plane ? 8 : 16;
}
template <class Pel>
int mb_height_of(const MbEncoderContext<Pel>& ctx, int plane) {
  return plane ? ctx.chroma_height : 16;
}
const PlaneGeometry& geometry(const MbContext& ctx, int plane) {
  return *(plane ? ctx.geom_chroma : ctx.geom_luma);
}
int plane_count(const MbContext& ctx) { return ctx.chroma_format ? 3 : 1; }

template <class Pel>
bool allocate_rows(MbEncoderContext<Pel>& ctx) {
  // One allocation holds two lines for each of three planes: two of luma and four of chroma.
  const int luma = ctx.geom_luma->stride, chroma = ctx.geom_chroma->stride;
  if (!ctx.row_storage.allocate(2 * luma + 4 * chroma, ctx.coding->alloc)) return false;
  Pel* at = ctx.row_storage.data();
  for (int plane = 0; plane < 3; ++plane)
    for (Pel*& line : ctx.row[plane]) {
      line = at;
      at += plane ? chroma : luma;
    }
  return true;
}

template <class Pel>
void connect_records(MbEncoderContext<Pel>& ctx) {
  // The records point into their own buffers and at the shared source, so the context must stay
  // where it is from here on.
  for (LumaCodingRecord<Pel>& r : ctx.luma_rec) {
    r.src = ctx.mb_src[0];
    r.recon = r.recon_buf;
    r.dc_levels = r.dc_buf;
    r.levels = r.level_buf;
  }
  for (ChromaCodingRecord<Pel>& r : ctx.chroma_rec)
    for (int p = 0; p < 2; ++p) {
      r.src[p] = ctx.mb_src[1 + p];
      r.recon[p] = r.recon_buf[p];
      r.dc_levels[p] = r.dc_buf[p];
      r.ac_levels[p] = r.level_buf[p];
    }
}

// The value 2 means a careful decision in reference pictures only: costly tools work there, shortcuts in
// the others.
void choose_tools(MbContext& ctx) {
  const EncSettings& s = *ctx.settings;
  // Setting 2 gives 0 in a reference picture and 1 elsewhere; other values pass through.
  const auto fast = [&](int setting) { return setting == 2 ? 1 - ctx.ref_picture : setting; };
  ctx.fast_intra = fast(s.FastIntraDecision);
  ctx.fast_inter = fast(s.FastInterDecision);
  ctx.fast_sub_block = fast(s.FastSBME);
  ctx.fast_multi_ref = fast(s.FastMRME);
  ctx.rdo = s.RDOMode == 3 || (s.RDOMode == 2 && ctx.ref_picture);
  ctx.hadamard = s.HadamardTransform == 2 ? ctx.ref_picture : s.HadamardTransform;
  ctx.chroma_hadamard = ctx.hadamard && ctx.chroma_format;
  // Setting 3 becomes 2 in a reference picture and 1 elsewhere.
  ctx.sub_pel_mode = s.SubPelMode == 3 ? 1 + ctx.ref_picture : s.SubPelMode;
  ctx.subblock_mode = video_type_is(s.VideoType, kLongP2) ? 1 : s.SubBlockMode;
}

u32 pack_types(int i16x16, int i8x8, int i4x4) {
  // Each setting is itself a set of bits; the product moves it into its own field of the result.
  return static_cast<u32>(i16x16) * kAllow16x16 | static_cast<u32>(i8x8) * kAllow8x8 |
         static_cast<u32>(i4x4) * kAllow4x4;
}

void choose_intra_types(MbContext& ctx) {
  const EncSettings& s = *ctx.settings;
  ctx.intra_types = pack_types(s.EnableIntra_16x16, s.EnableIntra_8x8, s.EnableIntra_4x4);
  ctx.allowed_types = ctx.inter_slice ? pack_types(s.EnableInter_16x16, s.EnableInter_8x8, s.EnableInter_4x4)
                                      : ctx.intra_types;
}

void setup_estimator(MbContext& ctx) {
  MbWriterContext& w = ctx.trial_writer;
  // Clears the writer first, so the current record and the reference counts have to be set again,
  // which begin_mb does for each macroblock.
  w = {};
  w.sps = ctx.sps;
  w.pps = ctx.pps;
  w.slice_type = ctx.slice_type;
  w.mb_width = ctx.geom_mb->width;
  w.previous_qp = ctx.slice->qp;
  w.contexts = ctx.trial_contexts;
  ctx.trial_skip_run = 0;
  // Each row starts its estimates from the contexts of the slice, not from those the row above
  // ended with, so it needn't wait for them.
  std::memcpy(ctx.start_contexts, ctx.slice->contexts, kCabacContexts);
}

void position_mb(MbContext& ctx, int mb_addr) {
  const int width = ctx.geom_mb->width;
  // 1 only for the lower macroblock of an MBAFF pair, which has the odd address.
  const int bottom = ctx.mbaff & mb_addr;
  if (ctx.mbaff) {
    const int pair = mb_addr >> 1;
    // With 10 macroblocks in a row, address 25 is the lower one of pair 12, so mb_x = 32. Its mb_y
    // is 48 in a frame pair, 16 lines down, but 33 in a field pair, whose lower macroblock starts
    // on the very next line.
    ctx.mb_x = 16 * (pair % width);
    ctx.mb_y = 32 * (pair / width) + (bottom ? (ctx.field_mb ? 1 : 16) : 0);
    ctx.chroma_y = 16 * (pair / width) + (bottom ? (ctx.field_mb ? 1 : 8) : 0);
    ctx.bottom_field_offset = bottom && ctx.field_mb ? 2 : 0;
  } else {
    ctx.mb_x = 16 * (mb_addr % width);
    // Counted in lines of the frame even in a field picture, where a row of macroblocks spans 32
    // of them.
    ctx.mb_y = (16 << ctx.field_mb) * (mb_addr / width);
    ctx.chroma_y = ctx.mb_y / 2;
    ctx.bottom_field_offset = ctx.frame->is_bottom() ? 2 : 0;
  }
  ctx.chroma_x = ctx.mb_x / 2;
  // 4:2:2 has the full chroma height, so this replaces the halved value of both branches.
  if (ctx.chroma_format == 2) ctx.chroma_y = ctx.mb_y;
  ctx.mb_y_field = ctx.mb_y >> ctx.field_mb;

  MbRecord& rec = *ctx.cur_rec;
  // 0 for a frame macroblock, 1 for a field one, 2 for the lower field one of an MBAFF pair. In a
  // field picture bottom is 0, so the set is 1 for both parities.
  rec.list_set = ctx.field_mb + (ctx.field_mb & bottom);
}

void select_references(MbContext& ctx) {
  const RefPicLists& refs = ctx.frame->refs;
  // position_mb has to run first, since it sets list_set.
  const int set = ctx.cur_rec->list_set;
  for (int list = 0; list < 2; ++list) {
    ctx.num_ref_active[list] = refs.active[set][list];
    ctx.ref_list[list] = refs.list[set][list];
    ctx.trial_writer.active_refs[list] = refs.active[set][list];
  }
  ctx.list_aux[0] = refs.past[set];
  ctx.list_aux[1] = refs.future[set];
}

template <class Pel>
ptrdiff_t mb_offset(const MbEncoderContext<Pel>& ctx, int plane) {
  // Not doubled for fields, as mb_y already counts frame lines. Only the step from line to line
  // doubles, in the callers.
  const ptrdiff_t stride = geometry(ctx, plane).stride;
  return plane ? ctx.chroma_y * stride + ctx.chroma_x : ctx.mb_y * stride + ctx.mb_x;
}

template <class Pel>
void copy_source(MbEncoderContext<Pel>& ctx) {
  for (int plane = 0; plane < plane_count(ctx); ++plane) {
    const int width = mb_width_of(ctx, plane);
    // The copy is packed, its stride being the width of the macroblock. For a field macroblock the
    // source stride doubles, to take every other line.
    ctx.kernels->copy_h[width / 8](ctx.mb_src[plane], ctx.src_plane[plane] + mb_offset(ctx, plane), width,
                                   geometry(ctx, plane).stride << ctx.field_mb, mb_height_of(ctx, plane));
  }
}

template <bool AmongCores>
constexpr Prefetch kForResults = AmongCores ? Prefetch::kWrite : Prefetch::kRead;

template <int Width, bool AmongCores, class Pel>
[[gnu::always_inline]] inline void prefetch_plane(const MbEncoderContext<Pel>& ctx, int plane) {
  const unsigned column = ctx.mb_x / 16;
  const int rows = mb_height_of(ctx, plane);
  const ptrdiff_t stride = geometry(ctx, plane).stride << ctx.field_mb, at = mb_offset(ctx, plane);
  prefetch_ahead<Width>(ctx.src_plane[plane] + at, stride, rows, column);
  prefetch_ahead<Width, kForResults<AmongCores>>(ctx.rec_plane[plane] + at, stride, rows, column);
  if (!ctx.inter_slice) return;
  // The row above has searched the first lines of the references already, which helps only on the same core.
  // Few vectors leave the first reference.
  const int seen = !AmongCores ? 0 : plane ? 8 : 12;
  const ptrdiff_t first = at + ((plane ? 1 : 6) - seen) * stride;
  for (int list = 0; list <= ctx.b_slice; ++list)
    for (int i = 0; i < std::min(ctx.num_ref_active[list], plane ? 1 : kSearchSlots); ++i)
      prefetch_ahead<Width>(ctx.ref_list[list][i]->planes.template get<Pel>(plane) + first, stride,
                            seen + rows, column);
}

template <bool AmongCores, class Pel>
[[gnu::always_inline]] inline void prefetch_for_later_mbs(const MbEncoderContext<Pel>& ctx) {
  prefetch_plane<16, AmongCores>(ctx, 0);
  for (int plane = 1; plane < plane_count(ctx); ++plane) prefetch_plane<8, AmongCores>(ctx, plane);
  constexpr int kAhead = 2;
  if (ctx.mb_x / 16 + kAhead >= ctx.mb_width) return;  // the next row may be another thread's
  // An MBAFF pair takes two addresses, so two columns ahead means four addresses there.
  const int addr = ctx.cur_rec->mb_addr + (kAhead << ctx.mbaff);
  prefetch_record<kForResults<AmongCores>>(ctx.mb_records + addr);
  prefetch_record<kForResults<AmongCores>>(ctx.motion_records + addr);
  if (ctx.b_slice && !ctx.mbaff) prefetch_record(ctx.ref_list[1][0]->motion + addr);  // for direct prediction
}

template <class Pel>
void denoise_source(MbEncoderContext<Pel>& ctx) {
  const EncSettings& s = *ctx.settings;
  for (int plane = 0; plane < plane_count(ctx); ++plane) {
    // Strength 0 leaves the plane alone. Cb and Cr share one strength and one threshold.
    if (!(plane ? s.DenoiseStrengthC : s.DenoiseStrengthY)) continue;
    const int width = mb_width_of(ctx, plane);
    for (int y = 0; y < mb_height_of(ctx, plane); y += 8)
      for (int x = 0; x < width; x += 8)
        denoise_block(ctx.mb_src[plane] + y * width + x, width, ctx.coding->denoise_threshold[plane > 0],
                      (1 << ctx.coding->bit_depth) - 1, ctx.coding->tier);
  }
}

// Keeps the samples that later macroblocks of this row and of the next one predict from.
template <class Pel>
void store_intra_neighbours(MbEncoderContext<Pel>& ctx, int plane, const Pel* rec) {
  const int w = mb_width_of(ctx, plane), h = mb_height_of(ctx, plane);
  const int column = geometry(ctx, plane).padding + (plane ? ctx.chroma_x : ctx.mb_x);
  const int bottom = ctx.mbaff & ctx.cur_rec->mb_addr;
  // From here the left column lies in the line order of the frame, for a whole pair under MBAFF,
  // so the next pair may be of either kind. A macroblock overwrites just those lines that it has
  // itself predicted from; the other one of its pair still finds the old ones.
  Pel* left = ctx.left_col[plane] + h;
  Pel* corner = ctx.corner[plane];
  Pel** top = ctx.top_ptr[plane];
  Pel** row = ctx.row[plane];
  const auto keep_row = [&](Pel* to, int y) { std::copy_n(rec + y * w, w, to); };

  if (ctx.mbaff && ctx.field_mb) {
    // The sample above the last column is the corner of the next macroblock. It must be saved
    // before keep_row, because top and row may be the same line if one context codes all rows.
    corner[bottom] = top[bottom][w - 1];
    top[bottom] += w;
    keep_row(row[bottom] + column, h - 1);
    for (int y = 0; y < h; ++y) left[2 * y + bottom] = rec[y * w + w - 1];
  } else if (bottom) {
    // The upper macroblock left the sample of the last line above in corner[0]; it moves to
    // corner[1], where a frame macroblock looks. corner[0] then takes the line before it, for the
    // upper field. top[0] has already moved on, hence the index -1.
    corner[1] = corner[0];
    corner[0] = top[0][-1];
    top[1] += w;
    // The last two lines of the pair are the last ones of its two fields, so field and frame
    // macroblocks below both find what they need.
    keep_row(row[0] + column, h - 2);
    keep_row(row[1] + column, h - 1);
    for (int y = 0; y < h; ++y) left[h + y] = rec[y * w + w - 1];
  } else {
    corner[0] = top[ctx.mbaff][w - 1];
    // The corner of the lower macroblock is the last sample to the left of this one; it has to be
    // read before the loop below replaces that column.
    if (ctx.mbaff) corner[1] = left[h - 1];
    // Below the top macroblock of a frame pair lies the bottom one: it reads the line from there.
    keep_row(ctx.mbaff ? top[1] : row[0] + column, h - 1);
    top[0] += w;
    for (int y = 0; y < h; ++y) left[y] = rec[y * w + w - 1];
  }
}

}  // namespace

template <class Pel>
bool init_mb_encoder(MbEncoderContext<Pel>& ctx, const CodingContext& coding) {
  ctx.coding = &coding;
  ctx.settings = coding.settings;
  ctx.sps = coding.sps;
  ctx.geom_mb = coding.mb_map;
  ctx.geom_luma = coding.luma;
  ctx.geom_chroma = coding.chroma;
  ctx.chroma_format = coding.sps->chroma_format_idc;
  ctx.chroma_height = ctx.chroma_format == 2 ? 16 : 8;
  ctx.kernels = &coding.kernels<Pel>();
  ctx.intra = &coding.intra<Pel>();
  ctx.tq = &coding.tq<Pel>();
  // Half the range, which stands in for missing neighbours: 128 at 8 bits, 512 at 10.
  ctx.middle = static_cast<Pel>(1 << (coding.bit_depth - 1));
  connect_records(ctx);
  init_motion_search(ctx.me, coding.mv_cost);
  // Needs the strides set above. False means that the memory could not be had.
  return allocate_rows(ctx);
}

template <class Pel>
void setup_mb_encoder_for_slice(MbEncoderContext<Pel>& ctx, const SliceEncoder& slice) {
  const EncFrameContext& frame = *slice.context;
  ctx.slice = &slice;
  ctx.frame = &frame;
  // From here on the settings are those of the frame, no longer those given at initialisation.
  ctx.settings = &frame.settings;
  ctx.pps = frame.pps;
  ctx.mb_records = slice.mb_records;
  ctx.mb_width = ctx.geom_mb->width;
  ctx.first_mb = slice.first_mb;
  ctx.constrained_intra = ctx.pps->constrained_intra_pred_flag;
  ctx.motion_records = slice.picture->motion;
  for (int plane = 0; plane < plane_count(ctx); ++plane) {
    ctx.src_plane[plane] = frame.source.get<Pel>(plane);
    ctx.rec_plane[plane] = slice.picture->planes.get<Pel>(plane);
  }

  ctx.slice_type = slice.slice_type;
  ctx.inter_slice = slice.slice_type != kSliceI;
  ctx.b_slice = slice.slice_type == kSliceB;
  ctx.mbaff = ctx.sps->mb_adaptive_frame_field_flag;
  ctx.ref_picture = frame.is_reference();
  ctx.short_levels = !ctx.pps->entropy_coding_mode_flag && ctx.sps->profile_idc < kProfileHigh;
  // Both calls read the slice and picture flags set above, and the cost kernels below depend on
  // the hadamard flag chosen here.
  choose_tools(ctx);
  choose_intra_types(ctx);
  ctx.cost = ctx.hadamard ? &ctx.kernels->satd : &ctx.kernels->sad;
  ctx.qp = -1;  // the next set_mb_qp derives everything anew
  ctx.me.geom = ctx.geom_luma;
  // The nearer field: the first one of a later frame, the second one of an earlier frame. With equal
  // distances it's the bottom field.
  const DpbPicture* colocated = frame.refs.list[0][1][0];
  const int distance = ctx.b_slice && colocated ? colocated->poc - frame.poc : 0;
  // With a bottom field delay of 1, a picture 4 later gives 4 and so the top field, while one 4
  // earlier gives -4 and so the bottom field. Outside B slices the distance is 0.
  ctx.colocated_bottom = ctx.settings->bottom_field_delay() * distance <= 0;

  reset_left_samples(ctx);
  // mb_edge reads the line above without asking whether it is available, so samples of an earlier
  // slice must not linger there.
  std::fill(ctx.row_storage.begin(), ctx.row_storage.end(), ctx.middle);
}

template <class Pel>
void reset_left_samples(MbEncoderContext<Pel>& ctx) {
  // The arrays of the three planes lie one after another, so a single fill covers them all.
  std::fill_n(ctx.left_col[0], 3 * std::size(ctx.left_col[0]), ctx.middle);
  std::fill_n(ctx.corner[0], 3 * std::size(ctx.corner[0]), ctx.middle);
}

template <class Pel>
void begin_mb_row(MbEncoderContext<Pel>& ctx, const MbEncoderContext<Pel>* above, int first_column,
                  i16* levels) {
  // Without a context above, the row above was coded by this one, and its own lines still hold the
  // samples.
  const MbEncoderContext<Pel>& source = above ? *above : ctx;
  for (int plane = 0; plane < plane_count(ctx); ++plane)
    for (int i = 0; i < 2; ++i)
      ctx.top_ptr[plane][i] =
          source.row[plane][i] + geometry(ctx, plane).padding + first_column * mb_width_of(ctx, plane);
  ctx.level_cursor = levels;
  if (ctx.rdo) setup_estimator(ctx);
}

template <class Pel>
void begin_mb(MbEncoderContext<Pel>& ctx, int mb_addr) {
  ctx.cur_rec = &ctx.mb_records[mb_addr];
  ctx.cur_motion = &ctx.motion_records[mb_addr];
  ctx.cur_rec->slice = static_cast<u32>(ctx.slice->index);
  // Drops all flags of an earlier use except the field one. ctx.field_mb must therefore be decided
  // before this call.
  ctx.cur_rec->flags = ctx.field_mb ? u32{kMbField} : 0;
  for (QuantParams* q : {&ctx.qp_luma4x4, &ctx.qp_luma8x8, &ctx.qp_cb, &ctx.qp_cr}) q->field = ctx.field_mb;
  ctx.trial_writer.current = ctx.cur_rec;

  position_mb(ctx, mb_addr);
  setup_mb_neighbours(ctx);
  ctx.best_mb_flags = ctx.cur_rec->flags | kMbIntra16x16;
  select_references(ctx);

  if (ctx.among_cores)
    prefetch_for_later_mbs<true>(ctx);
  else
    prefetch_for_later_mbs<false>(ctx);
  copy_source(ctx);
  // Works on the copy, so the source picture stays as it is. The scale is 1 at 8 bits and 4 at 10.
  clamp_dark_samples(ctx.mb_src[0], ctx.settings->BlackLevel, 1 << (ctx.coding->bit_depth - 8));
  denoise_source(ctx);
}

template <class Pel>
void finish_mb(MbEncoderContext<Pel>& ctx) {
  if (ctx.rdo) {
    // Counts the skipped macroblocks in a row up to this one: after two skips it is 2, and any
    // other type sets it to 0.
    ctx.trial_skip_run = ctx.best_mb_flags & kMbSkip ? ctx.trial_skip_run + 1 : 0;
    // The contexts as the chosen coding left them are the start for the trials of the next
    // macroblock.
    std::memcpy(ctx.start_contexts, ctx.kept_contexts, kCabacContexts);
  }
  for (int plane = 0; plane < plane_count(ctx); ++plane) {
    // The trial records must hold the chosen coding by now, whichever attempt came last.
    const Pel* rec = plane ? ctx.trial_chroma().recon[plane - 1] : ctx.trial_luma().recon;
    const int width = mb_width_of(ctx, plane);
    ctx.kernels->copy_h[width / 8](ctx.rec_plane[plane] + mb_offset(ctx, plane), rec,
                                   geometry(ctx, plane).stride << ctx.field_mb, width,
                                   mb_height_of(ctx, plane));
    // Intra prediction takes samples from before deblocking, so they are kept apart from the
    // picture, which may be filtered later.
    store_intra_neighbours(ctx, plane, rec);
  }
}

#define INSTANTIATE(Pel)                                                                       \
  template bool init_mb_encoder(MbEncoderContext<Pel>&, const CodingContext&);                 \
  template void setup_mb_encoder_for_slice(MbEncoderContext<Pel>&, const SliceEncoder&);       \
  template void reset_left_samples(MbEncoderContext<Pel>&);                                    \
  template void begin_mb_row(MbEncoderContext<Pel>&, const MbEncoderContext<Pel>*, int, i16*); \
  template void begin_mb(MbEncoderContext<Pel>&, int);                                         \
  template void finish_mb(MbEncoderContext<Pel>&)
INSTANTIATE(u8);
INSTANTIATE(u16);
#undef INSTANTIATE

}  // namespace h264

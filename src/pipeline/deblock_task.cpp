#include <algorithm>

#include "deblock/deblock.h"
#include "pipeline/borders.h"
#include "pipeline/coding_slot.h"

namespace h264 {
namespace {

// Nobody looks at the filtered samples of a picture that is neither referred to, nor measured, nor shown.
bool filtered_samples_needed(const EncFrameContext& c) {
  if (c.settings.DeblockMode == kFilterNothing) return false;
  return c.is_reference() || c.settings.CalcQuality || (c.frame && c.frame->preview[1]);
}

// All slices share the picture's type, lists and quantiser, and so the first one's filter offsets.
DeblockSlice describe_slices(const CodingSlot& slot) {
  const EncFrameContext& c = *slot.context;
  const SliceEncoder& first = slot.slices[0];
  DeblockSlice s;
  s.slice_type = first.slice_type;
  s.mode = c.settings.DeblockMode;
  s.filter_offset_a = 2 * first.header.slice_alpha_c0_offset_div2;
  s.filter_offset_b = 2 * first.header.slice_beta_offset_div2;
  for (int set = 0; set < 3; ++set)
    for (int list = 0; list < 2; ++list)
      for (int i = 0; i < c.refs.active[set][list]; ++i)
        s.set_reference(set, list, i, c.refs.list[set][list][i]->id);
  return s;
}

DeblockPicture describe_picture(const CodingSlot& slot, const DeblockSlice& slices) {
  const EncFrameContext& c = *slot.context;
  const CodingContext& coding = *slot.slices[0].coding;
  const int field = c.is_field();
  DeblockPicture p;
  p.mbs = slot.mb_records;
  p.mb_width = coding.mb_width();
  p.mb_height = coding.mb_height() >> field;
  p.slices = {&slices, 1};
  p.mbaff = coding.mbaff();
  p.chroma_format = coding.sps->chroma_format_idc;
  p.chroma_qp_offset[0] = c.pps->chroma_qp_index_offset;
  p.chroma_qp_offset[1] = c.pps->second_chroma_qp_index_offset;
  p.bit_depth = coding.bit_depth;
  p.planes = slot.picture->planes;
  p.luma_stride = coding.luma->stride << field;
  p.chroma_stride = coding.chroma->stride << field;
  p.tier = coding.tier;
  return p;
}

// Rows as the filter counts them: pairs in MBAFF frames.
void pad_rows(const CodingSlot& slot, int first, int end) {
  const CodingContext& coding = *slot.slices[0].coding;
  pad_picture_borders(*slot.picture, coding.deep(), first << coding.mbaff(), end << coding.mbaff());
}

// The next picture waits for a reference; nobody waits for the others.
bool filters_early(const CodingSlot& slot) { return slot.works_ahead && slot.context->is_reference(); }

// What has not been done behind the analysis.
void deblock_picture_task(CodingSlot& slot) {
  const EncFrameContext& c = *slot.context;
  const DeblockSlice slices = describe_slices(slot);
  const DeblockPicture picture = describe_picture(slot, slices);
  const int first_row = slot.filtered.next_row();
  if (filtered_samples_needed(c)) {
    SharedThreadPool* pool = slot.slice_jobs[0]->pool;
    deblock_picture(picture, slot.filter_rows, pool, pool->GetThreadCount() + 1, first_row);
  }
  if (c.is_reference()) pad_rows(slot, std::max(first_row - 1, 0), picture.mb_height >> picture.mbaff);
}

}  // namespace

// Intra prediction has its own copy of the unfiltered samples.
void deblock_behind(CodingSlot& slot, const Wavefront& analysis) {
  if (!filters_early(slot) || slot.slice_count > 1) return;
  slot.filtered.catch_up(analysis, [&](int row) {
    if (filtered_samples_needed(*slot.context)) {
      const DeblockSlice slices = describe_slices(slot);
      deblock_row(describe_picture(slot, slices), row);
    }
    if (row > 0) pad_rows(slot, row - 1, row);  // its last lines have just been filtered
  });
}

void deblock_after_analysis(CodingSlot& slot) {
  if (filters_early(slot)) deblock_picture_task(slot);
}

void start_deblocking(CodingSlot& slot) {
  const EncFrameContext& c = *slot.context;
  if (filters_early(slot) || (!c.is_reference() && !filtered_samples_needed(c))) return;
  const auto task = [](void* argument) {
    deblock_picture_task(*static_cast<CodingSlot*>(argument));
    return 0;
  };
  // Without memory for another task the caller does the work.
  if (!slot.filter_group->Fork(task, &slot, reinterpret_cast<uintptr_t>(&slot))) task(&slot);
}

}  // namespace h264

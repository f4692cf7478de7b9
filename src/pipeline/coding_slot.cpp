/*
 * Prepares a slot's buffers, slices and thread groups once, then starts its slice jobs for each
 * picture. init_coding_slot allocates everything and links each SliceJob to its slot and
 * SliceEncoder. start_slice_encoding resets the state and forks the encoding, and
 * start_slice_writing forks the writing over the same jobs.
 */
#include "pipeline/coding_slot.h"

#include <algorithm>

#include "pipeline/weights.h"

namespace h264 {
namespace {

constexpr size_t kFirstHeaderBytes = 1 << 16;  // both writers grow

bool allocate_slot(CodingSlot& slot, int index, const CodingContext& coding, const QuantTables& quant,
                   SharedThreadPool& pool, CExtAllacator allocator) {
  const EncSettings& settings = *coding.settings;
  // With field pictures a slot codes one field, which has half of the frame's macroblocks.
  const int mb_count = coding.mb_map->plane_size >> coding.sps->field_pictures;
  if (!slot.records.allocate(mb_count, allocator)) return false;
  for (int i = 0; i < mb_count; ++i) slot.records[i].mb_addr = i;
  if (!slot.headers.allocate(kFirstHeaderBytes, allocator)) return false;
  if (!slot.output.allocate(size_t(mb_count) * 64 + 1024, allocator)) return false;

  const std::vector<SliceSpan> spans =
      partition_picture(settings.SliceArgument, coding.mb_width(), coding.mb_height(), settings.InterlaceMode,
                        settings.VideoType);
  // The full number of slices is made at once, since the jobs and slot.slices refer to the
  // elements, which must not move afterwards.
  slot.slice_records = HostVector<SliceEncoder>(spans.size(), allocator);
  slot.slice_jobs = HostVector<HostPtr<SliceJob>>(allocator);
  for (size_t i = 0; i < spans.size(); ++i) {
    SliceEncoder& slice = slot.slice_records[i];
    slice.index = static_cast<i32>(i);
    slice.quant = &quant;
    slot.slice_jobs.push_back(make_host<SliceJob>(allocator));
    slot.slice_jobs.back()->slot = &slot;
    if (!init_slice_job(*slot.slice_jobs.back(), slice, spans[i], coding, &pool, allocator)) return false;
  }
  if (!slot.filter_rows.init(coding.mb_height(), allocator)) return false;
  // Asks for two even with a single slice.
  slot.slice_group = make_host<ForkJoin>(allocator, pool, std::max<int>(2, spans.size()), allocator);
  slot.filter_group = make_host<ForkJoin>(allocator, pool, 2, allocator);

  slot.index = index;
  slot.mb_records = slot.records.data();
  slot.header_writer = &slot.headers;
  slot.output_writer = &slot.output;
  slot.slices = slot.slice_records.data();
  slot.slice_count = static_cast<i32>(spans.size());
  return true;
}

// Without memory for another task the caller does the work.
void run_job(CodingSlot& slot, TaskFunction function, SliceJob& job) {
  if (!slot.slice_group->Fork(function, &job, reinterpret_cast<uintptr_t>(job.slice))) function(&job);
}

}  // namespace

int init_coding_slot(CodingSlot& slot, int index, const CodingContext& coding, const QuantTables& quant,
                     SharedThreadPool& pool, CExtAllacator allocator) {
  try {
    // Both ways to run out of memory, a failed allocate and a thrown bad_alloc, end in the same
    // code 2.
    return allocate_slot(slot, index, coding, quant, pool, allocator) ? 0 : 2;
  } catch (const std::bad_alloc&) {
    return 2;
  }
}

void start_slice_encoding(CodingSlot& slot, int qp, bool likely_final) {
  EncFrameContext& c = *slot.context;
  build_weighted_references(c, *slot.slices[0].coding);
  c.slices_encoded = 0;
  // Tasks still running from the slot's previous use must end before the slices they work on are
  // overwritten.
  slot.slice_group->Join();
  slot.works_ahead = likely_final && slot.slice_jobs[0]->threads > 1;  // a single thread gains nothing
  slot.filtered.reset();
  for (int i = 0; i < slot.slice_count; ++i) {
    SliceEncoder& slice = slot.slices[i];
    slice.context = &c;
    slice.picture = slot.picture;
    slice.mb_records = slot.mb_records;
    // The standard demands a nonzero nal_ref_idc for IDR slices and zero for pictures that nothing
    // refers to.
    slice.nal.nal_ref_idc = c.is_idr() ? 3 : c.is_reference() ? 2 : 0;
    slice.nal.nal_unit_type = c.is_idr() ? kNalIdrSlice : kNalSlice;
    slice.nal.start_code = c.settings.AnnexB;
    slice.qp = std::clamp(qp, 0, 51);
    slice.emergency = c.emergency;
  }
  // A loop of its own, because run_job may encode on this very thread: by then all slices must
  // carry the new picture's state.
  for (const auto& job : slot.slice_jobs) run_job(slot, encode_slice_job, *job);
}

// Returns without a Join, so the writing may still be under way afterwards.
void start_slice_writing(CodingSlot& slot) {
  for (const auto& job : slot.slice_jobs) run_job(slot, write_slice_job, *job);
}

}  // namespace h264

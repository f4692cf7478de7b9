/*
 * Turns source frames into contexts that are ready for coding, and keeps the running counters of
 * time, frame numbers and IDR numbers. Contexts circulate between two lists: GetFrame hands out
 * the oldest of ready_, and when that is empty it fetches a source frame, takes one context from
 * free_ for each picture in it, fills it and queues it. ReleaseFrame puts the context back. The
 * counters move on while pictures are prepared, so preparing has to follow coding order. Init
 * comes before any fetch, as it creates the contexts and sets the source.
 */
#include "pipeline/enc_queue.h"

#include "pipeline/inque/queue_config.h"
#include "runtime/clock.h"
#include "runtime/cpu.h"
#include "settings/presets/video_types.h"

namespace h264 {
namespace {

// A buffering period begins with every IDR picture, and with the other I pictures that bring parameter sets.
bool starts_buffering_period(const EncFrameContext& c) {
  const EncSettings& s = c.settings;
  if (c.is_idr()) return true;
  if (c.type != kPictureI || !c.opens_frame()) return false;
  if (video_type_is(s.VideoType, kLongXavc)) return true;
  if (s.StreamType < 2 || video_type_is(s.VideoType, kIntraFormat)) return false;
  // The buffering period of disc formats stands behind the sequence parameter set.
  return video_type_is(s.VideoType, kHdDvdBd) ? s.WriteSPS != 0 : s.WritePPS != 0;
}

void set_source_planes(EncFrameContext& c, const SourcePicture& source, bool deep) {
  c.source = source.planes;
  if (!c.is_bottom()) return;
  for (int i = 0; i < 3; ++i) {
    // The lines of both fields alternate in memory, so the bottom field starts one line down.
    // Strides count samples but the origin moves in bytes: a stride of 2048 becomes a step of 4096
    // when deep.
    const i64 line = i64{i == 0 ? c.luma->stride : c.chroma->stride} << deep;
    if (c.source.origin[i]) c.source.origin[i] = static_cast<u8*>(c.source.origin[i]) + line;
  }
}

void copy_analysis(EncFrameContext& c, const SourcePicture& source, int bit_depth) {
  c.complexity = source.complexity;
  c.intra_cost = source.intra_cost ? source.intra_cost : source.complexity;
  c.intra_mb_count = source.intra_mb_count;
  c.inter_mb_count = source.inter_mb_count;
  c.static_mb_count = source.static_mb_count;
  c.grain_estimate = source.grain_estimate;
  constexpr i32 kMidGrey = 128;  // where nothing was measured
  // Brought to the scale of 8 bits: a mean of 512 at 10 bits becomes 128.
  c.luma_mean = source.luma_mean < 0 ? kMidGrey : source.luma_mean >> (bit_depth - 8);
}

// What the coding of an earlier picture left behind.
void reset_frame_context(EncFrameContext& c, const CodingContext& coding) {
  c.luma = coding.luma;
  c.chroma = coding.chroma;
  c.mb_map = coding.mb_map;
  // A copy, taken anew for each picture: a change of settings reaches the pictures prepared after
  // it and leaves those already in coding alone.
  c.settings = *coding.settings;
  c.refresh = coding.refresh;
  c.pps = nullptr;
  c.picture = nullptr;
  c.refs = {};
  c.weights.reset();
  c.adaptive_ref_pic_marking_mode_flag = 0;
  c.marking[0] = {};
  c.repeat_parameter_sets = c.emergency = 0;
  c.qp = c.max_qp = 0;
  c.min_qp = 51;
  c.qp_sum = c.slice_bits = c.estimated_bits = c.accounted_bits = c.access_unit_bits = 0;
  c.average_qp = 0;
  c.size_ratio = 1;
  c.largest_slice_bits = c.recode_count = c.write_count = c.final_attempt = 0;
  c.initial_removal_delay = c.initial_removal_delay_offset = 0;
  c.fullness_before = c.fullness_after = c.filler_bytes = 0;
  c.sps_written = c.pps_written = 0;
  c.pps_offset = 0;
  c.sei_mask = 0;
  c.timing = {};
}

}  // namespace

CEncQueue::CEncQueue(CExtAllacator allocator)
    : allocator_(allocator), contexts_(allocator), slots_(allocator), free_(allocator), ready_(allocator) {}

// Members go in reverse order of declaration: the slots first, then the contexts, the tables and
// the queue's own pool, which the slots were set up with.
CEncQueue::~CEncQueue() = default;

int CEncQueue::Init(const CodingContext& coding, const PpsList& pps, FrameSource* source,
                    SharedThreadPool* pool, int slot_count) try {
  if (!source) return -2;
  const EncSettings& settings = *coding.settings;
  coding_ = &coding;
  source_ = source;
  idr_number_ = video_type_is(settings.VideoType, kCycledIdrNumbers) ? 2 : -1;
  // Makes NextRemovalDelay() return CpbRemovalDelay for the first picture, when running_time_ is
  // still 0.
  gop_start_ = -settings.CpbRemovalDelay;

  pool_ = pool;
  if (!pool) {
    const int threads = settings.NumThreads == 1 ? -2 : settings.NumThreads < 0 ? 1 : settings.NumThreads;
    own_pool_ =
        make_host<SharedThreadPool>(allocator_, allocator_, threads, query_cpu_info().logical_processors);
    pool_ = own_pool_.get();
    if (pool_->TakeStatus() != 0) return -1;
  }

  quant_ = make_host<QuantTables>(allocator_);
  SetQuantTables(pps);

  // Neither list can hold more than the slot_count + 1 contexts, so moving them about later takes
  // no memory.
  free_.reserve(slot_count + 1);
  ready_.reserve(slot_count + 1);
  // One context more than there are slots: even a single slot leaves two, which a field pair needs
  // at once.
  for (int i = 0; i <= slot_count; ++i) {
    contexts_.push_back(make_host<EncFrameContext>(allocator_));
    EncFrameContext& c = *contexts_.back();
    reset_frame_context(c, coding);
    c.aq_map.resize(coding.mb_map->plane_size);
    free_.push_back(&c);
  }
  for (int i = 0; i < slot_count; ++i) {
    slots_.push_back(make_host<CodingSlot>(allocator_));
    if (const int result = init_coding_slot(*slots_.back(), i, coding, *quant_, *pool_, allocator_))
      return result;
  }
  return ReserveLookahead(lookahead_depth(settings, slot_count));
} catch (const std::bad_alloc&) {
  return 2;
}

// PrepareNext copies following_ into a context, so both need the capacity; within it the copy
// allocates nothing. Init calls this last because the contexts must exist.
int CEncQueue::ReserveLookahead(i32 frames) try {
  following_.reserve(frames);
  for (auto& context : contexts_) context->lookahead.reserve(frames);
  return 0;
} catch (const std::bad_alloc&) {
  return 2;
}

// Refills the one set of tables in place, so the reference that the slots were given in Init stays
// valid.
void CEncQueue::SetQuantTables(const PpsList& pps) {
  const ScalingLists& lists = pps.record[0].scaling;  // the same in every picture parameter set
  fill_quant_tables(*quant_, scaling_weights(lists.list_4x4, lists.list_8x8),
                    coding_->settings->QuantOptimization);
}

EncFrameContext* CEncQueue::GetFrame(bool may_block) {
  if (ready_.empty() && !FetchFromInput(may_block)) return nullptr;
  EncFrameContext* context = ready_.front();
  ready_.erase(ready_.begin());
  context->start_stamp = read_time_counter(context->settings.PreciseTimeMeasurement);
  return context;
}

bool CEncQueue::FetchFromInput(bool may_block) {
  const size_t needed = coding_->field_pictures() ? 2 : 1;
  // Checked before the source is asked: a frame once taken must find a context for each of its
  // pictures.
  if (free_.size() < needed) return false;
  if (!may_block && source_->PendingCount() == 0) return false;
  SourceFrameData* frame = source_->GetFrame(following_);
  if (!frame) return false;

  const FrameInfo& info = frame->info;
  const u32 idr = info.idr ? u32{kPicIdr} : 0;
  if (!frame->picture.field_pair) {
    PrepareNext(*frame, kPicFrame | idr, info.decision, following_);
  } else {
    const EncSettings& settings = *coding_->settings;
    const u32 first = settings.TopFieldFirst ? u32{kPicTop} : u32{kPicBottom};
    PrepareNext(*frame, first | kPicFirstField | idr, info.decision, following_);
    const i32 second_type =
        info.decision == kPictureI && settings.MaxIntraPeriod != 1 ? i32{kPictureP} : info.decision;
    PrepareNext(*frame, first ^ (kPicTop | kPicBottom), second_type, following_);
  }
  // Counted after both fields are prepared, so that they share a base: frame 5 gives the coding
  // numbers 10 and 11.
  ++fetched_frames_;
  return true;
}

void CEncQueue::PrepareNext(SourceFrameData& frame, u32 flags, i32 type,
                            const std::vector<LookaheadEntry>& following) {
  EncFrameContext& c = *free_.front();
  free_.erase(free_.begin());
  reset_frame_context(c, *coding_);
  c.lookahead = following;
  prepare_frame_context(c, frame, flags, type);
  ready_.push_back(&c);
}

void CEncQueue::prepare_frame_context(EncFrameContext& c, SourceFrameData& frame, u32 flags, i32 type) {
  const FrameInfo& info = frame.info;
  const int second = flags & (kPicFrame | kPicFirstField) ? 0 : 1;
  const int pictures = flags & kPicFrame ? 1 : 2;  // of a source frame

  c.type = type == kPictureB && info.reference ? kPictureRefB : type;
  c.flags = c.type == kPictureI ? flags : flags & ~kPicIdr;
  c.source_mode = frame.analysis ? frame.analysis->kind : 0;
  c.poc = 2 * info.number + second;
  c.display_number = 2 * info.frame_counter + second;
  c.coding_number = 2 * fetched_frames_ + second;
  c.pts = info.presentation_time + second;
  c.dts = (frame.analysis ? frame.analysis->decode_time : 0) + second;
  c.pic_struct = info.pic_struct;

  if (c.is_idr()) {
    // An IDR picture restarts both counts. Only reference pictures advance frame_num_, after
    // taking their own number: IDR, P, a B without references to it, P get 0, 1, 2, 2.
    c.poc = frame_num_ = 0;
    // With cycled numbers the sequence is 3, 4, 5, 3 and so on. The 6 given behind a precoded unit
    // is outside that cycle, and the next IDR picture goes from it to 7 and so back to 3.
    if (++idr_number_ > 5 && video_type_is(c.settings.VideoType, kCycledIdrNumbers)) idr_number_ = 3;
    // The host's own unit before this picture has 3, 4 or 5; which one is settled when it's delivered.
    if (behind_precoded_ && idr_number_ <= 5) idr_number_ = 6;
  }
  // Set after the test above, which has to see the value of the frame before.
  behind_precoded_ = frame.precoded.size > 0;
  c.idr_number = idr_number_;
  c.frame_num = frame_num_;
  if (info.reference || info.idr) {
    c.flags |= kPicReference;
    if (!(flags & kPicFirstField)) ++frame_num_;  // both fields have the same number
  }

  c.duration = info.duration / pictures;
  // Needs type and flags to be final, since they decide whether a period starts; the call may add
  // kPicGopStart.
  AdvanceClock(c, starts_buffering_period(c));
  c.dpb_output_delay = frame.analysis ? frame.analysis->output_delay : 0;

  set_source_planes(c, frame.picture, coding_->deep());
  copy_analysis(c, frame.picture, coding_->bit_depth);
  c.frame = &frame;
  c.lookahead_depth = source_->LookaheadDepth();
  c.end_in_sight = static_cast<i32>(c.lookahead.size()) < c.lookahead_depth;
  // Counts this picture too: with three frames behind it, the first field of a pair has 8 left and
  // the second 7.
  c.pictures_left = (static_cast<i32>(c.lookahead.size()) + 1) * pictures - second;
}

void CEncQueue::AdvanceClock(EncFrameContext& c, bool starts_period) {
  c.start_time = running_time_;
  // Read before gop_start_ moves, so a picture that starts a period is still timed from the
  // previous one. With periods at ticks 0 and 24, the picture at 24 gets a delay of 24 but a
  // gop_time of 0.
  c.cpb_removal_delay = NextRemovalDelay();
  running_time_ += c.duration;
  if (starts_period) {
    c.flags |= kPicGopStart;
    gop_start_ = c.start_time;
  }
  c.gop_time = static_cast<i32>(c.start_time - gop_start_);
}

// Advances the clock and the coding number as a queued picture would, but leaves frame_num_ and
// idr_number_ as they are.
void CEncQueue::CountForeignPicture(EncFrameContext& c) {
  c.coding_number = 2 * fetched_frames_ + !c.opens_frame();
  AdvanceClock(c, c.flags & (kPicIdr | kPicGopStart));
  if (!(c.flags & kPicFirstField)) ++fetched_frames_;
}

void CEncQueue::ReleaseFrame(EncFrameContext* context) {
  // The second field still uses the source frame, so a first field leaves it alone; the fields
  // must be released in that order.
  if (!(context->flags & kPicFirstField)) source_->ReturnFrame(context->frame);
  context->frame = nullptr;
  free_.push_back(context);
}

}  // namespace h264

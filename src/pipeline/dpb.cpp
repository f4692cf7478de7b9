#include "pipeline/dpb.h"

#include <algorithm>

#include "pipeline/ref_lists.h"
#include "pipeline/weights.h"
#include "runtime/side_by_side.h"

namespace h264 {

struct CDPBQueue::PlaneSet {
  AlignedBuffer<u8> planes[3], weighted_luma, aux;
  AlignedBuffer<MbMotionRecord> motion;
  DpbPicture frame, top, bottom;
  int users = 0;  // entries acquired and not released
};

namespace {

// Where a frame or field starts in a plane's buffer. Interlaced coding has twice the rows above and below, so
// that each field has all of its own.
void* origin_of(AlignedBuffer<u8>& buffer, const PlaneGeometry& g, bool interlaced, bool bottom, int pel) {
  if (!buffer) return nullptr;
  const i64 row = (i64{g.padding} << interlaced) + bottom;
  return buffer.data() + (row * g.stride + g.padding) * pel;
}

void set_dpb_picture_ids(DpbPicture& p, i32 type, i32 poc, i32 frame_num, i32 idr_number) {
  p.type = type;
  p.poc = poc;
  p.frame_num = frame_num;
  p.idr_number = idr_number;
  p.luma_mean = -1;
}

}  // namespace

CDPBQueue::CDPBQueue(CExtAllacator allocator)
    : allocator_(allocator), sets_(allocator), free_(allocator), references_(allocator) {}

CDPBQueue::~CDPBQueue() = default;

int CDPBQueue::Init(const CodingContext& coding, int in_flight, SharedThreadPool* pool) {
  coding_ = &coding;
  in_flight = std::max(in_flight, 1);
  const bool complete = MakeSets(coding.sps->max_num_ref_frames + in_flight, pool);
  // A running session that finds no memory goes on with the references that it has room for.
  reference_limit_ = std::min(coding.sps->max_num_ref_frames, static_cast<int>(sets_.size()) - in_flight);
  return complete ? 0 : 2;
}

// Side by side: the first touch of their memory is most of the time that a session takes to start.
bool CDPBQueue::MakeSets(size_t count, SharedThreadPool* pool) try {
  sets_.reserve(count);
  free_.reserve(count);
  references_.reserve(count + 1);
  const int missing = static_cast<int>(count - std::min(count, sets_.size()));
  HostVector<HostPtr<PlaneSet>> made(missing, allocator_);
  run_side_by_side(missing, pool, missing, [&](int i) { made[i] = MakeSet(); });
  for (auto& set : made)
    if (set) AddSet(std::move(set));
  if (sets_.size() < count) return false;
  return std::all_of(sets_.begin(), sets_.end(), [this](auto& set) { return AddWeightedPlane(*set); });
} catch (const std::bad_alloc&) {
  return false;
}

HostPtr<CDPBQueue::PlaneSet> CDPBQueue::MakeSet() const try {
  const CodingContext& c = *coding_;
  const int pel = c.deep() ? 2 : 1;
  const bool interlaced = !c.sps->frame_mbs_only_flag;
  const int mb_count = c.mb_map->plane_size;

  auto set = make_host<PlaneSet>(allocator_);
  const PlaneGeometry* geometry[3] = {c.luma, c.chroma, c.chroma};
  for (int i = 0; i < 3; ++i) {
    const size_t bytes = size_t(geometry[i]->buffer_size) * pel;
    if (bytes && !set->planes[i].allocate(bytes, allocator_)) return {};
  }
  if (c.aux->aux_format_idc >= 1 && !c.deep() && !set->aux.allocate(c.luma->buffer_size, allocator_))
    return {};
  if (!set->motion.allocate(mb_count, allocator_)) return {};

  DpbPicture* entries[3] = {&set->frame, &set->top, &set->bottom};
  for (int e = 0; e < 3; ++e) {
    DpbPicture& p = *entries[e];
    const bool bottom = e == 2;
    p.luma = c.luma;
    p.chroma = c.chroma;
    p.motion = set->motion.data() + (bottom ? mb_count / 2 : 0);
    for (int i = 0; i < 3; ++i)
      p.planes.origin[i] = origin_of(set->planes[i], *geometry[i], interlaced, bottom, pel);
    p.aux = origin_of(set->aux, *c.luma, interlaced, bottom, 1);
    p.frame = entries[0];
    p.top = entries[1];
    p.bottom = entries[2];
    p.flags = e == 0 ? kPicFrame : e == 1 ? kPicTop : kPicBottom;
  }
  if (!AddWeightedPlane(*set)) return {};
  return set;
} catch (const std::bad_alloc&) {
  return {};
}

void CDPBQueue::AddSet(HostPtr<PlaneSet> set) {
  u32 id = static_cast<u32>(sets_.size()) * 3;
  for (DpbPicture* p : {&set->frame, &set->top, &set->bottom}) p->id = ++id;
  free_.push_back(&set->frame);
  sets_.push_back(std::move(set));
}

// A change of settings may ask for weights later than the set was made.
bool CDPBQueue::AddWeightedPlane(PlaneSet& set) const {
  const CodingContext& c = *coding_;
  if (set.weighted_luma || !(c.settings->WeightedPred || c.settings->WeightedBiPred)) return true;
  const int pel = c.deep() ? 2 : 1;
  if (!set.weighted_luma.allocate(size_t(c.luma->buffer_size) * pel, allocator_)) return false;
  for (DpbPicture* p : {&set.frame, &set.top, &set.bottom})
    p->weighted_luma =
        origin_of(set.weighted_luma, *c.luma, !c.sps->frame_mbs_only_flag, p == &set.bottom, pel);
  return true;
}

DpbPicture* CDPBQueue::AcquirePicture(u32 flags) {
  DpbPicture* picture = nullptr;
  if (!(flags & (kPicFrame | kPicFirstField))) {
    picture = std::exchange(second_field_, nullptr);
  } else {
    if (second_field_) Release(*std::exchange(second_field_, nullptr));  // the last pair was cut short
    if (free_.empty()) return nullptr;
    DpbPicture* frame = free_.front();
    free_.erase(free_.begin());
    PlaneSet& set = *sets_[(frame->id - 1) / 3];
    set.users = flags & kPicFrame ? 1 : 2;
    picture = flags & kPicFrame ? frame : flags & kPicTop ? frame->top : frame->bottom;
    if (!(flags & kPicFrame)) second_field_ = flags & kPicTop ? frame->bottom : frame->top;
  }
  if (picture) picture->flags = flags;
  return picture;
}

// B pictures come behind the anchor that they are shown before, so theirs may be the group before the last.
i32 CDPBQueue::GroupStart(const EncFrameContext& c) {
  if (c.type == kPictureI && c.opens_frame()) {
    earlier_group_start_ = c.is_idr() ? c.poc : group_start_;
    group_start_ = c.poc;
  }
  return c.poc < group_start_ ? earlier_group_start_ : group_start_;
}

void CDPBQueue::SetupReferences(DpbPicture& picture, EncFrameContext& c) {
  c.picture = &picture;
  set_dpb_picture_ids(picture, c.type, c.poc, c.frame_num, c.idr_number);
  build_reference_lists(c, references_, GroupStart(c), coding_->mbaff());
  build_marking_commands(c, references_, *coding_->sps);
  estimate_weights(c, *coding_);
}

void CDPBQueue::StorePicture(DpbPicture& picture, const MarkingCommand* commands) {
  if (!(picture.flags & kPicReference)) return Release(picture);

  picture.flags |= kPicShortTerm;
  if (coding_->mbaff())
    for (DpbPicture* field : {picture.top, picture.bottom})
      set_dpb_picture_ids(*field, picture.type, picture.poc, picture.frame_num, picture.idr_number);
  ApplyMmco(picture, commands);
  if (std::find(references_.begin(), references_.end(), picture.frame) == references_.end())
    references_.push_back(picture.frame);
  SlidingWindow();
}

void CDPBQueue::Release(DpbPicture& entry) {
  entry.flags &= ~kPicShortTerm;
  if (--sets_[(entry.id - 1) / 3]->users == 0) free_.push_back(entry.frame);
}

// Ends the time of a frame or of both fields as references.
void CDPBQueue::Unmark(DpbPicture& frame) {
  std::erase(references_, &frame);
  for (DpbPicture* entry : {frame.frame, frame.top, frame.bottom})
    if (entry->flags & kPicShortTerm) Release(*entry);
}

void CDPBQueue::ApplyMmco(const DpbPicture& picture, const MarkingCommand* commands) {
  const bool frame = picture.flags & kPicFrame;
  for (; commands && commands->operation; ++commands) {
    if (commands->operation != 1) continue;
    // Fields come in pairs: the command for the other parity, whose number is even, takes both.
    const int number = frame ? picture.frame_num - (commands->difference_of_pic_nums_minus1 + 1)
                             : 2 * picture.frame_num - commands->difference_of_pic_nums_minus1;
    const auto named = [&](const DpbPicture* reference) {
      const DpbPicture& p = frame                     ? *reference
                            : picture.flags & kPicTop ? *reference->top
                                                      : *reference->bottom;
      return p.idr_number == picture.idr_number && (frame ? p.frame_num : 2 * p.frame_num) == number;
    };
    const auto found = std::find_if(references_.begin(), references_.end(), named);
    if (found != references_.end()) Unmark(**found);
  }
}

void CDPBQueue::SlidingWindow() {
  // More than one has to go after a change of settings.
  while (static_cast<int>(references_.size()) > reference_limit_) Unmark(*references_.front());
}

}  // namespace h264

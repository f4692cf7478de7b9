// The decoded picture buffer: planes to reconstruct into, and the references among them. One plane set serves
// a frame or its two fields. Only the encoding thread calls it.
#pragma once

#include "records/picture.h"
#include "runtime/host.h"
#include "runtime/thread_pool.h"
#include "settings/coding_context.h"

namespace h264 {

class CDPBQueue {
 public:
  explicit CDPBQueue(CExtAllacator allocator);
  ~CDPBQueue();

  // Room for the references and for `in_flight` pictures in coding. A later call takes over a new number of
  // references and only grows. Returns 0, or 2 when memory runs out: then there are fewer references.
  int Init(const CodingContext& coding, int in_flight, SharedThreadPool* pool = nullptr);

  // A picture to reconstruct into; a second field gets the planes of the first. Null when none is free,
  // which more than `in_flight` pictures at a time can bring about.
  DpbPicture* AcquirePicture(u32 context_flags);

  // Gives the picture its identity and the context its reference lists, weights and marking commands. The
  // picture before it in coding order must be stored.
  void SetupReferences(DpbPicture& picture, EncFrameContext& context);

  // The picture is coded and filtered: keeps it as a reference as the standard marks it (clause 8.2.5), or
  // gives it back. Its samples stay untouched until it is delivered: sets are reused in the order in which
  // they became free, and each stored picture puts another one in line.
  void StorePicture(DpbPicture& picture, const MarkingCommand* commands);

 private:
  struct PlaneSet;

  bool MakeSets(size_t count, SharedThreadPool* pool);
  HostPtr<PlaneSet> MakeSet() const;  // null without memory
  void AddSet(HostPtr<PlaneSet> set);
  bool AddWeightedPlane(PlaneSet& set) const;
  i32 GroupStart(const EncFrameContext& context);  // once for each picture
  void Release(DpbPicture& entry);
  void Unmark(DpbPicture& frame);
  void ApplyMmco(const DpbPicture& picture, const MarkingCommand* commands);
  void SlidingWindow();

  const CExtAllacator allocator_;
  const CodingContext* coding_ = nullptr;
  int reference_limit_ = 0;  // frames
  HostVector<HostPtr<PlaneSet>> sets_;
  HostVector<DpbPicture*> free_;        // frame entries, longest free first
  HostVector<DpbPicture*> references_;  // frame entries in storage order
  DpbPicture* second_field_ = nullptr;  // partner of the last first field
  // Order counts of the last two I frames, which may leave the references before their groups end.
  i32 group_start_ = 0, earlier_group_start_ = 0;
};

}  // namespace h264

// The units that open an access unit: delimiter, parameter sets and SEI messages, in the order and with the
// sizes that each kind of stream asks for.
#pragma once

#include "records/picture.h"
#include "runtime/host.h"
#include "settings/coding_context.h"
#include "syntax/sei/sei_composer.h"

namespace h264 {

class CComposer {
 public:
  // `pps` is the list that every repetition writes whole. Returns 0, or 2 when memory runs out.
  int Init(const CodingContext& coding, const PpsList& pps, CExtAllacator allocator);

  // Appends the units to the slot's output writer and notes in its context what was written. May run again
  // for the same picture: nothing is used up before CommitDelivery.
  void WriteAuHeaders(PictureEncodeSlot& slot);

  // The picture has left: what is sent once is done with.
  void CommitDelivery(const EncFrameContext& context);

 private:
  bool is(u32 traits) const { return traits_ & traits; }
  bool SpsDue(const EncFrameContext& c) const;
  bool PpsDue(const EncFrameContext& c) const;
  void WriteSpsUnits(PictureEncodeSlot& slot);
  void WritePpsUnits(PictureEncodeSlot& slot);

  const CodingContext* coding_ = nullptr;
  const PpsList* pps_ = nullptr;
  u32 traits_ = 0;
  SeiComposer sei_;
};

}  // namespace h264

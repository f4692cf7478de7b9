// Which SEI messages an access unit carries, in which order and in which units.
#pragma once

#include "records/picture.h"
#include "settings/coding_context.h"
#include "syntax/sei/sei_areas.h"
#include "syntax/sei/sei_units.h"

namespace h264 {

class SeiComposer {
 public:
  // Returns 0, or 2 when memory runs out.
  int Init(const CodingContext& coding, CExtAllacator allocator);

  // Behind a sequence parameter set: the user data that came for the sequence.
  void WriteSequenceSei(PictureEncodeSlot& slot);

  // Ahead of the slices: everything else. Notes in the context what was asked for.
  void WriteAuSei(PictureEncodeSlot& slot);

  // Whether a buffering period is part of that. The context knows already which parameter sets come along.
  bool BeginsBufferingPeriod(const EncFrameContext& c) const { return HasBufferingPeriod(Request(c)); }

  // The picture has left, and with it what is sent once.
  void CommitDelivery(const EncFrameContext& context);

 private:
  bool is(u32 traits) const { return traits_ & traits; }
  SeiUnits Units(PictureEncodeSlot& slot);
  u32 Request(const EncFrameContext& c) const;
  bool HasBufferingPeriod(u32 request) const;
  u32 UserDataRequest(const UserDataRecord* list, const EncFrameContext& c) const;

  void WriteMessages(SeiUnits& units, EncFrameContext& c, u32 request, const UserDataRecord* list);
  void WritePicTiming(SeiUnits& units, EncFrameContext& c);
  void WritePanScanRect(SeiUnits& units);
  void WriteUserData(SeiUnits& units, const EncFrameContext& c, u32 type, const UserDataRecord* list);
  void WriteUnregistered(SeiUnits& units, const EncFrameContext& c, u32 granted, const UserDataRecord* list);
  void WriteEncoderId(SeiUnits& units);

  const CodingContext* coding_ = nullptr;
  u32 traits_ = 0;
  SeiAreas areas_;
  bool settings_info_due_ = false;
  BitWriter payload_;
};

}  // namespace h264

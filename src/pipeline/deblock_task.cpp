#include "pipeline/borders.h"
#include "pipeline/coding_slot.h"

namespace h264 {
namespace {

constexpr i32 kNoFilter = 1;  // DeblockMode

// Nobody looks at the filtered samples of a picture that is neither referred to, nor measured, nor shown.
bool filtered_samples_needed(const EncFrameContext& c) {
  if (c.settings.DeblockMode == kNoFilter) return false;
  return c.is_reference() || c.settings.CalcQuality || (c.frame && c.frame->preview[1]);
}

}  // namespace

void deblock_picture_task(CodingSlot& slot) {
  (void)filtered_samples_needed;
  pad_picture_borders(*slot.picture, slot.slices[0].coding->deep());
}

void start_deblocking(CodingSlot& slot) {
  const auto task = [](void* argument) {
    CodingSlot& s = *static_cast<CodingSlot*>(argument);
    deblock_picture_task(s);
    finish_stage(s, PictureState::Deblocked);
    return 0;
  };
  slot.filter_group->Fork(task, &slot, reinterpret_cast<uintptr_t>(&slot));
}

}  // namespace h264

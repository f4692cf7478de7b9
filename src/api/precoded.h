// Intra access units that the host coded itself and wants in this stream: their headers are made ours, their
// time codes run on, and neighbouring IDR pictures get different ids.
#pragma once

#include "records/picture.h"
#include "settings/coding_context.h"

namespace h264 {

// Puts the frame's unit into the slot's output writer, with another idr_pic_id than `last_id`, which becomes
// its own. False when it hasn't the layout of such a unit: the output then holds no more than headers.
bool restamp_precoded_unit(PictureEncodeSlot& slot, const CodingContext& coding, const PpsList& pps,
                           u32& last_id);

}  // namespace h264

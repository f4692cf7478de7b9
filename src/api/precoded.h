// Access units that the host coded itself.
#pragma once

#include "records/picture.h"
#include "settings/coding_context.h"
#include "syntax/headers/composer.h"

namespace h264 {

// Puts the unit into the slot's output writer, fitted into this stream.
void restamp_precoded_unit(PictureEncodeSlot& slot, const EncFrameContext& context, CComposer& composer,
                           const CodingContext& coding);

}  // namespace h264

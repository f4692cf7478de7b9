// The margins of a destination: painted black, with the converted picture in the window between them.
#pragma once

#include "convert/format_description.h"
#include "convert/options.h"

namespace h264 {

// kConvertBadArgument unless the margins leave a window whose edges cut no sample and no packing unit in two.
// The description has the size of the whole destination.
int cc_check_geometry(const FormatDescription& destination, const Margins& margins);

// Paints margins that passed the check, and narrows the picture to the window.
void cc_apply_margins(const Margins& margins, const FormatDescription& description,
                      PictureDescriptor& picture);

}  // namespace h264

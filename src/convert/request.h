// The arguments of a conversion, checked and brought into the form that the engine works with.
#pragma once

#include "convert/route.h"

namespace h264 {

struct ConvertRequest {
  PictureDescriptor source, destination;  // colours resolved; the source with its extensions
  RouteRequest route;
};

// Returns kConverted or kConvertBadArgument. Moves the options' masks into the source.
int cc_prepare(ConvertRequest& request, const PictureDescriptor& destination, const PictureDescriptor& source,
               const ConvertOptions& options);

// Paints the margins, and leaves of the destination the rows that the slices write, in the order they write
// them.
void cc_place_destination(ConvertRequest& request);

// The two differ at most in where their pictures lie, so one plan serves both.
bool cc_same_shape(const ConvertRequest& a, const ConvertRequest& b);

}  // namespace h264

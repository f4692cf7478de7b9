// The converter turns a picture of any format, size and range into any other.
//
//   ConverterContext* context = cc_create(get_rc);
//   cc_init_picture(source, ...), cc_init_picture(destination, ...);
//   cc_convert(context, destination, source, options);   // any number of times
//   cc_destroy(context);
//
// A request is checked (request.h), planned as steps (route.h), built as stages (pipeline.h, stage.h) and run
// in slices (slice.h). The context keeps that plan for further pictures of the same shape, wherever they lie.
// The samples depend neither on the slices nor on the processor or its rounding mode.
#pragma once

#include "convert/fourcc.h"
#include "convert/options.h"
#include "convert/picture.h"
#include "runtime/host.h"

namespace h264 {

struct ConverterContext;  // for one thread at a time

ConverterContext* cc_create(HostResourceCallback get_rc);  // null when there is no memory
void cc_destroy(ConverterContext* context);                // null is ignored

// Returns a ConvertResult when all slices have ended. A failure leaves the context ready for the next
// picture.
int cc_convert(ConverterContext* context, const PictureDescriptor& destination,
               const PictureDescriptor& source, const ConvertOptions& options);

// Slices for a destination of `height` rows from a source of `source_height`, when so many are wanted.
int cc_slice_count(int wanted, u32 height, u32 source_height);

}  // namespace h264

// The converter: host pictures into the encoder's planes, and the encoder's pictures into preview frames.
#pragma once

#include "convert/fourcc.h"
#include "convert/options.h"
#include "convert/picture.h"
#include "records/coded_unit.h"
#include "runtime/host.h"

struct PreviewFrame;  // the host's record, include/h264outvideo/h264outvideo.h

namespace h264 {

// For one thread at a time.
struct ConverterContext {
  CExtAllacator allocator;
  int last_error = 0;
};

ConverterContext* cc_create(HostResourceCallback get_rc);  // null when there is no memory
void cc_destroy(ConverterContext* context);                // null is ignored

// Converts `source` into the planes of `destination`. Both get their colour descriptions resolved. Pictures
// of the same size, depth, range and subsampling are copied; every other pair has no route.
int cc_convert(ConverterContext* context, PictureDescriptor& destination, PictureDescriptor& source,
               const ConvertOptions& options);

// Copies the encoder's picture into a host's preview frame: 0 done.
int preview_convert(const PreviewRequest& request, PreviewFrame& frame);

}  // namespace h264

// Turns a picture of the host into a picture of the queue.
#pragma once

#include "convert/converter.h"
#include "pipeline/inque/queue_config.h"
#include "records/source_frame.h"

namespace h264 {

class PictureImporter {
 public:
  PictureImporter() = default;
  PictureImporter(const PictureImporter&) = delete;
  PictureImporter& operator=(const PictureImporter&) = delete;
  ~PictureImporter() { cc_destroy(context_); }

  // Returns 0 or 2. The configuration and the pool must outlive the pictures' import.
  int Init(const SourceQueueConfig& config, SharedThreadPool* pool, const PrinterTable& printers);
  // Fills the planes, without their borders. Returns 0, kFrameNotDescribed, or -1 when the picture
  // can't be converted.
  int Import(SourcePicture& picture, const FrameDescriptor& frame);

 private:
  int DescribeHostPicture(PictureDescriptor& host, const FrameDescriptor& frame) const;
  void DescribeQueuePicture(PictureDescriptor& queue, const SourcePicture& picture) const;

  const SourceQueueConfig* config_ = nullptr;
  ConverterContext* context_ = nullptr;
  ConvertOptions options_;
};

}  // namespace h264

#include "api/precoded.h"

#include <cstring>

namespace h264 {

void restamp_precoded_unit(PictureEncodeSlot& slot, const EncFrameContext& c, CComposer&,
                           const CodingContext&) {
  const PrecodedUnit& unit = c.frame->precoded;
  BitWriter& out = *slot.output_writer;
  if (u8* at = out.reserve(unit.size)) {
    std::memcpy(at, unit.data, unit.size);
    out.advance(unit.size);
  }
}

}  // namespace h264

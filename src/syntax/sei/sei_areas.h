// User data in areas of fixed size: the studio formats want access units whose parts stand at known places.
#pragma once

#include "records/picture.h"
#include "settings/coding_context.h"
#include "syntax/sei/sei_units.h"

namespace h264 {

// Bytes of the stream that an area takes, and of the payload that fills it; 0 without the area.
struct SeiAreaRecord {
  i32 capacity = 0;
  i32 message_size = 0;
};

struct SeiAreas {
  SeiAreaRecord first, second;
};

SeiAreas sei_areas(u32 traits, i32 luma_height, i32 chroma_format_idc);

// Two units: the picture's time code, and the ancillary packets of its frame.
void write_timecode_and_vanc(SeiUnits& units, const SeiAreas& areas, u32 traits, const EncSettings& settings,
                             const EncFrameContext& context);

// All records of the frame, cut where the area ends.
void write_user_data_area(SeiUnits& units, const SeiAreaRecord& area, u32 traits, const UserDataRecord* list);

// Where an area begins that is entered at byte `position`: an access unit that holds no more than its
// delimiter counts from its start.
inline i32 area_start(i32 position) { return position > 6 ? position : 0; }

}  // namespace h264

// The stages that run a filter bank along or down one plane: what scaling and chroma resampling share.
//
// Their results are clamped to the range of the step's output. Both throw std::bad_alloc.
#pragma once

#include "convert/filter_bank.h"
#include "convert/stage.h"

namespace h264 {

// The rows that a vertical filter takes for its samples.
enum class FilteredRows {
  Frame,
  EachField,  // even rows make the even rows, odd ones the odd
  TopField,   // one field makes all rows
  BottomField,
};

StagePtr make_horizontal_fir_stage(const StageRequest& request, const PolyphaseTable& bank);
StagePtr make_vertical_fir_stage(const StageRequest& request, PolyphaseTable bank, FilteredRows rows);

}  // namespace h264

// One plane to another subsampling, in one direction. Deinterlacing is vertical resampling too: with blurring
// weights, or from the rows of one field.
#include "convert/fir_stage.h"

namespace h264 {
namespace {

enum Direction { kVertical, kHorizontal };  // as in PictureDescriptor::sample_position

constexpr int kChromaPositions = 4;

// Cb and Cr read entry 4 for the vertical and 5 for the horizontal direction; other content reads
// 0 and 1.
SamplePositions described_positions(const StageRequest& request, Direction direction) {
  const PlaneContent content = request.step.before.content[request.step.plane()];
  const bool chroma = content == PlaneContent::Cb || content == PlaneContent::Cr;
  const int index = (chroma ? kChromaPositions : 0) + direction;
  return {request.source.sample_position[index], request.destination.sample_position[index]};
}

// From samples that lie `from` pixels apart to samples that lie `to` apart.
ResampleFilter filter_between(int from, int to, const StageRequest& request, Direction direction) {
  // The integer division needs one distance to be a multiple of the other. From 2 to 1 is up by 2,
  // from 1 to 4 is down by 4, and equal distances count as up by 1, which filters without changing
  // the size.
  const bool up = from >= to;
  const int factor = up ? from / to : to / from;
  return {.up = up,
          .factor = factor,
          .positions = request.options.use_sample_positions ? described_positions(request, direction)
                                                            : cc_default_resample_positions(up, factor),
          .weight = cc_select_scale_filter(request.options.scale_filter),
          .centred = false};
}

PolyphaseTable bank_of(const ResampleFilter& filter, const StageRequest& request) {
  return cc_build_resample_bank(filter, request.step.before.bits[request.step.plane()], request.allocator);
}

// Keeping a single field takes precedence over fields_apart. Blend ends in Frame even when the
// fields are apart, since it has to mix rows of both.
FilteredRows rows_to_filter(const StageRequest& request) {
  if (request.method == DeinterlaceMethod::TopField) return FilteredRows::TopField;
  if (request.method == DeinterlaceMethod::BottomField) return FilteredRows::BottomField;
  return request.fields_apart && request.method == DeinterlaceMethod::Off ? FilteredRows::EachField
                                                                          : FilteredRows::Frame;
}

}  // namespace

int cc_build_hresample_stage(const StageRequest& request, StagePtr& stage) {
  const RouteStep& step = request.step;
  const int from = step.before.subsampling[step.plane()].horizontal,
            to = step.after.subsampling[step.plane()].horizontal;
  stage =
      make_horizontal_fir_stage(request, bank_of(filter_between(from, to, request, kHorizontal), request));
  return kConverted;
}

int cc_build_vresample_stage(const StageRequest& request, StagePtr& stage) {
  const RouteStep& step = request.step;
  const int from = step.before.subsampling[step.plane()].vertical,
            to = step.after.subsampling[step.plane()].vertical;
  const FilteredRows rows = rows_to_filter(request);
  const bool one_field = rows == FilteredRows::TopField || rows == FilteredRows::BottomField;
  // Rows of one field lie twice as far apart as rows of the frame, so the source distance is
  // doubled. A plane that stays at factor 1 is then upsampled by 2, while one that goes from 1 to
  // 2 gets factor 1, because the field already has the wanted number of rows.
  ResampleFilter filter = filter_between(one_field ? 2 * from : from, to, request, kVertical);
  filter.centred = request.method != DeinterlaceMethod::Off;
  // Replaces the weight that filter_between() took from the scale filter option, so it has to
  // happen before the bank is built.
  if (request.method == DeinterlaceMethod::Blend) filter.weight = cc_weight_gauss_wide;
  // The bottom field lies half of its own row below the top field.
  if (one_field) filter.positions.source += rows == FilteredRows::TopField ? 0.5f : 1.0f;
  stage = make_vertical_fir_stage(request, bank_of(filter, request), rows);
  return kConverted;
}

}  // namespace h264

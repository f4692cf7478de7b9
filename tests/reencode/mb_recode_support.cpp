// The least of a driver round the macroblock layer.
#include "reencode/mb/mb_layer.h"
#include "reencode/mb_records_support.h"
#include "syntax/headers/parameter_sets.h"
#include "syntax/headers/slice_header.h"

namespace h264 {
namespace {

// Planes without borders, each in memory of its own: the sanitizers see every read beyond them.
struct TightPicture {
  // The view counts width and the last column and row in samples, while the buffers take two bytes
  // for each sample above 8 bits. It points into this object's own vectors, so a copy of the
  // object would still show the memory of the original.
  explicit TightPicture(const RecordShape& shape) {
    for (int p = 0; p < 3; ++p) {
      const int width = (p ? 8 : 16) * shape.width,
                height = (p ? 8 * shape.chroma_format_idc : 16) * shape.height;
      for (auto& side : samples) side[p].resize(width * height * (shape.bit_depth > 8 ? 2 : 1));
      view.plane[p] = {samples[0][p].data(), samples[1][p].data(), width, width - 1, height - 1, 0};
    }
  }

  // One frame as the referee lays it out: luma, then both chroma planes, without gaps. Side 0 is
  // dec, side 1 is rec.
  referee::Bytes frame(int side) const {
    referee::Bytes out;
    for (const referee::Bytes& plane : samples[side]) out.insert(out.end(), plane.begin(), plane.end());
    return out;
  }

  referee::Bytes samples[2][3];
  ReencodePictureView view;
};

// Good for one run: the stream, the reference state and the sum of increases carry on from picture
// to picture and aren't reset.
class Recoder {
 public:
  Recoder(const RandomRecords& records, const RecodeOptions& options)
      : records_(records), options_(options), pps_(records.pps) {
    // The PPS is a copy because the records are const and shared between runs; code_slice() points
    // each header to it.
    pps_.entropy_coding_mode_flag = options.cabac;
    store_.reserve(records.shape.frames + 1);
    for (int i = 0; i <= records.shape.frames; ++i) store_.emplace_back(records.shape);
    std::fill_n(store_.back().samples[0][0].begin(), options.fallback_drift, 1);
  }

  Recoded run() {
    const RecordShape& shape = records_.shape;
    Recoded out;
    out.dec.resize(shape.frames);
    out.rec.resize(shape.frames);
    out.taken = layer_.allocate(shape.width, shape.height, options_.tier, CExtAllacator());
    write_sps_nal(unit_, stream_, records_.sps, 1);
    write_pps_nal(unit_, stream_, records_.sps, pps_, 1);
    for (const RecordPicture& picture : records_.pictures) {
      // After the first refusal no further picture is coded, yet the loop still copies out the
      // frames as they stand.
      out.taken = out.taken && code_picture(picture);
      // Frames skipped here stay empty, which difference() takes as nothing to compare. The fields
      // of a frame share one store entry, so the second field's copy replaces the first with the
      // complete frame.
      if (!picture.slices[0].is_reference()) continue;
      out.dec[picture.frame] = store_[picture.frame].frame(0);
      out.rec[picture.frame] = store_[picture.frame].frame(1);
    }
    const u8* bytes = stream_.bytes();
    out.stream.assign(bytes, bytes + stream_.bytes_written());
    out.increase_sum = increase_sum_;
    return out;
  }

 private:
  bool code_picture(const RecordPicture& in) {
    const ReencodeSliceHeader& first = in.slices[0];
    ReencodePictureContext picture;
    picture.sps = &records_.sps;
    picture.pps = &pps_;
    picture.scaling = records_.scaling;
    picture.mb_records = in.mbs.data();
    picture.view = &store_[in.frame].view;
    picture.fallback = &store_.back().view;
    picture.structure = first.structure();
    picture.reference = first.is_reference();
    picture.counts = in.counts;
    // Indexed by display frame, the same number that reencode_set_current_picture() gets and that
    // the reference lists then hold.
    for (int i = 0; i < records_.shape.frames; ++i) picture.stored[i] = &store_[i].view;
    reencode_set_current_picture(refs_, first, in.counts, in.frame);
    layer_.begin_picture(picture);
    // A slice ends where the next one starts, the last one at the end of the picture. Marking has
    // to wait until all are coded, since it changes the references that their lists are built
    // from.
    for (size_t i = 0; i < in.slices.size(); ++i)
      if (!code_slice(in.slices[i],
                      i + 1 < in.slices.size() ? in.slices[i + 1].first_mb() : first.pic_size_in_mbs()))
        return false;
    layer_.finish_picture();
    reencode_mark_references(refs_, first);
    return true;
  }

  bool code_slice(ReencodeSliceHeader header, int end_mb) {
    header.pps = &pps_;
    ReencodeSliceContext slice;
    slice.header = &header;
    slice.end_mb = end_mb;
    reencode_init_ref_lists(refs_, header, slice.ref_lists);
    // Made anew for each slice, so every slice starts again from the full increase, whatever the
    // one before had come down to.
    slice.steering = {.qp_mode = options_.increase ? kQpSteered : kQpKept,
                      .bit_budget = options_.bit_budget,
                      .mb_total = header.pic_size_in_mbs(),
                      .mb_done = header.first_mb(),
                      .qp_delta_base = options_.increase,
                      .qp_delta_max = options_.increase,
                      .error_threshold = options_.error_threshold};
    write_slice_header(unit_, header, header.nal);
    // The macroblocks follow the slice header in the same unit. On a refusal the half-written unit
    // isn't passed on to the stream.
    if (!layer_.reencode_slice_mbs(slice, unit_)) return false;
    increase_sum_ += slice.steering.qp_delta_sum;
    write_nal_unit(unit_, stream_, header.nal);
    return true;
  }

  const RandomRecords& records_;
  const RecodeOptions options_;
  PpsRecord pps_;
  std::vector<TightPicture> store_;  // by frame; the last one is the fallback
  ReencodeRefContext refs_;
  ReencodeMbLayer layer_;
  BitWriter unit_, stream_;
  int increase_sum_ = 0;
};

}  // namespace

Recoded recode(const RandomRecords& records, const RecodeOptions& options) {
  return Recoder(records, options).run();
}

std::string difference(const referee::Video& video, const std::vector<referee::Bytes>& frames) {
  if (!video.error.empty()) return video.error;
  if (video.frames != static_cast<int>(frames.size())) return std::to_string(video.frames) + " frames";
  // Starting from the video's own samples makes the frames that are left empty compare as equal.
  // The others must be exactly frame_size() long to land in their place.
  referee::Bytes expected = video.samples;
  for (size_t i = 0; i < frames.size(); ++i)
    std::ranges::copy(frames[i], expected.begin() + i * video.frame_size());
  return referee::difference(video, expected);
}

}  // namespace h264

/*
 * Computes what a conversion should yield and returns it as rows of bytes without padding.
 * convert() resolves both colour descriptions, and a Conversion then reads the source into planes
 * of integers, changes these and writes them out at the end. A plain copy or a single table kernel
 * is used where that is enough; otherwise the picture goes through planar form in a fixed order of
 * steps. now_ describes planes_ between the planar steps, so a step that changes the planes must
 * update it for those that follow. A step that cannot go on throws a Refusal, which convert()
 * turns into its result.
 */
#include "convert/model_support.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "convert/colour.h"
#include "convert/format_params.h"
#include "convert/model_plane_support.h"
#include "convert/table.h"

namespace h264::model {
namespace {

using enum ColourModel;
using Bytes = std::vector<u8>;
using Planes = std::vector<Plane>;

struct Refusal {
  ConvertResult result;
};

FormatDescription describe(PixelFormat format, bool full_range, u32 width, u32 height) {
  FormatDescription d;
  if (cc_describe_format(d, format, 1, full_range) != kConverted) throw Refusal{kConvertNoRoute};
  d.set_size(width, height);
  return d;
}

FormatDescription describe(const PictureDescriptor& picture) {
  return describe(picture.format, picture.flags & kFullRange, picture.width, picture.height);
}

int factor_of(const FormatDescription& d, int slot, Direction direction) {
  return direction == kVertical ? d.subsampling[slot].vertical : d.subsampling[slot].horizontal;
}

// ---- Planes as bytes. A packed picture is one plane of bytes. ----

int sample_size(const Plane& plane) { return plane.levels.bits > 8 ? 2 : 1; }

Planes empty_planes(const FormatDescription& d) {
  // A packed row is counted in bytes, and the default levels, 8 bits from 0 to 255, suit those.
  if (d.plane_count == 1) return {Plane(static_cast<int>(d.row_bytes(0)), d.rows(0), {})};
  Planes planes;
  // Plane 1 of an interleaved format holds both chroma components, so its rows are twice as long.
  for (int k = 0; k < d.plane_count; ++k)
    planes.emplace_back(d.columns(k) * (k == 1 && d.interleaved ? 2 : 1), d.rows(k),
                        Levels{d.bits[k], int(d.minimum[k]), int(d.maximum[k])});
  return planes;
}

void read_row(Plane& plane, int y, const u8* bytes) {
  // Samples of two bytes have the low byte first, here and in append_row().
  for (int x = 0; x < plane.width(); ++x)
    plane.at(x, y) = sample_size(plane) == 1 ? bytes[x] : bytes[2 * x] | bytes[2 * x + 1] << 8;
}

void append_row(Bytes& bytes, const Plane& plane, int y) {
  for (int x = 0; x < plane.width(); ++x)
    for (int byte = 0; byte < sample_size(plane); ++byte) bytes.push_back(u8(plane.at(x, y) >> 8 * byte));
}

// Calls visit(sample of the pairs, the same sample of the three planes).
void for_each_in_pairs(Plane& pairs, Planes& planes, bool cr_first, auto visit) {
  // Plane 1 is Cr and plane 2 is Cb, so even columns belong to plane 1 exactly when Cr comes
  // first.
  for (int y = 0; y < pairs.height(); ++y)
    for (int x = 0; x < pairs.width(); ++x)
      visit(pairs.at(x, y), planes[(x % 2 == 0) == cr_first ? 1 : 2].at(x / 2, y));
}

// ---- Colour matrix ----

int fixed_term(int difference, float weight, int bits) {
  const int s = bits > 8 ? 16 : 8, p = 2 * s;
  const i64 limit = i64{1} << (p - 1);
  // At 8 bits a weight of 1 gets a shift of 14, a multiplier of 16384, a pre-shift of 7 and a
  // post-shift of 5. The first right shift then leaves 32 times the difference, and the second,
  // rounded one the difference itself.
  const int shift = std::min(fitting_shift(weight, -limit, limit - 1), 3 * s - 1);
  // The cast cuts the fraction off instead of rounding it.
  const i64 multiplier = static_cast<i64>(std::ldexp(double{weight}, shift));
  const int pre_shift = std::min(s - 1, 3 * s - 1 - shift), post_shift = std::min(s - 1, shift - s - 1);
  return static_cast<int>(((difference * (multiplier << pre_shift) >> p) + (1 << (post_shift - 1))) >>
                          post_shift);
}

enum class Arithmetic { Fixed, Single, Double };

int weighted_sum(const int (&d)[3], const Vector3& w, int offset, int bits, Arithmetic arithmetic) {
  // The half is added right after the first term because the order of float additions decides how
  // the sum is rounded. The double form adds it after the third.
  if (arithmetic == Arithmetic::Single)
    return static_cast<int>(d[0] * w[0] + 0.5f + d[1] * w[1] + d[2] * w[2] + offset);
  if (arithmetic == Arithmetic::Double)
    return static_cast<int>(d[0] * double{w[0]} + d[1] * double{w[1]} + d[2] * double{w[2]} + 0.5 + offset);
  // Each term is rounded by itself, which can move the sum by up to 1.5 from the exact one.
  return fixed_term(d[0], w[0], bits) + fixed_term(d[1], w[1], bits) + fixed_term(d[2], w[2], bits) + offset;
}

// ---- The conversion ----

class Conversion {
 public:
  Conversion(const PictureDescriptor& destination, const PictureDescriptor& source,
             const ConvertOptions& options)
      : to_(destination), from_(source), options_(options), s_(describe(source)), d_(describe(destination)) {
    planes_ = empty_planes(s_);
    // The whole source is read here, so the later steps work on planes_ alone.
    for (int k = 0; k < s_.plane_count; ++k)
      for (int y = 0; y < s_.rows(k); ++y) read_row(planes_[k], y, source.plane[k] + y * source.stride[k]);
  }

  Bytes run() {
    if (is_direct())
      convert_directly();
    else
      convert_in_planes();
    Bytes bytes;
    // Flipping only reverses the rows on their way out, so masks and fields above are still in the
    // order of the source.
    for (const Plane& plane : planes_)
      for (int y = 0; y < plane.height(); ++y)
        append_row(bytes, plane, options_.flip ? plane.height() - 1 - y : y);
    return bytes;
  }

 private:
  bool colours_differ() const {
    return (from_.primaries != to_.primaries || from_.transfer != to_.transfer ||
            from_.matrix != to_.matrix) &&
           !(s_.model == Xyz && d_.model == Xyz);
  }
  // Between different models the descriptions go to the format kernels instead, through
  // run_kernels().
  bool needs_matrix() const { return colours_differ() && s_.model == d_.model; }
  bool needs_yuv() const { return options_.brightness || options_.sharpness || options_.masks; }
  bool deinterlaces() const { return options_.deinterlace != DeinterlaceMethod::Off; }
  // The rows of an interlaced picture are filtered within their own field unless deinterlacing is
  // to mix or drop fields.
  bool keeps_fields_apart() const { return !(from_.flags & kProgressive) && !deinterlaces(); }

  // From one interleaved format to another with no planes between them.
  bool is_direct() const {
    if (!s_.interleaved || !d_.interleaved || needs_yuv() || needs_matrix() || deinterlaces() ||
        options_.square_subsampling || from_.width != to_.width || from_.height != to_.height ||
        cc_subsampling_differs(s_, d_) || cc_range_differs(s_, d_))
      return false;
    // Swapped rows take the direct way only if neither colours nor range change.
    if (options_.swap_row_pairs && (colours_differ() || cc_needs_range_remap(s_, d_))) return false;
    return s_.format == d_.format || has_conversion(s_.format, d_.format);
  }

  void convert_directly() {
    swap_rows();
    // For a plain copy planes_ already holds the right bytes. now_ may stay behind, as nothing
    // reads it again on this path.
    if (s_.format != d_.format && !is_plain_copy(s_.format, d_.format)) change_format(d_);
  }

  void convert_in_planes() {
    // Widening comes early so that the steps between work on the finer codes, and narrowing waits
    // until they are done.
    const bool remaps = cc_needs_range_remap(s_, d_), remaps_early = remaps && d_.bits[0] > s_.bits[0];
    if (s_.interleaved) change_format(planar(needs_yuv() ? Yuv : d_.model));
    // Masks are placed in pixels of the source, so they must be drawn before the picture is
    // scaled.
    if (options_.masks) draw_masks();
    if (remaps_early && now_.model == Xyz && d_.model != Xyz && !(s_.is_full_range() && d_.is_full_range()))
      change_format(planar(d_.model));
    if (remaps_early) remap();
    // The matrix needs all three components at each pixel, so finer sampling comes before it and
    // coarser sampling after.
    upsample();
    if (needs_matrix()) apply_matrix();
    if (options_.brightness) luma() = brightened(luma(), options_.brightness);
    if (options_.sharpness) luma() = sharpened(luma(), options_.sharpness);
    // If one kernel can both change the model and pack, the last change_format() below does the
    // two together.
    if (now_.model != d_.model && !(d_.interleaved && has_conversion(current().format, d_.format)))
      change_format(planar(d_.model));
    downsample();
    swap_rows();
    // A plane whose vertical resampling has already deinterlaced it is left alone; the others are
    // filtered with an unchanged factor.
    for (int k = 0; k < 3; ++k)
      if (deinterlaces() && !deinterlaced_[k]) resample(k, kVertical, factor_of(now_, k, kVertical));
    // A height that shrinks goes first, which leaves fewer rows for the horizontal pass.
    const Direction first = to_.height < from_.height ? kVertical : kHorizontal;
    scale(first);
    scale(first == kVertical ? kHorizontal : kVertical);
    if (remaps && !remaps_early) remap();
    if (d_.interleaved) change_format(d_);
  }

  // ---- Formats ----

  PixelFormat planar_format(ColourModel model, int bits) const {
    using namespace format;
    // The model counts for 4:4:4 alone. The formats in the last line are also chosen without
    // regard to the depth.
    if (cc_is_444(now_)) return (model == Yuv ? yuv444 : model == Rgb ? planar_rgb : planar_xyz)(bits);
    if (cc_is_422(now_)) return yuv422(bits);
    if (cc_is_420(now_)) return yuv420(bits);
    return cc_is_411(now_) ? k411P : cc_is_410(now_) ? k410P : cc_is_211(now_) ? k211P : kNoFormat;
  }

  FormatDescription like_now(PixelFormat format) const {
    return describe(format, now_.is_full_range(), now_.width[0], now_.height[0]);
  }

  FormatDescription current() const {
    // For planar data some members of now_ are out of date, so a fresh description is made from
    // those that hold.
    return now_.interleaved ? now_ : like_now(planar_format(now_.model, now_.bits[0]));
  }

  // In the wanted model if one kernel leads there.
  FormatDescription planar(ColourModel wanted) const {
    const int bits = now_.depth_exempt ? d_.bits[0] : now_.bits[0];
    // Without such a kernel the picture may stop at another model. Packed RGB wanted as YUV
    // becomes planar RGB, and convert_in_planes() changes the model later.
    const bool reached = has_conversion(current().format, planar_format(wanted, bits));
    const ColourModel other = wanted == Yuv       ? (now_.model == Rgb ? Rgb : Xyz)
                              : now_.model == Yuv ? Yuv
                              : wanted == Rgb     ? Xyz
                                                  : Rgb;
    return like_now(planar_format(reached ? wanted : other, bits));
  }

  void change_format(const FormatDescription& after) {
    // This has to be taken before now_ is overwritten below.
    const FormatDescription before = current();
    Planes out = empty_planes(after);
    // Splitting or joining chroma pairs only moves samples, so no kernel is called for it.
    if (before.plane_count == 2)
      for_each_in_pairs(planes_[1], out, before.format == format::kNV21,
                        [](int from, int& to) { to = from; });
    else if (after.plane_count == 2)
      for_each_in_pairs(out[1], planes_, after.format == format::kNV21, [](int& to, int from) { to = from; });
    else
      run_kernels(before, after, out);
    // The loops over pairs touch chroma alone, so luma is carried over here.
    if (before.plane_count == 2 || after.plane_count == 2) out[0].samples = planes_[0].samples;
    planes_ = out;
    now_ = after;
  }

  // The portable kernel makes whole rows, and the vector kernel makes its whole steps once more.
  void run_kernels(const FormatDescription& before, const FormatDescription& after, Planes& out) {
    // The tables outlast the call and are shared by all conversions.
    static TransferTables tables;
    if (!has_conversion(before.format, after.format)) throw Refusal{kConvertNoRoute};
    const ConverterEntry entry = cc_find_entry(before.format, after.format, SimdTier::Sse2);
    // A luminance of 48 is passed when the options give none.
    FormatStageArgs args{before,
                         after,
                         from_,
                         to_,
                         options_.use_float || entry.force_float,
                         {options_.gamma_flag != 0, options_.luminance_flag ? options_.luminance : 48}};
    FormatParams params = {};
    if (cc_fill_format_params(params, args, tables) != kConverted) throw Refusal{kConvertNoRoute};

    for (int y = 0; y < before.rows(0); ++y) {
      Bytes in_rows[3], out_rows[3];
      // One y serves all planes, so each must have as many rows as the first.
      for (int k = 0; k < before.plane_count; ++k) append_row(in_rows[k], planes_[k], y);
      for (int k = 0; k < after.plane_count; ++k) out_rows[k].resize(after.row_bytes(k));
      const u8* const src[] = {in_rows[0].data(), in_rows[1].data(), in_rows[2].data()};
      u8* const dst[] = {out_rows[0].data(), out_rows[1].data(), out_rows[2].data()};
      for (const KernelForm form : {kPortableForm, kVectorForm}) {
        ConverterRecord record = entry.record[form][args.use_float ? kFloat : kFixedPoint];
        // Where there is no kernel for the chosen arithmetic, the neutral one is tried.
        if (!record.kernel) record = entry.record[form][kNeutral];
        // With 16 pixels to a step, a row of 50 gets 48 from the vector kernel and keeps the last
        // 2 of the portable one.
        const int step = form == kVectorForm ? record.pixels_per_step : 1,
                  count = before.columns(0) / step * step;
        if (record.kernel && count && !(form == kVectorForm && options_.no_sse2))
          record.kernel(dst, src, count, &params);
      }
      for (int k = 0; k < after.plane_count; ++k) read_row(out[k], y, dst[k]);
    }
  }

  // ---- Operations on planes ----

  Plane& luma() {
    if (now_.model != Yuv) throw Refusal{kConvertNoRoute};
    return planes_[0];
  }

  void draw_masks() {
    for (const MaskRect* given = options_.masks; given; given = given->next) {
      MaskRect mask = *given;
      // A mask that sticks out is moved inside, not cut. It must not be larger than the picture,
      // since clamp needs its bounds in order.
      mask.x = std::clamp(mask.x, 0, int(from_.width - mask.width));
      mask.y = std::clamp(mask.y, 0, int(from_.height - mask.height));
      // Asking for luma() also refuses planes that are not YUV.
      for (int k = 0; k < 3; ++k)
        planes_[k] = masked(planes_[k], mask, &planes_[k] == &luma(),
                            {factor_of(now_, k, kVertical), factor_of(now_, k, kHorizontal)});
    }
  }

  void remap() {
    const int bits = d_.bits[0], more = bits - 8;
    for (int k = 0; k < 3; ++k) {
      const int white = k > 0 && now_.model == Yuv ? 240 : 235;
      // At 10 bits the limited range becomes 64 to 940, and up to 960 for chroma.
      const Levels to =
          d_.is_full_range() ? Levels{bits, 0, (1 << bits) - 1} : Levels{bits, 16 << more, white << more};
      planes_[k] = remapped(planes_[k], to);
      now_.bits[k] = static_cast<u8>(bits), now_.minimum[k] = to.low;
    }
  }

  void resample(int k, Direction direction, int factor) {
    // The first vertical resampling of a plane also deinterlaces it, and the exchange marks it as
    // done. The && keeps a horizontal pass from touching the flag.
    const bool vertical = direction == kVertical,
               deinterlace = vertical && !std::exchange(deinterlaced_[k], true);
    // Positions are stored vertical first, from 0 for luma and from 4 for chroma. All planes of
    // RGB and XYZ use those of luma.
    const int position = (k > 0 && now_.model == Yuv ? 4 : 0) + direction;
    planes_[k] =
        resampled(planes_[k], {direction, factor_of(now_, k, direction), factor, options_.scale_filter,
                               deinterlace ? options_.deinterlace : DeinterlaceMethod::Off,
                               vertical && keeps_fields_apart(), options_.use_sample_positions,
                               from_.sample_position[position], to_.sample_position[position]});
    // One row taken from a factor of 1 to 2 leaves 1 * 1 / 2 = 0 rows.
    if (planes_[k].samples.empty()) throw Refusal{kConvertBadArgument};
    (vertical ? now_.subsampling[k].vertical : now_.subsampling[k].horizontal) = static_cast<u8>(factor);
  }

  void upsample() {
    const bool to_444 = needs_matrix() || (options_.square_subsampling && !cc_has_square_subsampling(now_));
    for (int k = 0; k < 3; ++k)
      for (const Direction direction : {kVertical, kHorizontal}) {
        const int factor = to_444 ? 1 : factor_of(d_, k, direction);
        // Only factors that must get smaller are handled here. From 4:2:0 to 4:1:1 the vertical
        // one goes from 2 to 1 now, and downsample() takes the horizontal one from 2 to 4.
        if (factor < factor_of(now_, k, direction)) resample(k, direction, factor);
      }
  }

  void downsample() {
    for (int k = 0; k < 3; ++k)
      for (const Direction direction : {kVertical, kHorizontal})
        if (factor_of(d_, k, direction) > factor_of(now_, k, direction))
          resample(k, direction, factor_of(d_, k, direction));
  }

  void apply_matrix() {
    constexpr int kVectorStep = 8;
    const bool yuv = now_.model == Yuv;
    const Matrix3 m = yuv ? cc_yuv_convert_matrix(from_, to_) : cc_rgb_convert_matrix(from_, to_);
    const int bits = now_.bits[0], mid = yuv ? 1 << (bits - 1) : 0, offset[] = {0, mid, mid};
    // The matrix counts Y, Cb, Cr but the planes are Y, Cr, Cb, so rows and columns 1 and 2 change
    // places for YUV.
    const int component[] = {0, yuv ? 2 : 1, yuv ? 1 : 2};
    // Whole steps of 8 pixels are summed in single precision and the rest of the row in double: of
    // 1039 pixels, 1032 and 7.
    const int width = planes_[0].width(),
              in_single = options_.no_sse2 ? 0 : width / kVectorStep * kVectorStep;
    // Each result needs all three inputs, so they are kept while planes_ is overwritten.
    const Planes in = planes_;
    for (int k = 0; k < 3; ++k) {
      const Vector3& row = m[component[k]];
      const Vector3 weights = {row[component[0]], row[component[1]], row[component[2]]};
      // One index serves the three planes, which must therefore be of equal size.
      for (int i = 0; i < std::ssize(in[k].samples); ++i) {
        using enum Arithmetic;
        const int sum = weighted_sum({in[0].samples[i], in[1].samples[i] - mid, in[2].samples[i] - mid},
                                     weights, offset[k], bits,
                                     !options_.use_float     ? Fixed
                                     : i % width < in_single ? Single
                                                             : Double);
        planes_[k].samples[i] = std::clamp(sum, in[k].levels.low, in[k].levels.high);
      }
    }
  }

  void swap_rows() {
    if (!options_.swap_row_pairs) return;
    for (Plane& plane : planes_) plane = with_swapped_rows(plane);
  }

  void scale(Direction direction) {
    const bool vertical = direction == kVertical;
    const int from = vertical ? from_.height : from_.width, to = vertical ? to_.height : to_.width;
    // The steps are sizes of the whole picture. Those in between are multiples of 4, so a factor
    // of 2 or 4 divides them without remainder.
    for (const int size : scaling_steps(from, to, options_.step_reduction))
      for (int k = 0; k < 3; ++k)
        planes_[k] = scaled(planes_[k], direction, size / factor_of(now_, k, direction),
                            vertical && keeps_fields_apart());
    now_.set_size(vertical ? now_.width[0] : to, vertical ? to : now_.height[0]);
  }

  // These refer to the caller's descriptors, which must outlive the object.
  const PictureDescriptor &to_, &from_;
  const ConvertOptions& options_;
  const FormatDescription s_, d_;
  FormatDescription now_ =
      s_;  // of planes_; of planar ones only model, subsampling, size, bits and minimum hold
  Planes planes_;
  // There is one flag for each plane, because luma and chroma may be resampled vertically at
  // different steps.
  bool deinterlaced_[3] = {};
};

}  // namespace

// The descriptors are taken by value because they are resolved in place, which must happen before
// the Conversion compares their colours.
Outcome convert(PictureDescriptor destination, PictureDescriptor source, const ConvertOptions& options) {
  cc_resolve_colour_description(destination);
  cc_resolve_colour_description(source);
  try {
    return {kConverted, Conversion(destination, source, options).run()};
  } catch (const Refusal& refusal) {
    return {refusal.result};
  }
}

}  // namespace h264::model

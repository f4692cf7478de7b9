// The primary check: picture size, picture structure and frame rate, on which all the rest depends.
#include <algorithm>
#include <cstdlib>

#include "settings/levels.h"
#include "settings/performance.h"
#include "settings/presets/preset.h"

namespace h264 {
namespace {

constexpr i32 kMinSide = 16;

// The level that the picture size alone asks for.
i32 level_of_size(const FormatRequest& r) { return level_for_fs(i64{r.width} * r.height / 256); }

// Scales a picture down until both sides fit.
void fit_sides(i32& width, i32& height) {
  // Wide copies serve two needs: the products would overflow 32 bits, and the height must be
  // worked out from the old width, which the next line overwrites. At least one side has to reach
  // kMaxSide, or the picture could be scaled up. When both reach it, both are cut to it and the
  // proportions are lost.
  const i64 w = width, h = height;
  width = w >= kMaxSide ? kMaxSide : static_cast<i32>(w * kMaxSide / h);
  height = h >= kMaxSide ? kMaxSide : static_cast<i32>(h * kMaxSide / w);
  // Sides are rounded up, the width to 16 and the height to 32, which is a pair of macroblocks as
  // interlaced coding needs. A scaled height of 500 becomes 512, and a side scaled to 0 still gets
  // the minimum.
  width = std::max((width + 15) & ~15, 16);
  height = std::max((height + 31) & ~31, 32);
}

}  // namespace

// Refuses even when keep_going is set. Takes frames per second, so callers that hold the rate
// times 100 divide it first.
int Presets::RefuseFrameRate(double rate) {
  Error(
      "Primary check restriction E%d(incorrect frame rate %.2f): current frame rate does not fit preset "
      "restrictions. No adjustment available.",
      3, rate);
  return kRefused;
}

// Settles rate, structure and size in this order, and then looks at the structure again, because
// only the final size tells whether interlaced coding is possible. Filling in a missing value
// isn't a correction and leaves the result at kAccepted.
int Presets::CheckPrimaryFormat(FormatRequest& r, const FormatRequest& defaults) {
  bool corrected = false;

  if (r.rate == 0) {
    r.rate = defaults.rate;
    Info("Frame rate was set to %.2f.", r.rate / 100.0);
  } else if (r.rate < 0) {
    Error(
        "Primary check restriction E%d(incorrect frame rate %.2f): frame rate cannot be less than  %.2f fps. "
        "No adjustment available.",
        3, r.rate / 100.0, 0.01);
    return kRefused;
  }

  if (r.structure == -1) {
    r.structure = defaults.structure;
    if (r.structure != 1) Info("Picture structure was set to %s.", picture_structure_name(r.structure));
  } else if (r.structure < 0 || r.structure > 2) {
    constexpr const char* kText =
        "Primary check restriction E%d(incorrect picture structure %d): picture structure in H.264/AVC "
        "encoding can be only progressive, interlaced or MBAFF.%s%s%s";
    if (!keep_going) {
      Error(kText, 1, r.structure, "", "", "");
      return kRefused;
    }
    // An interlaced default isn't announced, as the last step may still turn it progressive, but
    // the error is counted all the same.
    if (defaults.structure != 1)
      Error(kText, 1, r.structure, " Adjusted to ", picture_structure_name(defaults.structure), ".");
    else
      ++error_count;
    r.structure = defaults.structure;
    corrected = true;
  }

  if (progressive_only && r.structure != 0) {
    constexpr const char* kText =
        "Primary check restriction E%d(incorrect picture structure %d): picture structure for %s can be only "
        "progressive.%s%s%s";
    if (!keep_going) {
      Error(kText, 1, r.structure, preset_name(id), "", "", "");
      return kRefused;
    }
    Error(kText, 1, r.structure, preset_name(id), " Adjusted to ", picture_structure_name(defaults.structure),
          ".");
    r.structure = 0;
    corrected = true;
  }

  // Crop offsets given by hand belong to the size they came with, so changing that size would cut
  // out another part of the picture.
  const bool resizable = keep_going && !crop_given;
  // Only two zeroes mean a missing size. A request of 0x720 goes to the next branch and counts as
  // too small, where both sides become 16, not just the short one.
  if (r.width == 0 && r.height == 0) {
    r.width = defaults.width;
    r.height = defaults.height;
    Info("Resolution was set to %dx%d.", r.width, r.height);
  } else if (r.width < kMinSide || r.height < kMinSide) {
    Error("Primary check restriction E%d(incorrect resolution %dx%d): minimum resolution is 16x16(one MB).%s",
          2, r.width, r.height, resizable ? " Adjusted to 16 x 16." : "");
    if (!resizable) return kRefused;
    r.width = r.height = kMinSide;
    corrected = true;
  } else if (r.width > kMaxSide || r.height > kMaxSide) {
    constexpr const char* kText =
        "Primary check restriction E%d(incorrect resolution %dx%d): resolution is too wide and does not fit "
        "encoder internal limitations and H.264/AVC standard.";
    if (!resizable) {
      Error(kText, 2, r.width, r.height);
      return kRefused;
    }
    const i32 width = r.width, height = r.height;
    fit_sides(r.width, r.height);
    Error(
        "Primary check restriction E%d(incorrect resolution %dx%d): resolution is too wide and does not fit "
        "encoder internal limitations and H.264/AVC standard. Resolution adjusted to %dx%d.",
        2, width, height, r.width, r.height);
    // The branches exclude each other: a picture cut down to kMaxSide isn't measured against the
    // frame size limit in this pass. The further passes of CheckSettings do that.
    corrected = true;
  } else if (i64{r.width} * r.height / 256 > level_max_fs(kAutomaticLevel)) {
    if (!resizable) {
      Error("Primary check restriction E%d(incorrect resolution %dx%d): resolution is too wide.", 2, r.width,
            r.height);
      return kRefused;
    }
    const i32 width = r.width, height = r.height;
    fit_resolution_to_mb_limit(static_cast<u32>(level_max_fs(kAutomaticLevel)), r.width, r.height);
    Error(
        "Primary check restriction E%d(incorrect resolution %dx%d): frame size does not fit internal encoder "
        "limitations and H.264/AVC standard. Resolution adjusted to %dx%d.",
        2, width, height, r.width, r.height);
    corrected = true;
  }

  // Interlaced coding exists at levels 2.1 to 4.1 only.
  const i32 level = level_of_size(r);
  // The level follows from the macroblock count: 352x288 has 396 and belongs below 2.1, 3840x2160
  // has 32400 and belongs above 4.1, so both become progressive.
  if (r.structure != 0 && (level < 21 || level > 41)) {
    // A preset that is progressive by default makes this change without an error, so it is neither
    // refused in a strict check nor returned as kCorrected.
    if (defaults.structure == 0) {
      Info("Picture structure was set to progressive.");
    } else {
      Error(
          "Primary check restriction E%d(incorrect picture structure %d): picture mode can be progressive "
          "only for such an input.%s",
          1, r.structure, keep_going ? " Adjusted to progressive." : "");
      if (!keep_going) return kRefused;
      corrected = true;
    }
    r.structure = 0;
  }
  return corrected ? kCorrected : kAccepted;
}

// The table must have at least one row, since the best one is dereferenced unasked, and must
// outlive this object, which keeps a pointer to that row.
int Presets::CheckValidCombination(FormatRequest& r, std::span<const ValidCombination> table) {
  if (r.rate < 0) {
    Error(
        "Primary check restriction E%d(incorrect frame rate %.2f): stream cannot be encoded with frame rate "
        "less than  %.2f fps. No adjustment available.",
        3, r.rate / 100.0, 0.01);
    return kRefused;
  }
  // When correcting, a bad structure goes on: it matches no row and is replaced at the end.
  if ((r.structure < -1 || r.structure > 2) && !keep_going) {
    Error(
        "Primary check restriction E%d(incorrect picture structure %d): picture structure in H.264/AVC "
        "encoding can be only progressive, interlaced or MBAFF.",
        1, r.structure);
    return kRefused;
  }

  // With a crop given by hand the host may ask for the coded size.
  auto matches = [&](i32 asked, i32 size) {
    // For a height of 1080 this also accepts 1088.
    return asked == size || (crop_given && asked == ((size + 15) & ~15));
  };
  // Each property has its own hex digit, so a matching rate outweighs the other three together,
  // and 0x1111 means that everything matches.
  auto score = [&](const ValidCombination& row) {
    return (same_frame_rate(r.rate, row.rate) ? 0x1000 : 0) + (r.structure == row.structure ? 0x100 : 0) +
           (matches(r.height, row.height) ? 0x10 : 0) + (matches(r.width, row.width) ? 1 : 0);
  };
  const i64 area = i64{r.width} * r.height;
  // Breaks ties by picture area. For 1280x720 at 25 progressive, rows of 1920x1080 and 720x576
  // with that rate and structure both score 0x1100; they are 1152000 and 506880 pixels away, so
  // the smaller one wins. With a size missing the distances are all 0, and the first row of the
  // best score is taken.
  auto distance = [&](const ValidCombination& row) {
    return area > 0 ? std::llabs(i64{row.width} * row.height - area) : 0;
  };
  const ValidCombination& row =
      *std::max_element(table.begin(), table.end(), [&](const auto& a, const auto& b) {
        return score(a) != score(b) ? score(a) < score(b) : distance(a) > distance(b);
      });

  const int best = score(row);
  // The rate is the top digit, so a best score below 0x1000 proves that no row has it. No other
  // rate is put in its place, even when correcting.
  if (best < 0x1000 && r.rate != 0) return RefuseFrameRate(r.rate / 100.0);
  combination_ = &row;
  format_fixed = true;
  if (best == 0x1111) return kAccepted;

  // Has to be noted before the gaps are filled, as it decides whether the host is told the final
  // format.
  const bool incomplete = r.rate == 0 || r.structure == -1 || r.width == 0 || r.height == 0;
  if (r.rate == 0) r.rate = row.rate;
  if (r.structure == -1) r.structure = row.structure;
  if (r.width == 0) r.width = row.width;
  if (r.height == 0) r.height = row.height;
  const bool width_matches = matches(r.width, row.width), height_matches = matches(r.height, row.height);
  if (r.structure == row.structure && width_matches && height_matches) {
    if (incomplete)
      Info("Encoder will use %dx%d%s @ %5.2f.", r.width, r.height, picture_structure_suffix(r.structure),
           r.rate / 100.0);
    return kAccepted;
  }

  // A side that matches stays as asked, so a height of 1088 with a crop survives when only the
  // width is wrong. The rate isn't touched either.
  const i32 width = width_matches ? r.width : row.width, height = height_matches ? r.height : row.height;
  Error(
      "Incorrect value(s) (%dx%d%s @ %5.2f): %s does not allow such combination of input parameters. Valid "
      "combination is %dx%d%s@%5.2f%s",
      r.width, r.height, picture_structure_suffix(r.structure), r.rate / 100.0, preset_name(id), width,
      height, picture_structure_suffix(row.structure), r.rate / 100.0, ending(". Adjusted to valid."));
  if (!keep_going) return kRefused;
  r.width = width;
  r.height = height;
  r.structure = row.structure;
  return kCorrected;
}

}  // namespace h264

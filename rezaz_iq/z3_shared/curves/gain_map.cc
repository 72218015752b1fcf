/*
 * Resamples a region of a gain map to a new size in two passes of one linear routine, first across
 * on the transposed map and then down on the result. The checks come before both passes, because
 * the routine divides by the output count less one and needs two input rows to draw a line
 * through.
 */
#include "rezaz_iq/z3_shared/curves/gain_map.h"

#include <algorithm>

#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

// `count` rows from `start` to `end` of the `length` that the input's rows span.
GainMap ResampleRows(const GainMap& input, float length, float start, float end, int count) {
  const int intervals = input.rows() - 1;
  // Measured in input rows. The first and last outputs fall on the region's two edges, hence count
  // - 1.
  const float step = (end - start) * intervals / (length * (count - 1));
  GainMap output(count, input.cols());
  float position = start * intervals / length;
  for (int i = 0; i < count; ++i, position += step) {
    // Positions outside the map keep the outermost pair of rows, whose line is then extended: at
    // -1 the result is row 0 minus the step from row 0 to row 1.
    const int k = std::clamp(SaturatingCast<int>(position), 0, intervals - 1);
    output.row(i) = input.row(k) + (position - k) * (input.row(k + 1) - input.row(k));
  }
  return output;
}

}  // namespace

Status ResampleGainMap(const GainMapRoi& roi, Size output_size, const GainMap& input, GainMap* output) {
  if (input.rows() < 2 || input.cols() < 2)
    return InvalidArgumentError("Input dimensions of the gain map are too small.");
  if (output_size.width < 2 || output_size.height < 2) {
    return InvalidArgumentError("Output dimensions of the gain map are too small.");
  }
  if (roi.right - roi.left < 1 || roi.bottom - roi.top < 1)
    return InvalidArgumentError("Roi width or height is too small.");
  // The whole image at an unchanged size is copied, which keeps the gains free of rounding.
  if (roi.left == 0 && roi.top == 0 && roi.right == roi.width && roi.bottom == roi.height &&
      input.cols() == output_size.width && input.rows() == output_size.height) {
    *output = input;
    return OkStatus();
  }
  const GainMap across = ResampleRows(input.transpose(), roi.width, roi.left, roi.right, output_size.width).transpose();
  *output = ResampleRows(across, roi.height, roi.top, roi.bottom, output_size.height);
  return OkStatus();
}

}  // namespace rezaz

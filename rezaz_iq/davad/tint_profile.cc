#include "rezaz_iq/davad/tint_profile.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace rezaz::davad {
namespace {

// One side of the crop, in the profile's samples.
struct Axis {
  Axis(int sample_count, int32_t image_size, int32_t crop_start, int32_t crop_size)
      : samples(sample_count),
        start(crop_start * (samples - 1.0f) / image_size),
        length(crop_size * (samples - 1.0f) / image_size) {}

  // Row i weighs the samples for the point that lies (i + offset) / steps of the way across.
  Eigen::MatrixXf CatmullRomWeights(int points, float offset, int steps) const {
    Eigen::MatrixXf weights = Eigen::MatrixXf::Zero(points, samples);
    for (int i = 0; i < points; ++i) {
      const float x = start + length * (i + offset) / steps;
      const int base = std::clamp(static_cast<int>(std::floor(x)) - 1, -1, samples - 3);
      const float t = x - base - 1;
      const std::array<float, 4> taps = {((-0.5f * t + 1) * t - 0.5f) * t, (1.5f * t - 2.5f) * t * t + 1,
                                         ((-1.5f * t + 2) * t + 0.5f) * t, (0.5f * t - 0.5f) * t * t};
      for (int tap = 0; tap < taps.size(); ++tap) {
        // One beyond the end continues the line through the last two; for any other the two terms are the same sample.
        const int nearest = std::clamp(base + tap, 0, samples - 1);
        weights(i, nearest) += 2 * taps[tap];
        weights(i, 2 * nearest - (base + tap)) -= taps[tap];
      }
    }
    return weights;
  }

  Eigen::MatrixXf AtNodes(int nodes) const { return CatmullRomWeights(nodes, 0, nodes - 1); }
  Eigen::MatrixXf AtCellCentres(int nodes) const { return CatmullRomWeights(2 * nodes - 2, 0.5f, 2 * nodes - 2); }

  int samples;
  float start;
  float length;
};

Table Sample(const Table& profile, const Eigen::MatrixXf& down, const Eigen::MatrixXf& across) {
  const Eigen::MatrixXf rows = down.lazyProduct(profile.matrix());
  return rows.lazyProduct(across.transpose()).array();
}

}  // namespace

TintProfile PrepareTintProfile(const Table& profile, const RegionOfInterest& crop, int lsc_height, int lsc_width) {
  const Rect& rect = crop.crop_rect();
  const Axis across(profile.cols(), crop.image_size().width, rect.left(), rect.width());
  const Axis down(profile.rows(), crop.image_size().height, rect.top(), rect.height());
  return {Sample(profile, down.AtNodes(lsc_height), across.AtNodes(lsc_width)),
          Differences(Sample(profile, down.AtCellCentres(lsc_height), across.AtCellCentres(lsc_width)))};
}

}  // namespace rezaz::davad

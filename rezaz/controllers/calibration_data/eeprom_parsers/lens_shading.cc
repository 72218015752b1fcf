/*
 * Reads the four lens-shading meshes and, if the layout asks for the ratio check, replaces them
 * with golden ones when they look wrong. Shading gain is expected to fall or stay nearly level
 * from the centre outwards, so neighbouring points are compared along columns and rows. One bad
 * step in one mesh is enough to reject the whole set.
 */
#include "rezaz/controllers/calibration_data/eeprom_parsers/lens_shading.h"

#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

// The step between the positions `k` and `k + 1` of a line of `length` points, which are `first` and `second` in the
// mesh.
bool IsImplausibleStep(const std::vector<float>& mesh, int first, int second, int k, int length,
                       std::string_view direction) {
  // Allows a rise of up to 6 % per step: from 100 to 105 gives -0.05 and passes, to 107 gives
  // -0.07 and fails.
  constexpr float kThreshold = -0.06f;
  // Also keeps the division below from having a zero divisor.
  if (mesh[first] == 0 || mesh[second] == 0) {
    LOG(ERROR) << "Found zero LSC value while checking " << direction << " diff ratio. Checked index: " << first << ", "
               << second;
    return true;
  }
  // Decides which point is nearer the centre. With 3 points, step 0 has its inner point second and
  // step 1 has it first.
  const bool before_centre = k < (length - 1) / 2;
  const float inner = mesh[before_centre ? second : first];
  const float outer = mesh[before_centre ? first : second];
  return (inner - outer) / inner < kThreshold;
}

bool LscRowDiffRatioBelowThreshold(const std::vector<float>& mesh, int width, int height) {
  // Pairs each point with the one a row below, so the last row only ever serves as the lower one.
  // A mesh of one row has no steps and passes.
  for (int upper = 0; upper + width < std::ssize(mesh); ++upper) {
    if (IsImplausibleStep(mesh, upper, upper + width, upper / width, height, "row")) return true;
  }
  return false;
}

bool LscColDiffRatioBelowThreshold(const std::vector<float>& mesh, int width, int /*height*/) {
  for (int left = 0; left < std::ssize(mesh); ++left) {
    // The last point of a row is skipped, as its successor in memory belongs to the next row.
    if (left % width < width - 1 && IsImplausibleStep(mesh, left, left + 1, left % width, width, "col")) return true;
  }
  return false;
}

bool IsImplausible(const LensShadingCalibration& c) {
  bool implausible = false;
  for (const auto test : {LscRowDiffRatioBelowThreshold, LscColDiffRatioBelowThreshold}) {
    for (const std::vector<float>* mesh : {&c.r_map, &c.gr_map, &c.gb_map, &c.b_map}) {
      // The compound assignment does not short-circuit, so later meshes are still tested, and
      // their zero values logged, after a failure.
      implausible |= !mesh->empty() && test(*mesh, c.mesh_width, c.mesh_height);
    }
  }
  return implausible;
}

}  // namespace

StatusOr<LensShadingCalibration> ParseLensShadingCalibration(const LensShadingCalibrationLayout& layout,
                                                             EepromImage image) {
  const std::optional<GoldenLensShading>& substitute_ = layout.substitute_;
  if (layout.substitute_strategy_ != LscSubstituteStrategy::kNone) {
    // Runs before anything is read and guards the dereference further down.
    CHECK(substitute_.has_value()) << "Substitute strategy is set without having LSC substitute value";
  }
  LogChecksumVerdict(image, ChecksumSpec::UpTo(layout.r_map_offset, layout.checksum_offset), "lens shading data",
                     "Lens shading data");
  EepromReader reader(image, "Lens shading");
  const auto mesh = [&](int32_t offset) {
    return reader.Grid<uint16_t>(offset, layout.mesh_width, layout.mesh_height, layout.mirror_flip_mode);
  };
  LensShadingCalibration result = {layout.mesh_width,
                                   layout.mesh_height,
                                   mesh(layout.r_map_offset),
                                   mesh(layout.gr_map_offset),
                                   mesh(layout.gb_map_offset),
                                   mesh(layout.b_map_offset),
                                   layout.geometry};
  if (layout.substitute_strategy_ == LscSubstituteStrategy::kDiffRatioCheck && IsImplausible(result)) {
    LOG(INFO) << "Found LSC row/col diff ratio below threshold. Will use golden cal.";
    // Replaces the size and geometry together with the meshes, so the result may differ from the
    // layout's dimensions.
    result = *substitute_;
  }
  return reader.Finish(std::move(result));
}

}  // namespace rezaz

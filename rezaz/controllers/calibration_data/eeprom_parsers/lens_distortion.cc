/*
 * Decodes the lens-distortion blocks named by the layout, one record for each known model, and
 * falls back to the golden records when none is found. A block is checked against its checksum for
 * the log only, then its model byte is tested before the rest is decoded. Overrides are applied to
 * the decoded record before it is turned for an upside-down module, because turning uses the final
 * active rectangle and optical centre.
 */
#include "rezaz/controllers/calibration_data/eeprom_parsers/lens_distortion.h"

#include <algorithm>
#include <array>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

// The range test in the parser relies on these values being consecutive, with kD5 lowest and kD10
// highest.
enum Model : uint8_t { kD5 = 1, kD12 = 2, kD10 = 3 };

// The fields of a block follow one another without gaps.
LensDistortionCalibration DecodeBlock(EepromReader& reader, int64_t offset) {
  // Returns the field's own offset and leaves the variable at the next one. The comma folds below
  // run left to right, so the order of arguments is the order in the EEPROM.
  const auto advance = [&](int size) { return std::exchange(offset, offset + size); };
  const auto bytes = [&](auto&... fields) { ((fields = reader.Byte(advance(1))), ...); };
  const auto words = [&](auto&... fields) { ((fields = reader.Word(advance(2))), ...); };
  const auto floats = [&](auto&... fields) { ((fields = reader.Float(advance(4))), ...); };

  LensDistortionCalibration c;
  bytes(c.version, c.model, c.orientation, c.cal_algo_version);
  for (const Span<float> terms : std::initializer_list<Span<float>>{c.radial_distortion, c.radial_den_distortion,
                                                                    c.tangential_distortion, c.prism_x, c.prism_y}) {
    for (float& term : terms) floats(term);
  }
  floats(c.optical_center.x, c.optical_center.y, c.normalization.x, c.normalization.y);
  for (Rect* rectangle : {&c.active_rectangle, &c.valid_rectangle}) {
    int32_t x0, y0, x1, y1;
    words(x0, y0, x1, y1);
    *rectangle = Rect(std::min(x0, x1), std::min(y0, y1), std::max(x0, x1), std::max(y0, y1));
  }
  floats(c.mean_reprojection_error, c.max_reprojection_error);
  floats(c.mean_fix_error.x, c.max_fix_error.x, c.mean_fix_error.y, c.max_fix_error.y);
  words(c.points_detected, c.test_vcm, c.chart_distance);
  bytes(c.major_version, c.minor_version, c.patch_version, c.reserved);
  words(c.check_sum);
  return c;
}

void ApplyOverrides(const LensDistortionCalibrationLayout& layout, LensDistortionCalibration& c) {
  if (layout.optical_center_offset) {
    c.optical_center.x += layout.optical_center_offset->x;
    c.optical_center.y += layout.optical_center_offset->y;
  }
  c.active_rectangle = layout.active_rectangle_override.value_or(c.active_rectangle);
  c.valid_rectangle = layout.valid_rectangle_override.value_or(c.valid_rectangle);
}

// The centre is mirrored in pixel indices, hence the -1: with a right edge of 4032, x = 2 becomes
// 4029. Prism terms change sign only for kD12.
void TurnUpsideDown(uint8_t model, LensDistortionCalibration& c) {
  const auto negate = [](std::array<float, 2>& terms) { terms = {-terms[0], -terms[1]}; };
  c.optical_center = {c.active_rectangle.right() - 1 - c.optical_center.x,
                      c.active_rectangle.bottom() - 1 - c.optical_center.y};
  negate(c.tangential_distortion);
  if (model != kD12) return;
  negate(c.prism_x);
  negate(c.prism_y);
}

}  // namespace

StatusOr<std::vector<LensDistortionCalibration>> ParseLensDistortionCalibration(
    const LensDistortionCalibrationLayout& layout, EepromImage image) {
  std::vector<LensDistortionCalibration> records;
  if (layout.locations.empty()) return records;
  // Returns before the image is touched, so even an unreadable block does not matter here.
  if (layout.use_golden) {
    if (!layout.golden.empty()) LOG(INFO) << "Use golden values for " << layout.name;
    return layout.golden;
  }

  EepromReader reader(image, "Lens distortion");
  for (const LensDistortionLocation& location : layout.locations) {
    const uint32_t base = location.base_offset;
    // The checksum is the last two bytes of the block: at 126 for a base of 0 and a size of 128.
    LogChecksumVerdict(image, ChecksumSpec::UpTo(base, base + location.block_size - 2), "data", "Lens distortion data");
    const uint8_t model = reader.Byte(int64_t{base} + location.model_offset);
    // A failed read must end the parse here, or its result would be judged as a model number.
    RETURN_IF_ERROR(reader.status());
    if (model < kD5 || model > kD10) {
      LOG(ERROR) << "Unexpected distortion model: " << int{model};
      continue;
    }
    LensDistortionCalibration& record = records.emplace_back(DecodeBlock(reader, base));
    if (layout.apply_overrides) ApplyOverrides(layout, record);
    // Only a block whose own orientation byte is 0 is turned, and kD10 is left as stored.
    if (layout.mirror_flip_mode == MirrorFlipMode::kMirrorFlip && record.orientation == 0 && model != kD10) {
      TurnUpsideDown(model, record);
    }
  }
  if (!records.empty() || layout.golden.empty()) return reader.Finish(std::move(records));
  LOG(WARNING) << "Could not detect any lens distortion data on " << layout.name << ". Will use default data.";
  return layout.golden;
}

}  // namespace rezaz

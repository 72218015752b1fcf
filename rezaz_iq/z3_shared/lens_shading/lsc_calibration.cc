/*
 * Carries lens-shading gains over to another module, focus or aperture by multiplying each gain by
 * a ratio of measured or tabulated values. Calibration works channel by channel and then
 * normalizes the whole table once. The focus and aperture compensations both compute where the
 * lens is between two tabulated states and leave the checks and the multiplication to ScaleGains.
 * There the factor is the interpolated shading now, divided by the shading at tuning time.
 */
#include "rezaz_iq/z3_shared/lens_shading/lsc_calibration.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz_iq/z3_shared/translator_utils/lsc_channels.h"

namespace rezaz {
namespace {

using zeruzeve::LscTables;

// Serves as the lower bound for brightness as well as for gains, both of which are used as
// divisors.
constexpr float kSmallestValue = 0.1f;
constexpr float kSmallestFocusSpread = 0.1f;

// Compares the two fields relative to their own brightest value, so a difference in overall
// exposure cancels out. A place where the device is darker than the golden module in these terms
// gets a factor above 1.
Status CalibrateGridGain(const LscChannel& device, const LscChannel& golden, LscChannel& gains) {
  if (device.size() != golden.size() || gains.size() != device.size()) {
    return InvalidArgumentError("grid_gain size mismatch.");
  }
  float brightest_device = 0;
  float brightest_golden = 0;
  for (int i = 0; i < gains.size(); ++i) {
    // Written as a negated >= so that NaN is refused too. The loop ends before any gain is
    // touched, so a refused channel stays unchanged.
    if (!(device[i] >= kSmallestValue && golden[i] >= kSmallestValue)) {
      return InvalidArgumentError(StrCat("Device or golden EEPROM LscTables' value is smaller than ", kSmallestValue));
    }
    brightest_device = std::max(brightest_device, device[i]);
    brightest_golden = std::max(brightest_golden, golden[i]);
  }
  for (int i = 0; i < gains.size(); ++i) gains[i] *= brightest_device / brightest_golden * golden[i] / device[i];
  return OkStatus();
}

// Divides all channels by the same number, which keeps the ratios between channels and between
// places.
Status NormalizeLscTables(LscTables& tables) {
  // Starting at 1 means that tables whose gains are all at least 1 are left as they are, not
  // scaled down.
  float smallest = 1;
  for (const LscChannel* channel : ChannelsOf(tables)) {
    if (channel->size() != tables.lsc_grid_gain_r_size())
      return InvalidArgumentError("LscTables dimensions are wrong.");
    for (const float gain : *channel) smallest = std::min(smallest, gain);
  }
  if (smallest < kSmallestValue) {
    return InvalidArgumentError(StrCat("LscTables' value is smaller than ", kSmallestValue));
  }
  for (LscChannel* channel : MutableChannelsOf(tables)) {
    for (float& gain : *channel) gain /= smallest;
  }
  return OkStatus();
}

// Multiplies each gain by `factor` of the values that the others have in its place.
template <typename Factor, typename... Others>
Status ScaleGains(LscTables& tables, Factor factor, const Others&... others) {
  const int32_t width = tables.width();
  const int32_t height = tables.height();
  // All grids are checked before the first write, which is why a mismatch leaves `tables`
  // unchanged.
  if (!HasGrid(tables, width, height) || !(HasGrid(others, width, height) && ...)) {
    return InvalidArgumentError("LscTables dimensions are incompatible.");
  }
  for (int channel = 0; channel < kLscChannels; ++channel) {
    LscChannel& gains = *MutableChannelsOf(tables)[channel];
    // `factor` receives one value from each of the others, from the same channel and place, in the
    // order in which they were passed.
    for (int i = 0; i < width * height; ++i) gains[i] *= factor(ChannelsOf(others)[channel]->Get(i)...);
  }
  return OkStatus();
}

}  // namespace

Status CalibrateLscTables(const LscTables& device, const LscTables& golden, LscTables* tuning) {
  if (tuning == nullptr) return InvalidArgumentError("tuning is nullptr.");
  // Counts down, so when one channel fails, those with higher indices have already been scaled.
  for (int channel = kLscChannels - 1; channel >= 0; --channel) {
    RETURN_IF_ERROR(CalibrateGridGain(*ChannelsOf(device)[channel], *ChannelsOf(golden)[channel],
                                      *MutableChannelsOf(*tuning)[channel]));
  }
  return NormalizeLscTables(*tuning);
}

Status ApplyLscAfCompensation(const zeruzeve::LscAfCompensation& compensation, LscTables* tables, float lens_position) {
  const float spread = compensation.tele_lens_position() - compensation.macro_lens_position();
  // The spread may be negative, as only its size counts. The negated comparison also refuses NaN.
  if (!(std::abs(spread) >= kSmallestFocusSpread)) {
    return InvalidArgumentError("Not enough focus variation in the calibration data");
  }
  // 0 is the macro position and 1 the tele position. The value is not clamped, so a lens position
  // outside the two extrapolates.
  const float now = (lens_position - compensation.macro_lens_position()) / spread;
  const float tuned = (compensation.tuning_lens_position() - compensation.macro_lens_position()) / spread;
  return ScaleGains(
      *tables,
      [&](float macro, float tele) { return (macro + now * (tele - macro)) / (macro + tuned * (tele - macro)); },
      compensation.macro_lsc(), compensation.tele_lsc());
}

Status ApplyLscAmberlynCompensation(const zeruzeve::LscAmberlynCompensation& compensation, LscTables* tables,
                                    float amberlyn_value) {
  // Returns before any validation: at the tuned aperture even empty or incomplete compensation
  // data is accepted, and the factor would be 1 anyway.
  if (amberlyn_value == compensation.tuning_amberlyn_value()) return OkStatus();
  const std::span<const float> values(compensation.amberlyn_values().data(), compensation.amberlyn_values_size());
  ASSIGN_OR_RETURN(const auto tuned, FindValueBracket(values, compensation.tuning_amberlyn_value()));
  ASSIGN_OR_RETURN(const auto now, FindValueBracket(values, amberlyn_value));
  // The brackets are indices into amberlyn_values that are used below for lsc_tables, so that list
  // must be at least as long.
  if (compensation.lsc_tables_size() < compensation.amberlyn_values_size()) {
    return InvalidArgumentError("The aperture compensation has fewer lsc_tables than amberlyn_values.");
  }
  // Linear in the diameter of the opening.
  const auto [low, high] = now;
  // An exact hit has low == high, where the formula would be 0 / 0. Between 2 and 4, the value 8/3
  // gives (0.375 - 0.5) / (0.25 - 0.5) = 0.5.
  const float weight = low == high ? 0 : (1 / amberlyn_value - 1 / values[low]) / (1 / values[high] - 1 / values[low]);
  return ScaleGains(
      *tables,
      [&](float at_low, float at_high, float at_tuned) { return (weight * (at_high - at_low) + at_low) / at_tuned; },
      compensation.lsc_tables(low), compensation.lsc_tables(high), compensation.lsc_tables(tuned.first));
}

Status NormalizeLscTablesPerCell(LscTables* tables) {
  if (tables->width() < 1 || tables->height() < 1 || !HasGrid(*tables, tables->width(), tables->height())) {
    return InvalidArgumentError("Invalid LscTables dimensions.");
  }
  const auto channels = MutableChannelsOf(*tables);
  for (int i = 0; i < tables->width() * tables->height(); ++i) {
    // Starts at 1, so a cell is raised or left alone, never lowered. Gains of 0.5, 2, 2 and 2 get
    // the factor 2 and become 1, 4, 4 and 4, with the ratios between the channels kept.
    float smallest = 1;
    for (const LscChannel* channel : channels) smallest = std::min(smallest, channel->Get(i));
    const float factor = 1 / smallest;
    for (LscChannel* channel : channels) (*channel)[i] *= factor;
  }
  return OkStatus();
}

StatusOr<std::pair<int, int>> FindValueBracket(std::span<const float> values, float target) {
  // The first value not below the target. In {1.7, 2, 4} the target 2 gives (1, 1) and 8/3 gives
  // (1, 2), while 1.5 has nothing below it and 5 nothing above it, so both are refused. An empty
  // list and a NaN target end up past the end and are refused as well.
  const int above = std::ranges::find_if(values, [&](float value) { return value >= target; }) - values.begin();
  if (above < values.size() && values[above] == target) return std::pair(above, above);
  if (above < values.size() && above > 0) return std::pair(above - 1, above);
  return InvalidArgumentError("Target is out of values range.");
}

}  // namespace rezaz

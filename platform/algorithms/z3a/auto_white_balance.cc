#include "platform/algorithms/z3a/auto_white_balance.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "platform/algorithms/z3a/exposure_meter.h"
#include "platform/algorithms/z3a/metadata_access.h"
#include "platform/processor/widest_vectors.h"
#include "rezaz/api/algo/three_a/default_stats_configs.h"
#include "rezaz/api/algo/three_a/white_balance_metadata.h"

namespace rezaz::z3a {
namespace {

using rezaz_api::ColorCorrectionTransformParams;

constexpr float kInitialKelvin = 5000;
constexpr float kStepFraction = 0.1F;
constexpr float kConvergedError = 0.02F;  // of a gain
// Nobody sees it, so noise leaves the gains as they are. The image pipe translates its tuning anew when they change.
constexpr float kUnseenError = 0.001F;

// Wider than any light needs; they keep a scene of one colour from giving absurd gains.
constexpr WhiteBalanceConfig kLowestGains = {0.25F, 1, 1, 0.25F};
constexpr WhiteBalanceConfig kHighestGains = {8, 1, 1, 8};

struct Preset {
  uint8_t mode;
  float kelvin;
};

constexpr Preset kPresets[] = {
    {ANDROID_CONTROL_AWB_MODE_INCANDESCENT, 2850},    {ANDROID_CONTROL_AWB_MODE_WARM_FLUORESCENT, 3000},
    {ANDROID_CONTROL_AWB_MODE_FLUORESCENT, 4200},     {ANDROID_CONTROL_AWB_MODE_DAYLIGHT, 5500},
    {ANDROID_CONTROL_AWB_MODE_CLOUDY_DAYLIGHT, 6500}, {ANDROID_CONTROL_AWB_MODE_SHADE, 7500},
    {ANDROID_CONTROL_AWB_MODE_TWILIGHT, 15000},
};

class FrameData final : public AwbFrameData {
 public:
  FrameData(float kelvin, const WhiteBalanceConfig& gains, const ColorCorrectionTransformParams& transform)
      : kelvin_(kelvin), gains_(gains), transform_(transform) {}

  float GetCct() const override { return kelvin_; }
  const ColorCorrectionTransformParams& GetColorCorrectionTransform() const override { return transform_; }
  std::optional<std::array<float, 3>> GetNeutralColorPoint() const override {
    return std::array{1 / gains_.r, 1 / gains_.g_even, 1 / gains_.b};
  }

 private:
  const float kelvin_;
  const WhiteBalanceConfig gains_;
  const ColorCorrectionTransformParams transform_;
};

bool IsUnity(const WhiteBalanceConfig* gains) {
  return gains == nullptr || (gains->r == 1 && gains->g_even == 1 && gains->g_odd == 1 && gains->b == 1);
}

const ParsedAwbSimpleStatistics* FindNewestGrid(const AwbControllerInput& input) {
  const ParsedAwbInput::Stats* newest = nullptr;
  for (const std::shared_ptr<ParsedAwbInput>& parsed : input.parsed_stats) {
    if (parsed == nullptr || !parsed->bg_stats) continue;
    const ParsedAwbSimpleStatistics* grid = parsed->bg_stats->frame.primary_stats;
    if (grid == nullptr || !grid->fresh) continue;
    if (newest == nullptr || parsed->bg_stats->frame_number > newest->frame_number) newest = &*parsed->bg_stats;
  }
  return newest != nullptr ? newest->frame.primary_stats : nullptr;
}

// Adds up the values of the cells whose colours are grey under the gains.
WIDEST_VECTORS float AddUpGrey(const float* values, const float* red, const float* green, const float* blue, int count,
                               float red_gain, float blue_gain, float tolerance) {
#pragma clang fp reassociate(on)  // lets the sum become a vector
  float sum = 0;
  for (int i = 0; i < count; ++i) {
    const float difference = std::max(std::abs(red[i] * red_gain - green[i]), std::abs(blue[i] * blue_gain - green[i]));
    sum += difference < tolerance * green[i] ? values[i] : 0;
  }
  return sum;
}

// Of every fifth cell, which will do. Those with a saturated pixel are left out, since clipping changes their colour,
// and so are those without light in every channel.
struct CellColors {
  static constexpr uint32_t kStep = 5;  // shares no factor with the grid's width, so all columns have their turn
  // Of green, on average. In a darker scene the noise of a single cell would hide whether it is grey.
  static constexpr float kNoisyLevel = 2000;
  using Values = std::array<float, ParsedAwbSimpleStatistics::kMaxRegions / kStep + 1>;

  explicit CellColors(const ParsedAwbSimpleStatistics& stats) {
    Collect(stats, 1);
    const uint32_t tiles = stats.num_regions > 0 ? stats.grid.block_a.pixel_count[0] : 0;  // about as many as in others
    if (std::accumulate(green.begin(), green.begin() + count, 0.0F) < kNoisyLevel * tiles * count)
      Collect(stats, kStep);
  }

  // Adds up that many neighbours for each.
  void Collect(const ParsedAwbSimpleStatistics& stats, uint32_t neighbours) {
    const ParsedAwbSimpleStatistics::Block& lit = stats.grid.block_a;
    const uint32_t num_cells = std::min(stats.num_regions, ParsedAwbSimpleStatistics::kMaxRegions);
    count = 0;
    for (uint32_t first = 0; first + neighbours <= num_cells; first += kStep) {
      float sums[3] = {};
      bool is_usable = true;
      for (uint32_t cell = first; cell < first + neighbours; ++cell) {
        sums[0] += lit.red[cell];
        sums[1] += (lit.green_red[cell] + lit.green_blue[cell]) / 2;
        sums[2] += lit.blue[cell];
        is_usable = is_usable && stats.grid.block_c.pixel_count[cell] == 0;
      }
      red[count] = sums[0];
      green[count] = sums[1];
      blue[count] = sums[2];
      count += is_usable && sums[0] > 0 && sums[1] > 0 && sums[2] > 0;
    }
  }

  // Of the cells that are grey under `gains`.
  float Sum(const Values& values, const WhiteBalanceConfig& gains, float tolerance) const {
    return AddUpGrey(values.data(), red.data(), green.data(), blue.data(), count, gains.r, gains.b, tolerance);
  }

  // The gains under which the cells that are grey under `gains` are so on average.
  WhiteBalanceConfig Balance(const WhiteBalanceConfig& gains, float tolerance) const {
    const float light = Sum(green, gains, tolerance);
    if (light == 0) return gains;
    return {.r = light / Sum(red, gains, tolerance), .b = light / Sum(blue, gains, tolerance)};
  }

  int count = 0;
  Values red;
  Values green;
  Values blue;
};

// Most scenes show something grey, and only under the right light do many cells agree that they are. Daylight is
// likelier than a lamp, and much likelier than shade, which would make a blue sky grey. A scene without grey is taken
// to be so on average.
WhiteBalanceConfig FindLight(const CellColors& cells, const IlluminantLocus& locus) {
  constexpr float kTolerance = 0.12F;  // bridges the steps between the lights
  constexpr float kAnyColor = std::numeric_limits<float>::infinity();
  constexpr float kMiredStep = 24;
  constexpr float kLeastMired = 110;
  constexpr float kMostMired = 480;
  constexpr float kLikeliestMired = 200;
  constexpr float kCoolerSpread = 50;
  constexpr float kWarmerSpread = 150;
  constexpr float kLeastShare = 0.02F;

  std::optional<WhiteBalanceConfig> light;  // what is white is brighter than most, so the brighter cells weigh more
  float best_score = kLeastShare * cells.Sum(cells.green, {}, kAnyColor);
  for (float mired = kLeastMired; mired < kMostMired; mired += kMiredStep) {
    const WhiteBalanceConfig gains = locus.GainsAt(1e6F / mired);
    const float offset = (mired - kLikeliestMired) / (mired < kLikeliestMired ? kCoolerSpread : kWarmerSpread);
    const float score = cells.Sum(cells.green, gains, kTolerance) / (1 + offset * offset);
    if (score <= best_score) continue;
    light = gains;
    best_score = score;
  }
  if (!light) return cells.Balance({}, kAnyColor);
  return cells.Balance(cells.Balance(*light, kTolerance), kTolerance);
}

// These two leave the target as it is when the application's values are missing or unusable.
void ReadManualGains(const CameraMetadata* settings, WhiteBalanceConfig& gains) {
  const auto values = ReadValues<float>(settings, ANDROID_COLOR_CORRECTION_GAINS);
  if (values.size() == 4 && std::ranges::all_of(values, [](float gain) { return std::isnormal(gain) && gain > 0; }))
    gains = {values[0], values[1], values[2], values[3]};
}

void ReadManualTransform(const CameraMetadata* settings, ColorCorrectionTransformParams& transform) {
  const auto values = ReadValues<Rational>(settings, ANDROID_COLOR_CORRECTION_TRANSFORM);
  if (values.size() != transform.matrix.size() || std::ranges::count(values, 0, &Rational::denominator) > 0) return;
  std::ranges::transform(values, transform.matrix.begin(),
                         [](Rational value) { return static_cast<float>(value.numerator) / value.denominator; });
}

}  // namespace

Status AutoWhiteBalance::ConfigureForSession(const AwbRequirements& config) {
  if (config.sensor_mode == nullptr) return InvalidArgumentError("White balance needs a sensor mode");
  std::vector<WhiteBalanceCalibration> calibration;
  if (config.white_balance_calibration != nullptr) calibration = *config.white_balance_calibration;
  if (calibration.empty() && config.camera_characteristics != nullptr)
    calibration = calibration_(config.camera_characteristics->module_spec);

  const bool limited = config.min_gains != nullptr && config.max_gains != nullptr &&
                       !(IsUnity(config.min_gains) && IsUnity(config.max_gains));
  const std::optional<Light> before = session_ ? std::optional(DescribeLight()) : std::nullopt;
  session_ = Session{.locus = IlluminantLocus(calibration),
                     .stats_config = BuildDefaultAwbStatsConfig(config.sensor_mode->output.image.size),
                     .min_gains = limited ? *config.min_gains : kLowestGains,
                     .max_gains = limited ? *config.max_gains : kHighestGains};
  session_->stats_config.grid->dark_threshold = kDarkThreshold;
  Adopt(before.value_or(Light{.kelvin = kInitialKelvin}));  // seldom has it changed between two sessions
  session_->last_gains = session_->gains;
  session_->converged = false;
  return OkStatus();
}

StatusOr<std::vector<AwbControllerResult>> AutoWhiteBalance::Process(const AwbControllerInput& input,
                                                                     ResultMetadata metadata) {
  if (!session_) return FailedPreconditionError("White balance has no session");
  Session& session = *session_;
  const CameraMetadata* settings = input.settings_view;
  const uint8_t mode = ReadAlgorithmMode(settings, ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AWB_MODE_AUTO);
  const bool locked = ReadValue<uint8_t>(settings, ANDROID_CONTROL_AWB_LOCK) == ANDROID_CONTROL_AWB_LOCK_ON;

  const std::optional<LensRoles> roles = ReadLensRoles(input.multicam_state);
  if (const std::optional<Light> others = lead_lens_->FindOther(roles)) {
    Adopt(*others);
    session.measured = true;
  }

  uint8_t state = ANDROID_CONTROL_AWB_STATE_INACTIVE;
  ColorCorrectionTransformParams transform = kDefaultColorTransform;
  WhiteBalanceConfig& chosen = session.last_gains;
  if (mode == ANDROID_CONTROL_AWB_MODE_OFF) {
    if (ReadValue<uint8_t>(settings, ANDROID_COLOR_CORRECTION_MODE) == ANDROID_COLOR_CORRECTION_MODE_TRANSFORM_MATRIX) {
      ReadManualGains(settings, chosen);
      ReadManualTransform(settings, transform);
    }
  } else if (const auto* preset = std::ranges::find(kPresets, mode, &Preset::mode); preset != std::end(kPresets)) {
    chosen = Limit(session.locus.GainsAt(preset->kelvin));
  } else {
    if (!locked && (!roles || roles->is_seen())) FollowScene(input);
    chosen = session.gains;
    state = locked              ? ANDROID_CONTROL_AWB_STATE_LOCKED
            : session.converged ? ANDROID_CONTROL_AWB_STATE_CONVERGED
                                : ANDROID_CONTROL_AWB_STATE_SEARCHING;
  }
  lead_lens_->Report(roles, DescribeLight());

  for (CameraMetadata* result : metadata) WriteWhiteBalanceMetadata(chosen, transform, state, *result);
  WriteValue(metadata, ANDROID_CONTROL_AWB_MODE, mode);
  WriteValue<uint8_t>(metadata, ANDROID_CONTROL_AWB_LOCK, locked);

  const auto gains = std::make_shared<WhiteBalanceConfig>(chosen);
  return std::vector{AwbControllerResult{
      .white_balance_config = gains,
      .stats_config = std::make_shared<AwbStatsConfig>(session.stats_config),
      .frame_data = std::make_shared<FrameData>(session.locus.TemperatureOf(*gains), *gains, transform),
      .white_balance_config_for_sensor_remosaic = gains}};
}

WhiteBalanceConfig AutoWhiteBalance::Limit(const WhiteBalanceConfig& gains) const {
  const auto limit = [&](float WhiteBalanceConfig::* channel) {
    return std::max(session_->min_gains.*channel, std::min(gains.*channel, session_->max_gains.*channel));
  };
  return {.r = limit(&WhiteBalanceConfig::r), .b = limit(&WhiteBalanceConfig::b)};
}

AutoWhiteBalance::Light AutoWhiteBalance::DescribeLight() const {
  const WhiteBalanceConfig& gains = session_->gains;
  const float kelvin = session_->locus.TemperatureOf(gains);
  const WhiteBalanceConfig expected = session_->locus.GainsAt(kelvin);
  return {kelvin, gains.r / expected.r, gains.b / expected.b, session_->converged};
}

void AutoWhiteBalance::Adopt(const Light& light) {
  const WhiteBalanceConfig expected = session_->locus.GainsAt(light.kelvin);
  session_->gains = Limit({.r = expected.r * light.red, .b = expected.b * light.blue});
  session_->converged = light.converged;
}

void AutoWhiteBalance::FollowScene(const AwbControllerInput& input) {
  const ParsedAwbSimpleStatistics* const grid = FindNewestGrid(input);
  if (grid == nullptr) return;
  const CellColors cells(*grid);
  if (cells.count == 0) return;

  const WhiteBalanceConfig wanted = Limit(FindLight(cells, session_->locus));
  WhiteBalanceConfig& gains = session_->gains;
  const auto error = [&] { return std::max(std::abs(gains.r / wanted.r - 1), std::abs(gains.b / wanted.b - 1)); };
  float step = std::exchange(session_->measured, true) ? kStepFraction : 1;
  if (error() <= kUnseenError) step = 0;
  gains = {.r = std::lerp(gains.r, wanted.r, step), .b = std::lerp(gains.b, wanted.b, step)};
  session_->converged = error() < kConvergedError;
}

}  // namespace rezaz::z3a

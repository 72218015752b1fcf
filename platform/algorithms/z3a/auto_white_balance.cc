#include "platform/algorithms/z3a/auto_white_balance.h"

#include <algorithm>
#include <cmath>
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
constexpr float kFlashKelvin = 5500;  // of a white LED
constexpr float kStepFraction = 0.1F;
constexpr float kConvergedError = 0.02F;  // of a gain
// Nobody sees it, so noise leaves the gains as they are. The image pipe translates its tuning anew when they change.
constexpr float kUnseenError = 0.001F;

// Wider than any light needs; they keep a scene of one colour from giving absurd gains.
constexpr WhiteBalanceConfig kLowestGains = {0.25F, 1, 1, 0.25F};
constexpr WhiteBalanceConfig kHighestGains = {8, 1, 1, 8};

// Values of AeFlashResult::preflash_state: of a sequence that ends in a picture with flash.
constexpr uint32_t kNoFlash = 0;
constexpr uint32_t kPreflashOn = 1;
constexpr uint32_t kPreflashDone = 2;

constexpr uint32_t kTorchWasOn = 1;      // of TorchAppliedResult::state
constexpr int kPulseFrames = 4;          // that a flash may light after the one that it is for
constexpr int kLongestFlashSeries = 10;  // requests; in a longer one the flash is part of the light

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

const AwbSynchronizedInput* NewestFrame(const AwbControllerInput& input) {
  return input.synchronized_input.empty() ? nullptr : input.synchronized_input.back().input.get();
}

// What exposure has decided for the frame that is asked for.
uint32_t GetPreflashState(const AwbControllerInput& input) {
  const AwbSynchronizedInput* const frame = NewestFrame(input);
  return frame != nullptr && frame->flash_result != nullptr ? frame->flash_result->preflash_state : kNoFlash;
}

// The one that a preflash was for.
bool IsFlashPicture(const AwbControllerInput& input) {
  return GetPreflashState(input) == kPreflashDone &&
         ReadValue<uint8_t>(input.settings_view, ANDROID_CONTROL_CAPTURE_INTENT) ==
             ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE;
}

// Where Session::exposed_automatically and shows_pattern have a frame.
size_t BitOf(int64_t frame_number) { return static_cast<uint64_t>(frame_number) % 64; }

const ParsedAwbInput::Stats* FindNewestGrid(const AwbControllerInput& input) {
  const ParsedAwbInput::Stats* newest = nullptr;
  for (const std::shared_ptr<ParsedAwbInput>& parsed : input.parsed_stats) {
    if (parsed == nullptr || !parsed->bg_stats) continue;
    const ParsedAwbSimpleStatistics* grid = parsed->bg_stats->frame.primary_stats;
    if (grid == nullptr || !grid->fresh) continue;
    if (newest == nullptr || parsed->bg_stats->frame_number > newest->frame_number) newest = &*parsed->bg_stats;
  }
  return newest;
}

// Adds up the values of the cells, each as far as it is grey under the gains, and by its brightness: what is white is
// brighter than most.
WIDEST_VECTORS float AddUpGrey(const float* values, const float* red, const float* green, const float* blue, int count,
                               float red_gain, float blue_gain) {
#pragma clang fp reassociate(on)  // lets the sum become a vector
  constexpr float kTolerance = 0.07F;
  float sum = 0;
  for (int i = 0; i < count; ++i) {
    const float red_error = red[i] * red_gain - green[i];
    const float blue_error = blue[i] * blue_gain - green[i];
    const float tolerated = kTolerance * kTolerance * green[i] * green[i];
    const float greyness = tolerated / (tolerated + red_error * red_error + blue_error * blue_error);
    sum += values[i] * green[i] * greyness * greyness;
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
    sampled = 0;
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
      ++sampled;
      count += is_usable && sums[0] > 0 && sums[1] > 0 && sums[2] > 0;
    }
  }

  float SumGrey(const Values& values, const WhiteBalanceConfig& gains) const {
    return AddUpGrey(values.data(), red.data(), green.data(), blue.data(), count, gains.r, gains.b);
  }

  // What SumGrey gives for green when all is grey, the cells that were left out too.
  float SumAll() const {
    const float sum = std::inner_product(green.begin(), green.begin() + count, green.begin(), 0.0F);
    return sum * sampled / count;
  }

  int count = 0;
  int sampled = 0;  // with those that were left out
  Values red;
  Values green;
  Values blue;
};

// Which lights a scene may have, in mireds: the brighter, the less a lamp, under which yellow flowers would be white.
struct LikelyLights {
  // `brightness` is an APEX value.
  explicit LikelyLights(float brightness) {
    constexpr float kDimRoom = -1;
    constexpr float kOutdoors = 5.5F;
    const float daylight = std::clamp((brightness - kDimRoom) / (kOutdoors - kDimRoom), 0.0F, 1.0F);
    likeliest = std::lerp(240.0F, 185.0F, daylight);
    cooler_spread = std::lerp(70.0F, 50.0F, daylight);
    warmer_spread = std::lerp(80.0F, 20.0F, daylight);
    warmest = std::lerp(480.0F, 225.0F, daylight);
  }

  float LikelihoodOf(float mired) const {
    const float offset = (mired - likeliest) / (mired < likeliest ? cooler_spread : warmer_spread);
    return 1 / (1 + offset * offset);
  }

  float likeliest;
  float cooler_spread;
  float warmer_spread;
  float warmest;  // that stays when nothing in the scene is grey
};

struct Finding {
  // What is known otherwise counts for the rest of the certainty.
  WhiteBalanceConfig MixWith(const WhiteBalanceConfig& known) const {
    return {.r = std::lerp(known.r, gains.r, certainty), .b = std::lerp(known.b, gains.b, certainty)};
  }

  WhiteBalanceConfig gains;
  float certainty = 0;  // 0 to 1
};

// Most scenes show something grey, and only under the right light do many cells agree that they are. The answer is the
// mean of all lights, by the squares of their scores, so that noise cannot make it leap from one to another. It is the
// less certain the less is grey: a lawn or a red wall says nothing about the light.
Finding FindLight(const CellColors& cells, const IlluminantLocus& locus, const LikelyLights& likely) {
  constexpr float kMiredStep = 16;
  constexpr float kLeastMired = 110;
  constexpr float kMostMired = 480;
  constexpr float kLeastShare = 0.01F;  // of the scene; a light under which less is grey does not count
  constexpr float kWeakShare = 0.02F;   // with it, the certainty is a half

  const float all = cells.SumAll();
  float sum = 0;
  float sum_of_mireds = 0;
  for (float mired = kLeastMired; mired < kMostMired; mired += kMiredStep) {
    const float share = cells.SumGrey(cells.green, locus.GainsAt(1e6F / mired)) / all;
    const float score = std::max(share - kLeastShare, 0.0F) * likely.LikelihoodOf(mired);
    sum += score * score;
    sum_of_mireds += score * score * mired;
  }
  if (sum == 0) return {};

  // What is grey tells how far the light is from a glowing body's, unless it is too little.
  const WhiteBalanceConfig light = locus.GainsAt(1e6F * sum / sum_of_mireds);
  const float weak = kWeakShare * all;
  WhiteBalanceConfig found = light;
  for (int pass = 0; pass < 2; ++pass) {
    const float grey = weak + cells.SumGrey(cells.green, found);
    found = {.r = grey / (weak / light.r + cells.SumGrey(cells.red, found)),
             .b = grey / (weak / light.b + cells.SumGrey(cells.blue, found))};
  }
  return {found, sum / (sum + kWeakShare * kWeakShare)};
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
  const bool is_remembered = session_ && session_->light_source != LightSource::kNone;
  session_ = Session{.locus = IlluminantLocus(calibration),
                     .stats_config = BuildDefaultAwbStatsConfig(config.sensor_mode->output.image.size),
                     .min_gains = limited ? *config.min_gains : kLowestGains,
                     .max_gains = limited ? *config.max_gains : kHighestGains};
  session_->stats_config.grid->dark_threshold = kDarkThreshold;
  Adopt(before.value_or(Light{.scene = {.kelvin = kInitialKelvin}}));  // seldom has it changed between two sessions
  session_->last_gains = session_->gains;
  session_->converged = false;
  if (is_remembered) session_->light_source = LightSource::kLastSession;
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
    session.light_source = LightSource::kScene;
  }

  NoticeRequest(input);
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
    const bool is_lit = GetPreflashState(input) == kPreflashOn || IsFlashPicture(input);
    chosen = is_lit ? session.flash_gains.value_or(session.gains) : session.gains;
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

AutoWhiteBalance::Color AutoWhiteBalance::ColorFor(const WhiteBalanceConfig& gains) const {
  const float kelvin = session_->locus.TemperatureOf(gains);
  const WhiteBalanceConfig expected = session_->locus.GainsAt(kelvin);
  return {kelvin, gains.r / expected.r, gains.b / expected.b};
}

WhiteBalanceConfig AutoWhiteBalance::GainsFor(const Color& color) const {
  const WhiteBalanceConfig expected = session_->locus.GainsAt(color.kelvin);
  return Limit({.r = expected.r * color.red, .b = expected.b * color.blue});
}

AutoWhiteBalance::Light AutoWhiteBalance::DescribeLight() const {
  Light light = {.scene = ColorFor(session_->gains), .converged = session_->converged};
  if (session_->flash_gains) light.flash = ColorFor(*session_->flash_gains);
  return light;
}

void AutoWhiteBalance::Adopt(const Light& light) {
  session_->gains = GainsFor(light.scene);
  session_->flash_gains.reset();
  if (light.flash) session_->flash_gains = GainsFor(*light.flash);
  session_->converged = light.converged;
}

void AutoWhiteBalance::NoticeRequest(const AwbControllerInput& input) {
  Session& session = *session_;
  const CameraMetadata* settings = input.settings_view;
  const size_t bit = BitOf(input.frame_number);
  session.exposed_automatically[bit] =
      ReadAlgorithmMode(settings, ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_ON) != ANDROID_CONTROL_AE_MODE_OFF;
  session.shows_pattern[bit] = ReadValue<int32_t>(settings, ANDROID_SENSOR_TEST_PATTERN_MODE).value_or(0) != 0;

  const uint32_t preflash = GetPreflashState(input);
  if (preflash != kPreflashOn && preflash != kPreflashDone) session.flash_gains.reset();
  if (preflash == kPreflashOn) session.last_flash_frame = input.frame_number + 1;
  const bool is_unmetered =
      !IsFlashPicture(input) && ReadValue<uint8_t>(settings, ANDROID_FLASH_MODE) == ANDROID_FLASH_MODE_SINGLE;
  session.flash_series = is_unmetered ? session.flash_series + 1 : 0;
  if (IsFlashPicture(input) || (is_unmetered && session.flash_series <= kLongestFlashSeries))
    session.last_flash_frame = input.frame_number + kPulseFrames;
}

void AutoWhiteBalance::FollowScene(const AwbControllerInput& input) {
  Session& session = *session_;
  const ParsedAwbInput::Stats* const newest = FindNewestGrid(input);
  if (newest == nullptr) return;
  const size_t bit = BitOf(newest->frame_number);
  if (session.shows_pattern[bit]) return;
  // Some frames exposed by hand may be nearly white or black. When all are, nothing else is to be had.
  if (!session.exposed_automatically[bit] && session.exposed_automatically.any()) return;

  const AwbSynchronizedInput* const frame = NewestFrame(input);
  const bool is_preflash = GetPreflashState(input) != kNoFlash && frame->torch_applied_result &&
                           frame->torch_applied_result->state == kTorchWasOn;
  if (!is_preflash && session.light_source == LightSource::kScene && newest->frame_number <= session.last_flash_frame)
    return;

  const CellColors cells(*newest->frame.primary_stats);
  if (cells.count == 0) return;
  const LikelyLights likely(frame != nullptr && frame->brightness != nullptr ? frame->brightness->bv : 0);
  Finding finding = FindLight(cells, session.locus, likely);
  if (is_preflash) {
    session.flash_gains = Limit(finding.MixWith(session.locus.GainsAt(kFlashKelvin)));
    return;
  }

  WhiteBalanceConfig& gains = session.gains;
  const bool is_certain = finding.certainty > 0.5F;
  float step = kStepFraction;
  if (session.light_source != LightSource::kScene && is_certain) {
    session.light_source = LightSource::kScene;
    finding.certainty = 1;
    step = 1;
  } else if (session.light_source == LightSource::kNone) {
    gains = session.locus.GainsAt(1e6F / likely.likeliest);
    step = 1;
  }
  const bool is_possible = 1e6F / session.locus.TemperatureOf(gains) <= likely.warmest;
  // Frame by frame a doubtful light would prevail all the same, and a yellow flower become white.
  if (is_possible && !is_certain && session.light_source != LightSource::kNone) finding.certainty = 0;
  const WhiteBalanceConfig known = is_possible ? gains : session.locus.GainsAt(1e6F / likely.warmest);
  const WhiteBalanceConfig wanted = Limit(finding.MixWith(known));
  const auto error = [&] { return std::max(std::abs(gains.r / wanted.r - 1), std::abs(gains.b / wanted.b - 1)); };
  if (error() <= kUnseenError) step = 0;
  gains = {.r = std::lerp(gains.r, wanted.r, step), .b = std::lerp(gains.b, wanted.b, step)};
  session.converged = error() < kConvergedError;
}

}  // namespace rezaz::z3a

#include "platform/algorithms/z3a/auto_white_balance.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "platform/algorithms/z3a/auto_exposure.h"
#include "platform/algorithms/z3a/camera_trace.h"
#include "platform/algorithms/z3a/exposure_meter.h"
#include "platform/algorithms/z3a/metadata_access.h"
#include "rezaz/api/algo/three_a/default_stats_configs.h"
#include "rezaz/api/algo/three_a/white_balance_metadata.h"
#include "rezaz/api/calibration_data/led_flash_wb_calibration.h"

namespace rezaz::z3a {
namespace {

using rezaz_api::ColorCorrectionTransformParams;
using Torch = TorchAppliedResult::State;

constexpr float kUsualLedKelvin = 5500;           // where the factory has not measured the flash
constexpr float kOtherLightThanLastTime = 0.75F;  // how probable it is in a new session
constexpr Duration kGlide = Milliseconds(320);    // in which colours go two thirds of the way
constexpr float kConvergedError = 0.02F;          // of a gain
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

const AwbSynchronizedInput* NewestFrame(const AwbControllerInput& input) {
  return input.synchronized_input.empty() ? nullptr : input.synchronized_input.back().input.get();
}

// Whether the frame that is asked for belongs to a sequence that may end in a picture with flash.
bool IsPrecapture(const AwbControllerInput& input) {
  const AwbSynchronizedInput* const frame = NewestFrame(input);
  return frame != nullptr && frame->flash_result != nullptr &&
         frame->flash_result->preflash_state != AeFlashResult::Preflash::kNone;
}

// How much of the light of that frame comes from the LED, as far as exposure knows.
float GetLedShare(const AwbControllerInput& input) {
  const AwbSynchronizedInput* const frame = NewestFrame(input);
  return frame != nullptr && frame->led != nullptr ? frame->led->led_influence.value_or(0) : 0;
}

// Gains for a scene with so much light from the LED. Light adds, and each gain is the inverse of a channel's light.
WhiteBalanceConfig MixWithLed(const WhiteBalanceConfig& scene, const WhiteBalanceConfig& led, float led_share) {
  return {.r = 1 / std::lerp(1 / scene.r, 1 / led.r, led_share), .b = 1 / std::lerp(1 / scene.b, 1 / led.b, led_share)};
}

// What makes grey things grey by the LED alone.
WhiteBalanceConfig FindLedGains(const AwbRequirements& config, const IlluminantLocus& locus) {
  if (config.flash_calibration != nullptr && config.camera_characteristics != nullptr) {
    const ModuleSpec& module = config.camera_characteristics->module_spec;
    const auto led = config.flash_calibration->find({module.position, module.lens_type});
    if (led != config.flash_calibration->end()) {
      const auto& [r_over_g, b_over_g] = led->second;
      if (const auto gains = GreyingGains(r_over_g.value_or(0), b_over_g.value_or(0))) return *gains;
    }
  }
  return locus.GainsAt(kUsualLedKelvin);
}

const ParsedAwbInput* FindNewestGrid(const AwbControllerInput& input) {
  const ParsedAwbInput* newest = nullptr;
  for (const std::shared_ptr<ParsedAwbInput>& parsed : input.parsed_stats) {
    if (parsed == nullptr || !parsed->bg_stats) continue;
    const ParsedAwbSimpleStatistics* grid = parsed->bg_stats->frame.primary_stats;
    if (grid == nullptr || !grid->fresh) continue;
    if (newest == nullptr || parsed->bg_stats->frame_number > newest->bg_stats->frame_number) newest = parsed.get();
  }
  return newest;
}

// What the spectral sensor beside the camera sees, whose filters are taken to answer as the camera's do.
std::optional<Illuminant> ReadSpectralSensor(const AmbientLightData& ambient, CameraPosition position,
                                             const IlluminantLocus& locus) {
  const std::optional<AlsSample>& sample = position == CameraPosition::kRear ? ambient.rear : ambient.front;
  if (!sample) return std::nullopt;
  const auto [red, green, blue] = std::array{sample->channels[1], sample->channels[2], sample->channels[3]};
  if (!(red > 0 && green > 0 && blue > 0)) return std::nullopt;
  return locus.FindIlluminant({.r = green / red, .b = green / blue});
}

LightFinder::Exposure DescribeExposure(const rezaz_api::SensorPerFrameProperties& frame, double total, float aperture) {
  return {.brightness = AutoExposure::BrightnessValue(total, aperture),
          .gain = static_cast<float>(frame.analog_gain * frame.digital_gain * frame.isp_gain)};
}

// How bright the scene is, whatever the frame's exposure. Nothing when that is unknown.
std::optional<float> MeasureLuminance(const ParsedAwbSimpleStatistics& stats, double total) {
  double sum = 0;
  double count = 0;
  const uint32_t num_cells = std::min(stats.num_regions, ParsedAwbSimpleStatistics::kMaxRegions);
  for (const auto* block : {&stats.grid.block_a, &stats.grid.block_c}) {
    sum += std::reduce(block->green_red, block->green_red + num_cells);
    count += std::reduce(block->pixel_count, block->pixel_count + num_cells);
  }
  const double luminance = sum / count / total;
  return std::isnormal(luminance) && luminance > 0 ? std::optional(luminance) : std::nullopt;
}

// How probable it is that the light is the likeliest or one beside it.
double FindCertainty(const LightFinder::Belief& belief) {
  const auto& odds = belief.odds;
  const auto rank = [](const auto& row) { return *std::ranges::max_element(row); };
  const auto green = std::ranges::max_element(odds, {}, rank) - odds.begin();
  const auto mired = std::ranges::max_element(odds[green]) - odds[green].begin();
  double near = 0;
  double all = 0;
  for (int i = 0; i < std::ssize(odds); ++i) {
    for (int j = 0; j < std::ssize(odds[i]); ++j) {
      const double probability = std::exp(odds[i][j] - odds[green][mired]);
      all += probability;
      if (std::abs(i - green) <= 1 && std::abs(j - mired) <= 1) near += probability;
    }
  }
  return near / all;
}

void Trace(const AwbControllerInput& input, const LightFinder::Belief& belief) {
  const uint32_t camera_id = input.camera_id;
  TraceCounter("light_frame", camera_id, input.frame_number);
  TraceCounter("light_kelvin", camera_id, 1e6 / belief.light.mired);
  TraceCounter("light_green_%", camera_id, 100 * std::expm1(belief.light.green));
  TraceCounter("light_certainty_%", camera_id, 100 * FindCertainty(belief));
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
  const Light before = session_ ? DescribeLight() : Light();
  const IlluminantLocus locus(calibration);
  session_ = Session{.locus = locus,
                     .finder = LightFinder(locus),
                     .led_gains = FindLedGains(config, locus),
                     .batch_size = config.batch_size,
                     .stats_config = BuildDefaultAwbStatsConfig(config.sensor_mode->output.image.size),
                     .min_gains = limited ? *config.min_gains : kLowestGains,
                     .max_gains = limited ? *config.max_gains : kHighestGains};
  session_->stats_config.grid->dark_threshold = kDarkThreshold;
  if (const CameraCharacteristics* camera = config.camera_characteristics;
      camera != nullptr && !camera->lens_infos.empty() && camera->lens_infos[0].aperture > 0) {
    session_->aperture = camera->lens_infos[0].aperture;
  }
  if (config.camera_characteristics != nullptr)
    session_->position = config.camera_characteristics->module_spec.position;
  Adopt(before);
  session_->finder.StartFrom(before.findings.belief, kOtherLightThanLastTime);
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
    session.finder.TakeOver(others->findings);
    session.has_looked = true;
    session.first_frame = input.frame_number;
    session.unlit_luminance.reset();
  }

  NoticeRequest(input, locked);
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
    chosen = ChooseGains(GetLedShare(input), locked);
    state = locked              ? ANDROID_CONTROL_AWB_STATE_LOCKED
            : session.converged ? ANDROID_CONTROL_AWB_STATE_CONVERGED
                                : ANDROID_CONTROL_AWB_STATE_SEARCHING;
  }
  if (roles) lead_lens_->Report(roles, DescribeLight());
  if (IsTraced()) Trace(input, session.finder.findings().belief);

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

WhiteBalanceConfig AutoWhiteBalance::ChooseGains(float led_share, bool locked) const {
  const Session& session = *session_;
  if (led_share == 0 && !session.expects_torch) return session.gains;
  if (session.lit_gains) return *session.lit_gains;
  if (locked) return session.gains;
  return Limit(MixWithLed(session.gains, session.led_gains, led_share));
}

AutoWhiteBalance::Light AutoWhiteBalance::DescribeLight() const {
  const Session& session = *session_;
  Light light = {.scene = session.locus.FindIlluminant(session.gains),
                 .has_torch = session.has_torch,
                 .torch_light = session.torch_light,
                 .findings = session.finder.findings(),
                 .converged = session.converged};
  if (session.lit_gains) light.lit = session.locus.FindIlluminant(*session.lit_gains);
  return light;
}

void AutoWhiteBalance::Adopt(const Light& light) {
  Session& session = *session_;
  session.gains = Limit(session.locus.GainsUnder(light.scene));
  session.lit_gains.reset();
  if (light.lit) session.lit_gains = Limit(session.locus.GainsUnder(*light.lit));
  session.has_torch = session.wants_torch = session.expects_torch = light.has_torch;
  session.torch_light = light.torch_light;
  session.converged = light.converged;
}

void AutoWhiteBalance::NoticeRequest(const AwbControllerInput& input, bool locked) {
  Session& session = *session_;
  const AwbSynchronizedInput* const frame = NewestFrame(input);
  if (frame != nullptr && frame->shots != nullptr) session.shots = frame->shots;

  const bool wants_torch = session.shots->latest().has_torch || session.shots->is_strobed();
  if (!locked && wants_torch != session.wants_torch) session.wants_torch = session.expects_torch = wants_torch;
  if (!session.expects_torch && !IsPrecapture(input)) session.lit_gains.reset();

  // The sensor is late too.
  const bool is_lit = session.expects_torch || !session.shots->AreAll(std::not_fn(&Shot::is_lit));
  if (!is_lit) session.sensed = ReadSpectralSensor(input.ambient_light, session.position, session.locus);
}

Illuminant AutoWhiteBalance::ExpectLight(float led_share) const {
  const Session& session = *session_;
  return session.locus.FindIlluminant(MixWithLed(session.gains, session.led_gains, led_share));
}

// Once, by the first frame that is not washed out: later there may be other light.
void AutoWhiteBalance::MeasureTorch(float luminance, bool is_washed_out) {
  std::optional<float>& unlit = session_->unlit_luminance;
  if (!unlit) return;
  const float scene = std::min(*unlit, luminance);
  session_->torch_light = {scene, luminance - scene};
  if (!is_washed_out) unlit.reset();
}

void AutoWhiteBalance::FollowScene(const AwbControllerInput& input) {
  Session& session = *session_;
  const ParsedAwbInput* const newest = FindNewestGrid(input);
  if (newest == nullptr) return;
  const int64_t frame_number = newest->bg_stats->frame_number;
  const Shot shot = session.shots->Find(frame_number);
  // Some frames exposed by hand may be nearly white or black. When all are, nothing else is to be had.
  if (shot.shows_pattern || (shot.is_manual && !session.shots->AreAll(&Shot::is_manual))) return;

  const AwbSynchronizedInput* const frame = NewestFrame(input);
  if (frame == nullptr || frame->sensor_properties == nullptr) return;
  const rezaz_api::SensorPerFrameProperties& properties = *frame->sensor_properties;
  const double total = AutoExposure::TotalThrough(session.aperture, properties);
  if (!(total > 0)) return;
  const LightFinder::Exposure exposure = DescribeExposure(properties, total, session.aperture);
  const ParsedAwbSimpleStatistics& stats = *newest->bg_stats->frame.primary_stats;
  const Torch torch = frame->torch_applied_result ? frame->torch_applied_result->state : Torch::kOff;
  const ShotLog::Light source = session.shots->FindLight(frame_number, torch);
  const std::optional<float> luminance = MeasureLuminance(stats, total);
  if (!luminance) return;
  if (source == ShotLog::Light::kPreflash) {
    const float scene = session.torch_light ? session.torch_light->scene : session.unlit_luminance.value_or(0);
    const float led_share = std::max(1 - scene / *luminance, 0.0F);
    if (const auto light = session.finder.Judge(stats, exposure, ExpectLight(led_share)))
      session.lit_gains = Limit(session.locus.GainsUnder(*light));
    return;
  }
  if (frame_number < session.first_frame) return;
  const bool is_strobed = session.shots->is_strobed();
  if (source != ShotLog::Light::kSteady && !is_strobed) return;

  const bool has_torch = torch == Torch::kOn || is_strobed;
  session.expects_torch = has_torch;  // it may fail, or burn for another camera
  std::optional<Illuminant> known;
  float certainty = 1;
  if (!has_torch) {
    known = session.sensed;
    session.unlit_luminance = *luminance;
    session.torch_light.reset();
  } else if (MeasureTorch(*luminance, *luminance * total > stats.saturation[0] / 2); session.torch_light) {
    // What is missing in a darker place is the scene's own light. What a brighter one has more may be of any colour.
    const float led = std::min(session.torch_light->led, *luminance);
    const float expected = std::min(session.torch_light->scene + led, *luminance);
    // Elsewhere the scene's light may have another colour, but the LED's has not: it counts for more than its share.
    known = ExpectLight(std::sqrt(led / expected));
    certainty = expected / *luminance;
  }
  const std::optional<Illuminant> light = session.finder.Follow(stats, exposure, known, certainty, newest->face_rois);
  const bool is_new = has_torch ? !session.lit_gains : !session.has_looked;
  // Gliding would show wrong colours for longer when all of the light has changed, or was a guess until now.
  const bool leaps = is_new || has_torch != session.has_torch || session.finder.has_cleared_up();
  if (!light) return;
  if (has_torch && !session.lit_gains) session.lit_gains = session.gains;
  WhiteBalanceConfig& gains = has_torch ? *session.lit_gains : session.gains;
  const WhiteBalanceConfig wanted = Limit(session.locus.GainsUnder(*light));
  const auto error = [&] { return std::max(std::abs(gains.r / wanted.r - 1), std::abs(gains.b / wanted.b - 1)); };
  const double seconds = session.batch_size * ToDoubleSeconds(properties.frame_duration);
  const float step = leaps ? 1 : error() <= kUnseenError ? 0 : 1 - std::exp(-seconds / ToDoubleSeconds(kGlide));
  gains = {.r = std::lerp(gains.r, wanted.r, step), .b = std::lerp(gains.b, wanted.b, step)};
  session.has_looked = true;
  session.has_torch = has_torch;
  session.converged = error() < kConvergedError;
}

}  // namespace rezaz::z3a

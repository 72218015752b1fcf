#include "platform/algorithms/z3a/auto_exposure.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <utility>

#include "platform/algorithms/z3a/camera_trace.h"
#include "platform/algorithms/z3a/exposure_meter.h"
#include "platform/algorithms/z3a/exposure_telemeter.h"
#include "platform/algorithms/z3a/flicker_detector.h"
#include "platform/algorithms/z3a/metadata_access.h"
#include "rezaz/api/algo/three_a/default_stats_configs.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz::z3a {
namespace {

using Led = Precapture::Led;
using Torch = TorchAppliedResult::State;

// A scene wants the flash that is darker than about 20 lux, for the noise; and one that the longest exposure leaves too
// dark by so many stops.
constexpr double kDarkestWithoutFlash = 1100;  // ms times gain
constexpr double kFlashShortfall = 2;

// So many times darker may a scene well be than the light on the phone says.
constexpr double kAmbientDoubt = 8;

// A hand on the sensor hides light that the scene has, so the most that was known counts. Each frame leaves this of it.
constexpr double kAmbientKept = 0.999;

// The first statistics of a lens that takes over tell of another view than the picture shows, most of all in a steadied
// video. Until others come, the exposure of the lens before stays, unless they want one that is so many stops away.
constexpr int64_t kUnaimedFrames = 4;
constexpr double kUnaimedError = 1;

// The exposure, in ms times gain, that white things need in one unit of light, as the phone's sensor of it counts. It
// differs between phones: hold a white page and the phone's back into the same daylight, expose the page by hand until
// its green is at 80 % of full scale, and multiply that exposure by what the sensor reports.
constexpr double kWhiteInUnitLight = 200;

// The light may change after people have gone. Each frame leaves this of the exposure that their faces needed.
constexpr double kFacesKept = 0.999;

// It has changed where a view without people needs so many times less exposure than the last one with them.
constexpr double kBrighterThanFaces = 4;

constexpr double kWhiteStep = 0.2;  // of the way to where white things are white, in each frame of a steady scene
constexpr double kLitError = 0.15;  // stops, for which a frame with the LED's light is exposed well
constexpr double kNsPerMs = 1e6;
constexpr double kUsPerMs = 1e3;

const AeSynchronizedInput* NewestFrame(const AeControllerInput& input) {
  return input.synchronized_input.empty() ? nullptr : input.synchronized_input.back().input.get();
}

std::optional<ExposureProgram::FpsRange> ReadFpsRange(const AeControllerInput& input) {
  const auto checked = [](double min, double max) {
    return 0 < min && min <= max ? std::optional(ExposureProgram::FpsRange{min, max}) : std::nullopt;
  };
  if (input.throttled_fps_range) return checked(input.throttled_fps_range->min, input.throttled_fps_range->max);
  const auto range = ReadValues<int32_t>(input.settings_view, ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  return range.size() == 2 ? checked(range[0], range[1]) : std::nullopt;
}

std::optional<int32_t> GetMainsFrequency(uint8_t antibanding_mode, std::optional<int32_t> detected) {
  switch (antibanding_mode) {
    case ANDROID_CONTROL_AE_ANTIBANDING_MODE_OFF: return std::nullopt;
    case ANDROID_CONTROL_AE_ANTIBANDING_MODE_50HZ: return 50;
    case ANDROID_CONTROL_AE_ANTIBANDING_MODE_60HZ: return 60;
    default: return detected;
  }
}

// Flicker detection may have a sensor of its own, but it gets the rows of the frames only for some applications.
std::optional<int32_t> DetectMainsFrequency(const AeControllerInput& input) {
  const AeSynchronizedInput* frame = NewestFrame(input);
  if (frame != nullptr && frame->flicker_detection != nullptr && frame->flicker_detection->mains_hz)
    return frame->flicker_detection->mains_hz;
  const ParsedAeFlickerStats* rows = input.parsed_ae != nullptr ? input.parsed_ae->flicker.get() : nullptr;
  if (rows == nullptr || rows->row_count <= 0) return std::nullopt;
  const double seconds_per_row = 2 * rows->frame_duration_ms / 1000 / rows->row_count;
  return FindMainsFrequency(rows->samples, seconds_per_row * rows->samples.size());
}

uint8_t DescribeFlicker(std::optional<int32_t> mains_hz) {
  if (!mains_hz) return ANDROID_STATISTICS_SCENE_FLICKER_NONE;
  return mains_hz == 50 ? ANDROID_STATISTICS_SCENE_FLICKER_50HZ : ANDROID_STATISTICS_SCENE_FLICKER_60HZ;
}

Torch GetTorch(const AeSynchronizedInput& frame) {
  return frame.torch_applied_result ? frame.torch_applied_result->state : Torch::kOff;
}

// How much light falls on the camera's side of the phone, in units of the sensor there. Nothing when none tells.
std::optional<double> ReadAmbientLight(const AmbientLightData& data, CameraPosition position) {
  const std::optional<AlsSample>& sample = position == CameraPosition::kRear ? data.rear : data.front;
  return sample && sample->channels[0] > 0 ? std::optional(sample->channels[0] / sample->gain) : std::nullopt;
}

double TotalOf(const ExposureConfig& exposure) { return exposure.exposure_time_ns / kNsPerMs * exposure.total_gain; }

// MA. A picture is to have the light by which it was metered, as far as the LED can do both.
struct LedCurrents {
  explicit LedCurrents(const FlashDeviceState& led) {
    constexpr float kWanted = 200;
    const auto at_most = [](float current, float limit) { return limit > 0 ? std::min(current, limit) : current; };
    preflash = at_most(kWanted, led.max_torch_current);
    main = at_most(std::max(preflash, led.min_flash_current), led.max_flash_current);
  }

  // For an application that says how strong it wants the single flash.
  void SetStrength(int32_t level, int32_t most, const FlashDeviceState& led) {
    if (most < 1 || led.max_flash_current <= 0) return;
    const float share = most > 1 ? (std::clamp(level, 1, most) - 1.0F) / (most - 1) : 1;
    main = std::lerp(led.min_flash_current, led.max_flash_current, share);
  }

  float preflash;
  float main;
};

// All of the image, if the picture shows next to nothing of it.
RegionOfInterest ToHistogramRegion(const RectF& shown, Size image) {
  constexpr int32_t kLeastSize = 8;
  const auto even = [](float place, int32_t end) { return std::clamp(static_cast<int32_t>(place), 0, end) & ~1; };
  const Rect region(even(shown.left(), image.width), even(shown.top(), image.height), even(shown.right(), image.width),
                    even(shown.bottom(), image.height));
  const bool is_large = region.width() >= kLeastSize && region.height() >= kLeastSize;
  return {image, is_large ? region : Rect(0, 0, image.width, image.height)};
}

// The picture is to look as if it had been exposed so many stops longer.
ZovaAeOutput DescribeForToneMapping(int64_t frame_number, float total, double missing = 0) {
  const auto wanted = static_cast<float>(total * std::exp2(missing));
  return {.frame_number = frame_number,
          .final_short_tet = total,
          .final_long_tet = wanted,
          .viewfinder_short_tet = total,
          .viewfinder_long_tet = wanted};
}

// Between which exposures the frame asks for the next one, before any compensation.
void TraceWish(uint32_t camera_id, double measured_total, const MeterReading& reading) {
  const auto total_us = [&](double shortfall) { return measured_total * std::exp2(shortfall) * kUsPerMs; };
  TraceCounter("exposure_measured_us", camera_id, total_us(0));
  TraceCounter("exposure_wanted_least_us", camera_id, total_us(reading.least_shortfall));
  TraceCounter("exposure_wanted_most_us", camera_id, total_us(reading.most_shortfall));
}

// The longer the exposure, the more of its range the optical stabiliser needs against blur.
uint8_t ChooseOisAngleLimit(const ExposureConfig& exposure) {
  const double time_ms = exposure.exposure_time_ns / kNsPerMs;
  return time_ms < 10 ? 2 : time_ms < 20 ? 1 : 0;
}

}  // namespace

float AutoExposure::BrightnessValue(double total_ms, double aperture) {
  constexpr double kIsoOfSpeedValueZero = 3.125;
  return std::log2(aperture * aperture / (total_ms / 1000) * kIsoOfSpeedValueZero / kBaseIso);
}

double AutoExposure::TotalThrough(double aperture, const rezaz_api::SensorPerFrameProperties& frame) {
  const double ratio = aperture / frame.aperture.value_or(aperture);
  return frame.GetTotalExposureMs() * ratio * ratio;
}

struct AutoExposure::Request {
  uint8_t mode;
  bool locked;
  uint8_t precapture_trigger;
  double compensation;  // stops
  ExposureProgram::FpsRange fps;
  uint8_t antibanding_mode;
  std::optional<int32_t> mains_hz;
  bool single_flash;
  bool torch;
  bool is_still_capture;
  LedCurrents led;

  bool is_manual() const { return mode == ANDROID_CONTROL_AE_MODE_OFF; }
};

Status AutoExposure::ConfigureForSession(const AeRequirements& config) {
  if (config.sensor_mode == nullptr) return InvalidArgumentError("Auto-exposure needs a sensor mode");
  const platform::MutexLock lock(mutex_);
  Scene scene = session_ ? session_->scene : Scene();  // seldom has it changed between two sessions
  scene.ExpectOtherLight();                            // but that may have
  scene.precapture = {};
  const rezaz_api::SensorModeInfo& mode = *config.sensor_mode;
  session_ =
      Session{.program = ExposureProgram(config),
              .stats_config = BuildDefaultAeStatsConfig(mode.output.image.size),
              .array_origin = mode.crop_offset,
              .binning = {std::max<int32_t>(mode.binning_factor.x, 1), std::max<int32_t>(mode.binning_factor.y, 1)},
              .scene = scene};
  for (auto* grid : {&session_->stats_config.grid, &session_->stats_config.pre_lsc_grid}) {
    if (*grid) (*grid)->dark_threshold = kDarkThreshold;  // who reads both takes them to have the same
  }
  session_->limits_ois_angle = config.enable_ois_angle_limit;
  if (const CameraCharacteristics* camera = config.camera_characteristics) {
    session_->position = camera->module_spec.position;
    session_->has_flash = camera->flash.info.available;
    session_->most_flash_strength = camera->flash.single_strength_max_level;
    if (!camera->lens_infos.empty() && camera->lens_infos[0].aperture > 0) {
      session_->aperture = camera->lens_infos[0].aperture;
      session_->apertures = camera->lens_infos[0].apertures;
    }
  }
  return OkStatus();
}

StatusOr<std::vector<AeControllerResult>> AutoExposure::Process(const AeControllerInput& input,
                                                                ResultMetadata metadata) {
  const platform::MutexLock lock(mutex_);
  if (!session_) return FailedPreconditionError("Auto-exposure has no session");
  if (IsTraced()) TraceCounter("exposure_frame", input.camera_id, input.frame_number);
  Session& session = *session_;
  const std::optional<LensRoles> roles = ReadLensRoles(input.multicam_state);
  const std::optional<Scene> others = lead_lens_->FindOther(roles);
  if (others) {
    session.scene = *others;
    session.unseen_until = input.frame_number;
  }
  if (const std::optional<int32_t> mains_hz = DetectMainsFrequency(input)) session.scene.mains_hz = mains_hz;
  const Request request = ReadRequest(input);
  const AeSynchronizedInput* const frame = NewestFrame(input);
  const bool is_torch = frame != nullptr && GetTorch(*frame) == Torch::kOn;
  session.shots.NoticeFlash(input.frame_number,
                            input.flash_device_state.state == ANDROID_FLASH_STATE_FIRED && !is_torch);
  AimHistogram(input);
  if (!roles || roles->is_seen()) Meter(input, request);
  PlanShot(input, request);
  if (!request.locked) FollowAmbientLight(input.ambient_light);
  // A photo comes but once, and while exposure is locked, nothing is found.
  if (request.is_still_capture || request.locked) {
    double& most_compensation = session.scene.usual.most_compensation;
    most_compensation = std::max(most_compensation, request.compensation);
  }
  const ExposureConfig exposure =
      request.is_manual() ? ExposeManually(input.settings_view, request) : ExposeAutomatically(request);
  session.last_result = exposure;
  if (IsTraced()) TraceCounter("exposure_given_us", input.camera_id, TotalOf(exposure) * kUsPerMs);

  WriteValue(metadata, ANDROID_CONTROL_AE_STATE, GetState(request));
  WriteValue(metadata, ANDROID_STATISTICS_SCENE_FLICKER, DescribeFlicker(session.scene.mains_hz));
  EchoControls(request, input.settings_view, metadata);
  std::vector results = {MakeResult(exposure, request, input.frame_number)};
  lead_lens_->Report(roles, session.scene);
  return results;
}

StatusOr<std::vector<ZovaAeOutput>> AutoExposure::ProcessMl(const AeMlInput& input) {
  const platform::MutexLock lock(mutex_);
  if (!session_) return FailedPreconditionError("Auto-exposure has no session");
  const double latest = session_->last_result ? TotalOf(*session_->last_result) : session_->scene.usual.total;
  std::vector<ZovaAeOutput> outputs;
  for (const AeSynchronizedFrame& frame : input.synchronized_input) {
    const bool known = frame.input != nullptr && frame.input->sensor_properties != nullptr;
    outputs.push_back(DescribeForToneMapping(frame.frame_number,
                                             known ? frame.input->sensor_properties->GetTotalExposureMs() : latest));
    if (frame.input != nullptr) outputs.back().timestamp_ns = frame.input->soe_timestamp.value_or(0);
  }
  return outputs;
}

void AutoExposure::Flush(uint32_t camera_id) {
  const platform::MutexLock lock(mutex_);
  if (!session_) return;
  session_->scene.precapture.Flush();
  lead_lens_->Replace(camera_id, session_->scene);
}

void AutoExposure::ReleaseCamera(uint32_t camera_id) { lead_lens_->Forget(camera_id); }

StatusOr<std::unique_ptr<AlgorithmTelemeter>> AutoExposure::QueryAeInstance(uint32_t) {
  return std::make_unique<ExposureTelemeter>();
}

AutoExposure::Request AutoExposure::ReadRequest(const AeControllerInput& input) const {
  const CameraMetadata* settings = input.settings_view;
  const int32_t steps = ReadValue<int32_t>(settings, ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION).value_or(0);
  const uint8_t antibanding_mode = ReadValue<uint8_t>(settings, ANDROID_CONTROL_AE_ANTIBANDING_MODE)
                                       .value_or(ANDROID_CONTROL_AE_ANTIBANDING_MODE_AUTO);
  const uint8_t mode = ReadAlgorithmMode(settings, ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_ON);
  const bool can_serve = session_->has_flash || mode == ANDROID_CONTROL_AE_MODE_OFF;
  const auto flash_mode =
      session_->has_flash ? ReadValue<uint8_t>(settings, ANDROID_FLASH_MODE) : std::optional<uint8_t>();
  const bool single_flash = flash_mode == ANDROID_FLASH_MODE_SINGLE;
  LedCurrents led(input.flash_device_state);
  const auto strength = ReadValue<int32_t>(settings, ANDROID_FLASH_STRENGTH_LEVEL);
  if (mode == ANDROID_CONTROL_AE_MODE_ON && single_flash && strength)
    led.SetStrength(*strength, session_->most_flash_strength, input.flash_device_state);
  return {.mode = can_serve ? mode : uint8_t{ANDROID_CONTROL_AE_MODE_ON},
          .locked = ReadValue<uint8_t>(settings, ANDROID_CONTROL_AE_LOCK) == ANDROID_CONTROL_AE_LOCK_ON,
          .precapture_trigger = ReadValue<uint8_t>(settings, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER).value_or(0),
          .compensation = 1.0 * std::clamp(steps, -kMaxCompensation, kMaxCompensation) / kCompensationStepsPerStop,
          .fps = ReadFpsRange(input).value_or(session_->program.default_fps_range()),
          .antibanding_mode = antibanding_mode,
          .mains_hz = GetMainsFrequency(antibanding_mode, session_->scene.mains_hz),
          .single_flash = single_flash,
          .torch = flash_mode == ANDROID_FLASH_MODE_TORCH && Precapture::LeavesFlashToRequest(mode),
          .is_still_capture = ReadValue<uint8_t>(settings, ANDROID_CONTROL_CAPTURE_INTENT) ==
                              ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE,
          .led = led};
}

// The parser's window has a least size, and under high zoom shows more than the picture.
RectF AutoExposure::FindShownArea(const AeControllerInput& input) const {
  const RectF& window = input.parsed_ae->final_crop_window;
  const auto crop = ReadValues<int32_t>(input.settings_view, ANDROID_SCALER_CROP_REGION);
  if (crop.size() < 4) return window;
  const auto& [origin, binning] = std::pair(session_->array_origin, session_->binning);
  const float left = (1.0F * crop[0] - origin.x) / binning.x;
  const float top = (1.0F * crop[1] - origin.y) / binning.y;
  const RectF shown(left, top, left + 1.0F * crop[2] / binning.x, top + 1.0F * crop[3] / binning.y);
  const bool is_inside = window.left() <= left && window.top() <= top && shown.right() <= window.right() &&
                         shown.bottom() <= window.bottom() && shown.width() > 0 && shown.height() > 0;
  return is_inside ? shown : window;
}

// Also for a lens that is not seen: once it is, its first frames tell of the view that it takes over.
void AutoExposure::AimHistogram(const AeControllerInput& input) {
  if (input.parsed_ae == nullptr) return;
  rezaz_api::GridStatsRegionConfig& histogram = *session_->stats_config.histograms[0];
  histogram.crop = ToHistogramRegion(FindShownArea(input), histogram.crop.image_size());
}

void AutoExposure::Meter(const AeControllerInput& input, const Request& request) {
  const AeSynchronizedInput* frame = NewestFrame(input);
  if (input.parsed_ae == nullptr || frame == nullptr || frame->sensor_properties == nullptr) return;

  const int64_t frame_number = input.synchronized_input.back().frame_number;
  const Shot shot = session_->shots.Find(frame_number);
  if (shot.shows_pattern || session_->shots.FindLight(frame_number, GetTorch(*frame)) == ShotLog::Light::kUnknown)
    return;
  if (frame->torch_applied_result) session_->scene.torch_fails = shot.has_torch && GetTorch(*frame) == Torch::kOff;

  const double measured_total = TotalThrough(session_->aperture, *frame->sensor_properties);
  Scene& scene = session_->scene;
  ExposureMeter other_meter;  // for what says little about the scene by its own light
  ExposureMeter& meter = shot.led == Led::kOff && !shot.is_manual ? scene.meter : other_meter;
  const auto& gains = frame->white_balance_config;
  const std::optional<MeterReading> reading =
      meter.Read(*input.parsed_ae, FindShownArea(input), gains != nullptr ? *gains : WhiteBalanceConfig());
  if (!reading || !std::isnormal(measured_total) || measured_total < 0) return;
  if (IsTraced()) TraceWish(input.camera_id, measured_total, *reading);

  if (shot.led == Led::kOff) session_->brightness_total = measured_total * kTargetLevel / reading->picture_level;
  if (shot.is_manual) return FollowManual(shot, measured_total, *reading);
  if (shot.led != Led::kOff) return FollowLit(shot, measured_total, *reading, request);
  if (session_->unseen_until && frame_number < *session_->unseen_until + kUnaimedFrames) {
    const double current = std::log2(scene.usual.total / measured_total);
    const double wanted = std::clamp(current, reading->least_shortfall, reading->most_shortfall);
    if (std::abs(wanted - current) < kUnaimedError) return;
  }
  scene.scene_total = measured_total * kTargetLevel / reading->mean_level;
  const UsualExposure next =
      scene.loop.Follow(scene.usual, measured_total, *reading,
                        {.program = session_->program, .fps = request.fps, .compensation = request.compensation});
  if (request.locked) return;
  scene.usual = next;
  // The light sensor sees a flash, and is late.
  if (session_->shots.AreAll([](const Shot& each) { return each.led == Led::kOff; }))
    FollowWhite(shot, measured_total, *reading, request, input.ambient_light);
  if (scene.torch && !scene.torch->total && !scene.torch_fails && scene.loop.has_arrived())
    scene.torch->total = next.total;
}

// White and grey things look alike in a picture. But a grey one needs more exposure than a white one would in the light
// that falls on the phone. Where no sensor tells that, a dark face does, unless the user cares for something else, and
// without one the picture stays as it is. While exposure is on its way, so is this, and the picture keeps its
// brightness.
void AutoExposure::FollowWhite(const Shot& shot, double measured_total, const MeterReading& reading,
                               const Request& request, const AmbientLightData& data) {
  Scene& scene = session_->scene;
  const double wanted_total = measured_total * std::exp2(reading.most_shortfall);
  const double compensation = std::exp2(scene.usual.Applicable(request.compensation));
  const ExposureProgram& program = session_->program;
  const auto reachable = [&](double total) { return program.Clamp(total * compensation, request.fps); };
  const double noise = wanted_total / program.Clamp(wanted_total, request.fps);  // makes dark things look lighter
  const double usual_total = noise * wanted_total * reachable(scene.usual.total) / reachable(wanted_total);
  const std::optional<double> light = ReadAmbientLight(data, session_->position);
  if (light) {
    // It tells nothing of the torch's light, but what was white before that went on still is.
    scene.white_by_light =
        scene.torch ? scene.torch->white_by_light + std::log2(scene.torch->total.value_or(usual_total) / usual_total)
                    : std::log2(kWhiteInUnitLight / *light / usual_total);
  } else {
    scene.white_by_light = 0;
  }
  std::optional<double> total_for_faces;
  if (reading.lightest_skin) total_for_faces = measured_total * kLightestSkin / *reading.lightest_skin;
  scene.total_for_faces.Change([](double& total) { total *= kFacesKept; });
  scene.total_for_faces.Follow(total_for_faces);
  if (total_for_faces) {
    scene.total_with_faces = usual_total;
  } else if (scene.loop.has_arrived() && kBrighterThanFaces * usual_total < scene.total_with_faces) {
    scene.total_for_faces = {};
  }
  const double white_by_faces =
      reading.is_touched ? 0 : std::log2(scene.total_for_faces.value().value_or(usual_total) / usual_total);
  const auto& [least, most] = reading.missing_white;
  // What compensation washes out stays as light as it was.
  const double by_picture = shot.compensation > 0 ? std::clamp(scene.missing_white, least, most) : most;
  const double wanted = std::min(by_picture, std::max(light ? scene.white_by_light : white_by_faces, 0.0));
  scene.missing_white = std::lerp(scene.missing_white, wanted, scene.loop.has_arrived() ? kWhiteStep : 1);
}

// Such a frame may be all white or all black, which says little about the scene. So it counts only when the application
// has long chosen the exposure, and what was known before stays as far as the frame allows it.
void AutoExposure::FollowManual(const Shot& shot, double measured_total, const MeterReading& reading) {
  if (shot.led != Led::kOff || !session_->shots.AreAll(&Shot::is_manual)) return;
  Scene& scene = session_->scene;
  scene.ExpectOtherLight();
  scene.usual.total = std::clamp(scene.usual.total, measured_total * std::exp2(reading.least_shortfall),
                                 measured_total * std::exp2(reading.most_shortfall));
}

// At one stroke: nobody minds a jump while the LED changes all, and the sooner it is off again the better.
void AutoExposure::FollowLit(const Shot& shot, double measured_total, const MeterReading& reading,
                             const Request& request) {
  if (shot.milliamps <= 0) return;  // the lowest strength of some LEDs, which tells nothing of the others
  if (shot.is_metered) return;      // a single pulse may come too late
  Scene& scene = session_->scene;
  // A photo that its compensation has washed out may leave open what is usual. Then that stays.
  const double shortfall = std::clamp(-shot.compensation, reading.least_shortfall, reading.most_shortfall);
  const double wanted = session_->program.Clamp(measured_total * std::exp2(shortfall + shot.compensation), request.fps);
  scene.lit = {.total = wanted / std::exp2(shot.compensation),
               .milliamps = shot.milliamps,
               .missing_white = reading.missing_white.max,
               .converged = std::abs(std::log2(wanted / measured_total)) < kLitError};
  // The scene's own light is less than both together.
  if (!request.locked) scene.usual.total = std::max(scene.usual.total, scene.lit.total);
}

void AutoExposure::PlanShot(const AeControllerInput& input, const Request& request) {
  Session& session = *session_;
  Precapture& precapture = session.scene.precapture;
  const Led last_led = precapture.led();
  precapture.Advance({.ae_mode = request.mode,
                      .trigger = request.precapture_trigger,
                      .needs_flash = NeedsFlash(request),
                      .wants_single_flash = request.single_flash,
                      .wants_torch = request.torch,
                      .is_locked = request.locked,
                      .is_still_capture = request.is_still_capture},
                     HasSettled());
  const Led led = precapture.led();
  if (led == Led::kPreflash && led != last_led) session.scene.lit.converged = false;
  if (led == Led::kOff && request.torch != session.scene.torch.has_value()) SwitchTorch(request);
  // A pulse may miss the frame of a lens that is not seen yet. So that frame is no measure of the flash.
  const std::optional<LensRoles> roles = ReadLensRoles(input.multicam_state);
  const bool is_for_another = roles && !roles->is_seen();
  const Shot shot = {
      .frame_number = input.frame_number,
      .is_manual = request.is_manual(),
      .shows_pattern = ReadValue<int32_t>(input.settings_view, ANDROID_SENSOR_TEST_PATTERN_MODE).value_or(0) != 0,
      .has_torch = session.scene.torch.has_value(),
      .led = led,
      .milliamps = led == Led::kPreflash ? request.led.preflash
                   : led == Led::kPulse  ? request.led.main
                                         : 0,
      .is_metered = led == Led::kPulse && (precapture.is_metered() || is_for_another),
      .compensation = led == Led::kPreflash ? 0 : request.compensation};  // which could hide what the photo needs
  session.shots.Add(shot);
  if (shot.shows_pattern) session.scene.loop = {};  // behind it, the scene may change
}

// By day after a night, the first frames would be white, which does not tell how much too bright they are. But a scene
// has about as many times more light than the last one as falls on the phone. Frames know better, as soon as there are
// any, and a dark one tells at once what the scene needs: so this only shortens the exposure.
void AutoExposure::FollowAmbientLight(const AmbientLightData& data) {
  Scene& scene = session_->scene;
  const std::optional<double> light = ReadAmbientLight(data, session_->position);
  if (!light || !session_->shots.AreAll(std::not_fn(&Shot::is_lit))) return;  // the sensor sees the LED, and is late
  if (scene.loop.has_arrived()) {
    scene.total_in_unit_light =
        std::max(*scene.scene_total * *light, kAmbientKept * scene.total_in_unit_light.value_or(0));
  } else if (!scene.scene_total && !session_->brightness_total && scene.total_in_unit_light) {
    scene.usual.total = std::min(scene.usual.total, kAmbientDoubt * *scene.total_in_unit_light / *light);
  }
}

// Light adds up, and the less of it there is, the more exposure it needs. What a place has more than the one where the
// torch went on may be other light, or the torch is nearer to things. It counts as other light, since a dark frame
// tells at once what the scene needs, and a white one does not.
double AutoExposure::FindTotalWithoutTorch() const {
  const Scene& scene = session_->scene;
  const double total = scene.usual.total;
  if (!scene.torch || scene.torch_fails) return total;
  const double more_light = 1 / total - 1 / scene.torch->total.value_or(total);
  return std::max(total, 1 / (1 / scene.torch->total_before + std::max(more_light, 0.0)));
}

// What the torch adds is about what the preflash does.
void AutoExposure::SwitchTorch(const Request& request) {
  Scene& scene = session_->scene;
  const double before = scene.usual.total;
  const double expected = request.torch ? std::min(before, scene.lit.total) : FindTotalWithoutTorch();
  scene.torch = request.torch
                    ? std::optional(TorchExposure{.total_before = before, .white_by_light = scene.white_by_light})
                    : std::nullopt;
  scene.ExpectOtherLight();
  if (!request.locked) scene.usual.total = expected;
  if (session_->brightness_total) *session_->brightness_total *= expected / before;
}

// What the request leaves out stays as it was. The automatic modes go on from their own last exposure.
ExposureConfig AutoExposure::ExposeManually(const CameraMetadata* settings, const Request& request) const {
  const ExposureConfig automatic = session_->program.Split(session_->scene.usual.total, request.fps, std::nullopt);
  const ExposureConfig last = session_->last_result.value_or(automatic);
  const auto sensitivity = ReadValue<int32_t>(settings, ANDROID_SENSOR_SENSITIVITY);
  ExposureConfig exposure = session_->program.Manual(
      ReadValue<int64_t>(settings, ANDROID_SENSOR_EXPOSURE_TIME).value_or(last.exposure_time_ns) / kNsPerMs,
      sensitivity ? 1.0 * *sensitivity / kBaseIso : last.total_gain,
      ReadValue<int64_t>(settings, ANDROID_SENSOR_FRAME_DURATION).value_or(*automatic.frame_time_ns) / kNsPerMs);
  const auto aperture = ReadValue<float>(settings, ANDROID_LENS_APERTURE);
  const bool is_offered = aperture && std::ranges::count(session_->apertures, *aperture) > 0;
  exposure.aperture = is_offered ? aperture : last.aperture;
  return exposure;
}

ExposureConfig AutoExposure::ExposeAutomatically(const Request& request) const {
  const Scene& scene = session_->scene;
  const Shot& shot = session_->shots.latest();
  UsualExposure needed = scene.usual;
  if (shot.led != Led::kOff)
    needed = {.total = needed.total * (1 - FindLedShare()), .most_compensation = shot.compensation};
  const double total = session_->program.Clamp(needed.With(shot.compensation), request.fps);
  ExposureConfig exposure = session_->program.Split(total, request.fps, request.mains_hz);
  exposure.aperture = static_cast<float>(session_->aperture);
  return exposure;
}

// Of the light that the latest request's frame will have, as far as is known.
double AutoExposure::FindLedShare() const {
  const Scene& scene = session_->scene;
  const Shot& shot = session_->shots.latest();
  const double usual_total = scene.usual.total;
  if (shot.led == Led::kOff) return 1 - usual_total / FindTotalWithoutTorch();
  const double led_light = shot.milliamps / scene.lit.milliamps * std::max(usual_total / scene.lit.total - 1, 0.0);
  return led_light / (1 + led_light);
}

// Of the latest request's frame. What is white by the scene's own light is so with a flash, unless that lights
// something else more, such as a face before a white wall.
double AutoExposure::FindMissingWhite() const {
  const Scene& scene = session_->scene;
  const bool has_flash = session_->shots.latest().led != Led::kOff;
  return has_flash ? std::clamp(scene.white_by_light, 0.0, scene.lit.missing_white) : scene.missing_white;
}

bool AutoExposure::NeedsFlash(const Request& request) const {
  if (!session_->has_flash) return false;
  if (request.mode == ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH) return true;
  if (request.mode != ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH) return false;
  if (session_->scene.precapture.is_for_flash()) return true;
  const std::optional<double>& needed = session_->scene.scene_total;
  return needed && (*needed > kDarkestWithoutFlash ||
                    std::log2(*needed / session_->program.Clamp(*needed, request.fps)) >= kFlashShortfall);
}

// By the light of the latest request.
bool AutoExposure::HasSettled() const {
  const Scene& scene = session_->scene;
  if (session_->shots.latest().shows_pattern) return true;  // no exposure would suit it better
  return scene.precapture.led() == Led::kOff ? scene.loop.has_arrived() : scene.lit.converged;
}

uint8_t AutoExposure::GetState(const Request& request) const {
  if (request.is_manual()) return ANDROID_CONTROL_AE_STATE_INACTIVE;
  if (request.locked) return ANDROID_CONTROL_AE_STATE_LOCKED;
  if (session_->scene.precapture.is_running()) return ANDROID_CONTROL_AE_STATE_PRECAPTURE;
  if (!HasSettled() && !session_->scene.precapture.is_for_flash()) return ANDROID_CONTROL_AE_STATE_SEARCHING;
  return NeedsFlash(request) ? ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED : ANDROID_CONTROL_AE_STATE_CONVERGED;
}

void AutoExposure::EchoControls(const Request& request, const CameraMetadata* settings, ResultMetadata metadata) {
  const int32_t fps[] = {SaturatingRound<int32_t>(request.fps.min), SaturatingRound<int32_t>(request.fps.max)};
  WriteValue(metadata, ANDROID_CONTROL_AE_MODE, request.mode);
  WriteValue<uint8_t>(metadata, ANDROID_CONTROL_AE_LOCK, request.locked);
  WriteValue(metadata, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, request.precapture_trigger);
  WriteValue(metadata, ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION,
             SaturatingRound<int32_t>(request.compensation * kCompensationStepsPerStop));
  WriteValues(metadata, ANDROID_CONTROL_AE_TARGET_FPS_RANGE, CameraMetadata::Entry<int32_t>(std::size(fps), fps));
  WriteValue(metadata, ANDROID_CONTROL_AE_ANTIBANDING_MODE, request.antibanding_mode);
  EchoRegions(settings, ANDROID_CONTROL_AE_REGIONS, metadata);
}

AeControllerResult AutoExposure::MakeResult(const ExposureConfig& exposure, const Request& request,
                                            int64_t frame_number) const {
  const Session& session = *session_;
  const auto total = static_cast<float>(TotalOf(exposure));
  const float brightness = BrightnessValue(session.brightness_total.value_or(total), session.aperture);
  const double missing_white = request.is_manual() ? 0 : FindMissingWhite();
  const auto stats_config = std::make_shared<AeStatsConfig>(session.stats_config);
  if (request.antibanding_mode == ANDROID_CONTROL_AE_ANTIBANDING_MODE_AUTO) stats_config->flicker.emplace();
  return {.led = std::make_shared<AeLedInfluence>(AeLedInfluence{static_cast<float>(FindLedShare())}),
          .exposure_config = std::make_shared<ExposureConfig>(exposure),
          .brightness = std::make_shared<AeBrightness>(AeBrightness{.bv = brightness}),
          .algo_result = std::make_shared<AlgoResult>(),
          .tone_mapping = std::make_shared<AeToneMapping>(AeToneMapping{total, total, total}),
          .flash_result = std::make_shared<AeFlashResult>(
              session.scene.precapture.GetResult(request.led.preflash, request.led.main)),
          .zova = std::make_shared<ZovaAeOutput>(DescribeForToneMapping(frame_number, total, missing_white)),
          .ltm_exposure = std::make_shared<AeLtmExposure>(
              AeLtmExposure{.total_exposure_ms = total, .base_gain = 1, .portrait_gain = 1}),
          .stats_config = stats_config,
          .shots = std::make_shared<ShotLog>(session.shots),
          .ois_angle_limit = session.limits_ois_angle ? std::optional(ChooseOisAngleLimit(exposure)) : std::nullopt,
          .telemetry = std::make_shared<ExposureTelemetry>(ExposureTelemetry{.state = GetState(request)})};
}

}  // namespace rezaz::z3a

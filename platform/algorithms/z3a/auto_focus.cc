#include "platform/algorithms/z3a/auto_focus.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "platform/algorithms/z3a/blank_telemeter.h"
#include "platform/algorithms/z3a/focus_stats_configs.h"
#include "platform/algorithms/z3a/metadata_access.h"
#include "rezaz/api/algo/data_types/software_focus_value.h"
#include "rezaz/api/memory/exposure_set.h"

namespace rezaz::z3a {
namespace {

constexpr int kMinPipelineDelay = 2;
constexpr double kSceneChange = 0.3;  // of the contrast
constexpr int kSceneChangeFrames = 5;
constexpr float kSubjectTolerance = 0.02F;     // of the image width; a region that jitters stays the same subject
constexpr int kMaxFramesWithoutContrast = 30;  // then a scan fails, so that no application waits for ever
constexpr float kDepthOfField = 0.2F;          // dioptres to either side
constexpr int kMostJumps = 3;                  // phase detection sees only so far
constexpr float kNearby = 0.06F;               // lens positions; less than phase detection can tell
constexpr uint32_t kPhaseSources = kAfStatsHwPdaf | kAfStatsSwPdaf | kAfStatsSparsePdaf;
constexpr size_t kTelemetryLists = 30;

// Of the newest frame, per unit of exposure, so that a search is not misled while the exposure settles.
std::optional<double> MeasureContrast(const AfInput& input) {
  if (input.processing_mode != AfProcessingMode::kEarly || input.synchronized_input.empty()) return std::nullopt;
  const AfSynchronizedInput* frame = input.synchronized_input.back().input.get();
  if (frame == nullptr || frame->cdaf_roi_stats == nullptr) return std::nullopt;
  const rezaz_api::CdafCommonStatistics* stats = frame->cdaf_roi_stats->GetPrimaryExposure().get();
  if (stats == nullptr || stats->GetNumRegions() == 0) return std::nullopt;

  constexpr size_t kHorizontalHigh = 0;
  constexpr size_t kVerticalHigh = 2;
  double contrast = 0;
  for (size_t region = 0; region < stats->GetNumRegions(); ++region) {
    const rezaz_api::CdafStatsV1 cell = stats->GetCdafStatsV1(region);
    contrast += static_cast<double>(cell.values[kHorizontalHigh]) + cell.values[kVerticalHigh];
  }
  const rezaz_api::SensorPerFrameProperties* sensor = frame->sensor_properties.get();
  const double exposure = sensor != nullptr ? sensor->GetTotalExposureMs() : 0;
  return exposure > 0 ? contrast / exposure : contrast;
}

// In the actuator's codes; above 0 the lens is focused too close. Of the newest frame, at the subject.
std::optional<float> MeasureDefocus(const AfInput& input) {
  constexpr float kConfident = 0.5F;
  if (input.processing_mode != AfProcessingMode::kEarly || input.synchronized_input.empty()) return std::nullopt;
  const AfSynchronizedInput* const frame = input.synchronized_input.back().input.get();
  if (frame == nullptr) return std::nullopt;
  for (const auto& results : {frame->hw_pdaf_stats, frame->sw_pdaf_stats, frame->sparse_pdaf_stats}) {
    if (results == nullptr) continue;
    const std::vector<rezaz_api::PdafDefocusValue>& values = results->primary_results->GetDefocusValues();
    const rezaz_api::PdafDefocusValue* value = values.empty() ? nullptr : &values.front();
    if (!results->window_results.empty()) value = &results->window_results.front().value;
    if (value != nullptr && value->confidence >= kConfident) return value->defocus;
  }
  return std::nullopt;
}

bool IsContinuous(uint8_t mode) {
  return mode == ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO || mode == ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE;
}

bool IsScan(uint8_t state) {
  return state == ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN || state == ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN;
}

PointF MiddleOf(Size image_size) { return {image_size.width / 2.0F, image_size.height / 2.0F}; }

// In software the same region is measured, in a small image.
std::shared_ptr<SwfvConfig> MakeSwfvConfig(const CdafStatsConfigV1& cdaf, Size image_size) {
  const auto share = [](int32_t position, int32_t length) { return static_cast<float>(position) / length; };
  return std::make_shared<SwfvConfig>(
      SwfvConfig{.enabled = true,
                 .pyramid_level = 1,
                 .iir_pre_pixels = 16,
                 .focus_region = {share(cdaf.start_x, image_size.width), share(cdaf.start_y, image_size.height),
                                  share(cdaf.start_x + cdaf.grid_width * cdaf.cell_width, image_size.width),
                                  share(cdaf.start_y + cdaf.grid_height * cdaf.cell_height, image_size.height)}});
}

PointF FindSubject(const AfAlgoInput& regions, Size image_size) {
  if (!regions.touch_region) return MiddleOf(image_size);
  const RectF& touch = regions.touch_region->rect;
  return {std::midpoint(touch.left(), touch.right()), std::midpoint(touch.top(), touch.bottom())};
}

}  // namespace

Status AutoFocus::ConfigureForSession(const AfConfigData& config, const AfSessionInfo& info) {
  if (config.sensor_mode == nullptr) return InvalidArgumentError("Auto-focus needs a sensor mode");
  const Size raw_size = config.isp_input_raw_image_size;
  session_.emplace(Session{.image_size = raw_size == Size() ? config.sensor_mode->output.image.size : raw_size,
                           .lens = ThinLens::Of(config.camera_characteristics),
                           .settling_frames = std::max<int>(config.pipeline_delay, kMinPipelineDelay) + 1,
                           .telemetry = config.telemetry_enabled});
  session_->subject = MiddleOf(session_->image_size);
  if (config.calibration) {
    session_->codes_of_travel =
        static_cast<float>(config.calibration->macro_select_dac - config.calibration->infinity_select_dac);
  }
  MoveLens(info.lens_position.value_or(kInfinityLensPosition));
  return OkStatus();
}

StatusOr<std::vector<AutoFocusResult>> AutoFocus::Process(AfInput& input, ResultMetadata metadata) {
  if (!session_) return FailedPreconditionError("Auto-focus has no session");
  Session& session = *session_;
  if (input.processing_mode != AfProcessingMode::kStandby) {
    if (session.frames_to_settle > 0) --session.frames_to_settle;
    if (session.frames_moving > 0) --session.frames_moving;
    FollowRequest(input);
    if (session.frames_to_settle == 0) {
      const std::optional<double> contrast = MeasureContrast(input);
      if (!session.search) {
        WatchScene(input, contrast);
      } else if (!GoWherePhaseSays(input)) {
        Scan(contrast);
      }
      if (session.frames_to_settle == 0) session.phase_is_stale = false;
    }
  }

  WriteValue(metadata, ANDROID_CONTROL_AF_STATE, session.states.GetAfState());
  WriteValue(metadata, ANDROID_CONTROL_AF_MODE, session.states.GetAfMode());
  WriteValue(metadata, ANDROID_CONTROL_AF_TRIGGER,
             ReadValue<uint8_t>(input.settings_view, ANDROID_CONTROL_AF_TRIGGER).value_or(0));
  WriteLens(metadata);
  EchoRegions(input.settings_view, ANDROID_CONTROL_AF_REGIONS, metadata);
  return std::vector{MakeResult()};
}

std::shared_ptr<AfSessionInfo> AutoFocus::ReleaseCamera(uint32_t, std::shared_ptr<AfSessionState>) {
  if (!session_) return nullptr;
  return std::make_shared<AfSessionInfo>(AfSessionInfo{.lens_position = session_->position});
}

StatusOr<std::unique_ptr<AlgorithmTelemeter>> AutoFocus::QueryAfInstance(uint32_t) {
  return std::make_unique<BlankTelemeter>(kTelemetryLists);
}

void AutoFocus::FollowRequest(const AfInput& input) {
  Session& session = *session_;
  AfStateMachine& states = session.states;
  const CameraMetadata* settings = input.settings_view;
  const uint8_t mode = ReadAlgorithmMode(settings, ANDROID_CONTROL_AF_MODE, states.GetAfMode());
  const uint8_t trigger = ReadValue<uint8_t>(settings, ANDROID_CONTROL_AF_TRIGGER).value_or(0);
  // A search finishes its subject unless the application asks anew, so that a wandering region cannot keep it going.
  if (!session.search || trigger != ANDROID_CONTROL_AF_TRIGGER_IDLE || mode != states.GetAfMode()) FollowSubject(input);
  const bool focused = session.found_peak && !SceneHasChanged();
  // The state machine takes a new mode alone. An application that touches to focus sends both in one request.
  constexpr uint8_t kNoTrigger = ANDROID_CONTROL_AF_TRIGGER_IDLE;
  if (mode != states.GetAfMode()) states.ProcessNewMetadata(mode, kNoTrigger, focused).IgnoreError();
  states.ProcessNewMetadata(mode, trigger, focused).IgnoreError();
  if (!IsScan(states.GetAfState())) session.search.reset();

  const bool scan_is_due = states.GetAfState() == ANDROID_CONTROL_AF_STATE_INACTIVE ||
                           (states.GetAfState() == ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED && SceneHasChanged());
  if (IsContinuous(mode) && scan_is_due) states.OnNewSweep(/*focused=*/false).IgnoreError();
  if (IsScan(states.GetAfState()) && !session.search) {
    session.search.emplace(session.position);
    session.found_peak = false;
    session.frames_without_contrast = 0;
    session.jumps_left = HasPhaseDetection(input) ? kMostJumps : 0;
  }

  if (mode != ANDROID_CONTROL_AF_MODE_OFF || !session.lens) return;
  const std::optional<float> diopters = ReadValue<float>(settings, ANDROID_LENS_FOCUS_DISTANCE);
  if (diopters >= 0.0F) MoveLens(session.lens->PositionOf(std::min(*diopters, 1 / session.lens->min_focus_distance_m)));
}

// The contrast of one place says nothing about another, so all that was or still is being measured is given up.
void AutoFocus::FollowSubject(const AfInput& input) {
  if (input.parsed_af == nullptr) return;
  Session& session = *session_;
  const PointF subject = FindSubject(*input.parsed_af, session.image_size);
  const float distance = std::hypot(subject.x - session.subject.x, subject.y - session.subject.y);
  if (distance <= kSubjectTolerance * session.image_size.width) return;
  session.subject = subject;
  session.search.reset();
  session.frames_to_settle = session.settling_frames;
  session.frames_changed = kSceneChangeFrames;
}

void AutoFocus::MoveLens(float position) {
  if (std::exchange(session_->position, position) != position) session_->frames_moving = session_->settling_frames;
  session_->frames_to_settle = session_->settling_frames;
  session_->phase_is_stale = true;
}

bool AutoFocus::HasPhaseDetection(const AfInput& input) const {
  return (input.stats_sources & kPhaseSources) != 0 && session_->codes_of_travel != 0;
}

// How far the lens has to go, in lens positions. Only where phase detection is sure.
std::optional<float> AutoFocus::MeasureLensError(const AfInput& input) const {
  const std::optional<float> defocus = HasPhaseDetection(input) ? MeasureDefocus(input) : std::nullopt;
  return defocus ? std::optional(*defocus / session_->codes_of_travel) : std::nullopt;
}

// False when there is no more to learn from it: the contrast decides from here.
bool AutoFocus::GoWherePhaseSays(const AfInput& input) {
  Session& session = *session_;
  if (session.jumps_left == 0) return false;
  if (session.phase_is_stale) return true;
  const std::optional<float> error = MeasureLensError(input);
  if (!error) {
    session.jumps_left = 0;
    return false;
  }
  const float target = std::clamp(session.position + *error, 0.0F, 1.0F);
  const bool is_near = std::abs(target - session.position) < kNearby;
  // A lens that does not get nearer is left to a search of the whole way.
  session.search.emplace(target, is_near ? ContrastSearch::kFineStep : ContrastSearch::kCoarseStep);
  session.jumps_left = is_near ? 0 : session.jumps_left - 1;
  if (!is_near) MoveLens(target);
  return !is_near;
}

void AutoFocus::Scan(std::optional<double> contrast) {
  Session& session = *session_;
  if (!contrast) {
    if (++session.frames_without_contrast >= kMaxFramesWithoutContrast) FinishScan(/*found_peak=*/false, 0);
    return;
  }
  session.frames_without_contrast = 0;
  // The scan ends only when the lens has arrived at the result.
  if (session.search->done()) return FinishScan(session.search->found_peak(), *contrast);
  session.search->Advance(*contrast);
  MoveLens(session.search->position());
}

void AutoFocus::FinishScan(bool found_peak, double contrast) {
  Session& session = *session_;
  session.search.reset();
  session.found_peak = found_peak;
  session.settled_contrast = contrast;
  session.frames_changed = 0;
  // Phase detection that sent the lens to where it was already is not believed again.
  const bool was_right = session.settled_position && std::abs(*session.settled_position - session.position) < kNearby;
  session.phase_bias = was_right ? session.phase_error : 0;
  session.phase_error = 0;
  session.settled_position = session.position;
  session.states.OnSweepDone(found_peak).IgnoreError();
}

// The contrast changes with the light too, and hardly from one frame to the next when a subject comes nearer.
void AutoFocus::WatchScene(const AfInput& input, std::optional<double> contrast) {
  if (!contrast) return;
  Session& session = *session_;
  bool differs = std::abs(*contrast - session.settled_contrast) > kSceneChange * session.settled_contrast;
  if (const std::optional<float> error = MeasureLensError(input); error && !session.phase_is_stale) {
    session.phase_error = *error;
    const float target = std::clamp(session.position + *error - session.phase_bias, 0.0F, 1.0F);
    differs = std::abs(target - session.position) > kNearby;
    if (!differs) session.settled_contrast = *contrast;
  }
  session.frames_changed = differs ? std::min(session.frames_changed + 1, kSceneChangeFrames) : 0;
}

bool AutoFocus::SceneHasChanged() const { return session_->frames_changed >= kSceneChangeFrames; }

void AutoFocus::WriteLens(ResultMetadata metadata) const {
  const Session& session = *session_;
  const float diopters = session.lens ? session.lens->FocusDistanceOf(session.position) : 0;
  WriteValue(metadata, ANDROID_LENS_FOCUS_DISTANCE, diopters);
  if (!session.lens) return;
  const float sharp[] = {diopters + kDepthOfField, std::max(diopters - kDepthOfField, 0.0F)};
  WriteValues(metadata, ANDROID_LENS_FOCUS_RANGE, CameraMetadata::Entry<float>(std::size(sharp), sharp));
  WriteValue<uint8_t>(metadata, ANDROID_LENS_STATE,
                      session.frames_moving > 0 ? ANDROID_LENS_STATE_MOVING : ANDROID_LENS_STATE_STATIONARY);
}

AutoFocusResult AutoFocus::MakeResult() const {
  const Size image_size = session_->image_size;
  const std::vector phase_window = {MakePhaseWindowAround(session_->subject, image_size)};
  const auto pdaf = std::make_shared<rezaz_api::PdafStatsConfig>(MakeDefaultPdafConfig(image_size));
  pdaf->rois = {pdaf->rois.front(), phase_window.front()};
  const auto cdaf = std::make_shared<CdafStatsConfigV1>(MakeCdafConfigAround(session_->subject, image_size));
  return {.lens_position = session_->position,
          .target_position = session_->position,
          .cdaf_settings = cdaf,
          .hw_pdaf_settings = pdaf,
          .sw_pdaf_settings = std::make_shared<rezaz_api::SwPdafSettings>(rezaz_api::SwPdafSettings{phase_window}),
          .sparse_pdaf_settings = std::make_shared<rezaz_api::SparsePdafSettings>(
              rezaz_api::SparsePdafSettings{phase_window, rezaz_api::SparsePdafSettings::Setting()}),
          .swfv_config = MakeSwfvConfig(*cdaf, image_size),
          .telemetry = session_->telemetry ? std::make_shared<TelemetryData>() : nullptr,
          .metering_rois = {{RectF(cdaf->start_x, cdaf->start_y, cdaf->start_x + cdaf->grid_width * cdaf->cell_width,
                                   cdaf->start_y + cdaf->grid_height * cdaf->cell_height),
                             /*weight=*/1}}};
}

}  // namespace rezaz::z3a

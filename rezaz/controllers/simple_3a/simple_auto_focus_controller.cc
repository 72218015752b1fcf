#include "rezaz/controllers/simple_3a/simple_auto_focus_controller.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

constexpr Property<float> kLensPositionOverride{
    "vendor.camera.debug.af_lens_position_override", 0,
    "where the simple focus controller holds the lens, from 0, closest, to 1, infinity; unset: it focuses"};

constexpr uint32_t kFramesPerOverrideRead = 30;
constexpr int32_t kRecentFocusFrames = 10;

std::optional<float> AsLensPosition(std::optional<float> value) {
  if (!value || std::isnan(*value)) return std::nullopt;
  return std::clamp(*value, kClosestLensPosition, kInfinityLensPosition);
}

std::optional<float> ReadLensPositionOverride() { return AsLensPosition(kLensPositionOverride.Find()); }

// Null unless the frame has both kinds of contrast statistics.
const rezaz_api::CdafCommonStatistics* RoiStatsOf(const AfInput& input) {
  if (input.synchronized_input.empty()) return nullptr;
  const AfSynchronizedInput* frame = input.synchronized_input.front().input.get();
  if (frame == nullptr || frame->cdaf_roi_stats == nullptr || frame->cdaf_window_stats == nullptr) return nullptr;
  return frame->cdaf_roi_stats->GetPrimaryExposure().get();
}

// One cell, a square-root curve, and band passes for fine and for coarser detail.
CdafStatsConfigV1 MakeCdafStatsConfig() {
  constexpr CdafStatsConfigV1::IirFilter kHighBand = {.stage_1 = {0.25F, 0, -0.25F, 0.35F, -0.5F}, .stage_2 = {1}};
  constexpr CdafStatsConfigV1::IirFilter kMidBand = {.stage_1 = {0.125F, 0, -0.125F, 1.4F, -0.75F}, .stage_2 = {1}};
  constexpr double kCurveMaximum = 4095;

  CdafStatsConfigV1 config;
  config.cdaf_flags.gamma_enable = true;
  config.cdaf_flags.hori_high_iir_enable = true;
  config.cdaf_flags.hori_mid_iir_enable = true;
  config.cdaf_filter_config.hori_high = config.cdaf_filter_config.vert_high = kHighBand;
  config.cdaf_filter_config.hori_mid = config.cdaf_filter_config.vert_mid = kMidBand;

  // The knots lie 16 apart up to 512, and twice as far in each further group of 16.
  double knot = 0;
  for (size_t i = 0; i < config.gamma_table.size(); ++i) {
    config.gamma_table[i] = static_cast<uint16_t>(kCurveMaximum * std::sqrt(knot / (kCurveMaximum + 1)));
    knot += 8 << std::max<size_t>(i / 16, 1);
  }

  config.grid_width = config.grid_height = 1;
  config.cell_width = config.cell_height = 500;
  config.start_x = 1696;
  config.start_y = 1272;
  return config;
}

// That cell suits a sensor of 12 megapixels. Within a smaller image it lies in the middle and takes at most half of it.
void FitCell(Size image, CdafStatsConfigV1& config) {
  if (config.start_x + config.cell_width <= image.width && config.start_y + config.cell_height <= image.height) return;
  config.cell_width = std::min(config.cell_width, image.width / 2);
  config.cell_height = std::min(config.cell_height, image.height / 2);
  config.start_x = (image.width - config.cell_width) / 2;
  config.start_y = (image.height - config.cell_height) / 2;
}

// Leaves the lens as it is when that value would make it impossible.
void CorrectLens(ThinLens& lens, float ThinLens::* member, float value) {
  ThinLens corrected = lens;
  corrected.*member = value;
  if (corrected.IsValid()) {
    lens = corrected;
  } else {
    LOG_EVERY_N_SEC(WARNING, 1) << "Invalid camera specs: focal length " << corrected.focal_length_mm
                                << " mm, minimum focus distance " << corrected.min_focus_distance_m << " m";
  }
}

}  // namespace

class SimpleAutoFocusController::SimpleAutoFocusContext : public AutoFocusContext {
 public:
  SimpleAutoFocusContext(SimpleAutoFocusController& controller, const AfConfigData& config)
      : controller_(controller), lens_(ThinLens::Of(config.camera_characteristics).value_or(ThinLens())) {
    if (config.sensor_mode != nullptr) image_ = config.sensor_mode->output.image.size;
  }

  StatusOr<std::vector<AutoFocusResult>> Process(AfInput& input, ResultMetadata response_metadata, GyroContext*,
                                                 GravityContext*) override {
    ASSIGN_OR_RETURN(auto results, controller_.Process(input, lens_, response_metadata));
    for (const AutoFocusResult& result : results) {
      if (image_ && result.cdaf_settings != nullptr) FitCell(*image_, *result.cdaf_settings);
    }
    return results;
  }
  void GetFrameDuration(const AfInput&, ResultMetadata, int32_t, Duration*) override {}
  void CollectInstanceOutputs(ResultMetadata) override {}
  Status Flush() override {
    controller_.Reset();
    return OkStatus();
  }

 private:
  SimpleAutoFocusController& controller_;
  const ThinLens lens_;
  std::optional<Size> image_;
};

SimpleAutoFocusController::SimpleAutoFocusController(std::unique_ptr<AfStateMachine> state_machine,
                                                     std::unique_ptr<SimpleCdafAlgorithm> cdaf_algorithm)
    : state_machine_(std::move(state_machine)), cdaf_algorithm_(std::move(cdaf_algorithm)) {}

AfCharacteristics SimpleAutoFocusController::GetDefaultStatsConfig(const ModuleSpec&) {
  return {.modes = {ANDROID_CONTROL_AF_MODE_OFF, ANDROID_CONTROL_AF_MODE_AUTO, ANDROID_CONTROL_AF_MODE_MACRO,
                    ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO, ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE}};
}

StatusOr<std::unique_ptr<AutoFocusContext>> SimpleAutoFocusController::ConfigureForSession(
    const ControllerRequirements&, const AfConfigData& config) {
  return std::make_unique<SimpleAutoFocusContext>(*this, config);
}

std::unique_ptr<CdafStatsConfigV1> SimpleAutoFocusController::GetDefaultCdafStatsConfig() {
  static const CdafStatsConfigV1 kConfig = MakeCdafStatsConfig();
  return std::make_unique<CdafStatsConfigV1>(kConfig);
}

StatusOr<std::vector<AutoFocusResult>> SimpleAutoFocusController::Process(const AfInput& input, const ThinLens& lens,
                                                                          ResultMetadata response_metadata) {
  const MutexLock lock(mutex_);
  if (frame_count_++ % kFramesPerOverrideRead == 0) lens_position_override_ = ReadLensPositionOverride();

  if (const std::optional<float> position = AsLensPosition(input.lens_position)) {
    state_.reported_position = *position;
  } else {
    LOG_EVERY_N_SEC(INFO, 1) << "SimpleAutoFocusController: Missing lens position input.";
  }

  std::vector<AutoFocusResult> results(1);
  if (input.settings_view == nullptr) {
    LOG_EVERY_N_SEC(WARNING, 1)
        << "SimpleAutoFocusContext: Missing request metadata input. Unable to run focusing algorithm for the frame.";
    return results;
  }
  state_.lens = lens;
  ReadRequest(*input.settings_view);

  AutoFocusResult& result = results.front();
  if (state_.control_mode == ANDROID_CONTROL_MODE_OFF || state_.af_mode == ANDROID_CONTROL_AF_MODE_OFF) {
    if (state_.focus_distance) state_.lens_position = state_.lens.PositionOf(*state_.focus_distance);
    state_machine_->Reset();
    result.lens_position = state_.lens_position;
  } else if (lens_position_override_) {
    result.lens_position = state_.lens_position = *lens_position_override_;
  } else if (const rezaz_api::CdafCommonStatistics* stats = RoiStatsOf(input)) {
    RETURN_IF_ERROR(RunAutoFocus(*stats)) << "SimpleAutoFocusController: Error running auto focus";
    result.lens_position = state_.lens_position;
  } else {  // as in the first frames of a session
    LOG_EVERY_N_SEC(INFO, 1)
        << "SimpleAutoFocusController: Missing synchronized input. Unable to run focusing algorithm for the frame.";
  }

  result.cdaf_settings = GetDefaultCdafStatsConfig();
  for (CameraMetadata* response : response_metadata) {
    if (response != nullptr) WriteResponse(*response);
  }
  return results;
}

void SimpleAutoFocusController::Reset() {
  const MutexLock lock(mutex_);
  state_ = {};
  state_machine_->Reset();
  cdaf_algorithm_->Reset();
}

void SimpleAutoFocusController::ReadRequest(const CameraMetadata& request) {
  state_.control_mode = request.GetFirst<uint8_t>(ANDROID_CONTROL_MODE).value_or(state_.control_mode);
  state_.af_mode = request.GetFirst<uint8_t>(ANDROID_CONTROL_AF_MODE).value_or(state_.af_mode);
  state_.af_trigger = request.GetFirst<uint8_t>(ANDROID_CONTROL_AF_TRIGGER).value_or(state_.af_trigger);
  state_.focus_distance = request.GetFirst<float>(ANDROID_LENS_FOCUS_DISTANCE);

  if (const auto diopters = request.GetFirst<float>(ANDROID_LENS_INFO_MINIMUM_FOCUS_DISTANCE); diopters > 0)
    CorrectLens(state_.lens, &ThinLens::min_focus_distance_m, 1 / *diopters);
  if (const auto focal_length = request.GetFirst<float>(ANDROID_LENS_FOCAL_LENGTH))
    CorrectLens(state_.lens, &ThinLens::focal_length_mm, *focal_length);
}

Status SimpleAutoFocusController::RunAutoFocus(const rezaz_api::CdafCommonStatistics& stats) {
  const bool in_focus = cdaf_algorithm_->IsInFocus(stats);
  const bool focused = in_focus || recent_focus_frames_ > 0;
  recent_focus_frames_ = in_focus ? kRecentFocusFrames : std::max(recent_focus_frames_ - 1, 0);

  // Applications may send any trigger in any state, a cancel with nothing to cancel above all.
  if (const Status status = state_machine_->ProcessNewMetadata(state_.af_mode, state_.af_trigger, focused);
      !status.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << Annotate(status, "State machine error processing new metadata.");
  }

  const uint8_t af_state = state_machine_->GetAfState();
  const bool continuous = state_.af_mode == ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO ||
                          state_.af_mode == ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE;
  const bool sweep_due = af_state == ANDROID_CONTROL_AF_STATE_INACTIVE ||
                         (af_state == ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED && !focused);
  if (continuous && sweep_due) {
    state_.lens_position = cdaf_algorithm_->StartSweep();
    return Annotate(state_machine_->OnNewSweep(focused), "Error updating state on new sweep.");
  }
  if (af_state != ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN && af_state != ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN) {
    // A sweep that was broken off must not be taken up again: the scene may be another by then.
    if (!cdaf_algorithm_->IsSweepDone()) cdaf_algorithm_->Reset();
    return OkStatus();
  }

  state_.lens_position = cdaf_algorithm_->ProcessFrame(stats, state_.reported_position);
  if (!cdaf_algorithm_->IsSweepDone()) return OkStatus();
  recent_focus_frames_ = kRecentFocusFrames;
  return Annotate(state_machine_->OnSweepDone(/*focused=*/true), "Error updating state after completing sweep.");
}

void SimpleAutoFocusController::WriteResponse(CameraMetadata& response) const {
  const float position = lens_position_override_.value_or(state_.reported_position);
  const uint8_t af_state =
      lens_position_override_ ? uint8_t{ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED} : state_machine_->GetAfState();
  UpdateMetadataOrDie(ANDROID_LENS_FOCUS_DISTANCE, state_.lens.FocusDistanceOf(position), &response);
  UpdateMetadataOrDie(ANDROID_CONTROL_AF_STATE, af_state, &response);
  UpdateMetadataOrDie(ANDROID_CONTROL_AF_MODE, state_.af_mode, &response);
}

}  // namespace rezaz

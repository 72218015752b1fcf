#include "rezaz/core/sls_dehaze/sls_dehaze_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/controllers/device_context.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

MetadataAccessList ReadTags() {
  return MetadataAccessList({ANDROID_CONTROL_ZOOM_RATIO, tags::kAdaptiveStreamRequest, tags::kToggleZoomRequest,
                             tags::kMulticamState, tags::kNibbeType});
}

// Looks that are to keep the haze.
bool KeepsHaze(const CameraMetadata& settings) {
  const auto type = settings.GetFirst<int32_t>(tags::kNibbeType);
  return type == 2 || type == 5;
}

// The same point with the tones of a later exposure; other nodes have the original.
std::shared_ptr<const TuningPoint> WithTones(const TuningPoint& point, const AeToneMapping& tones) {
  std::shared_ptr<TuningPoint> patched = point.Clone();
  patched->GetCoordinates().drc_gain = tones.mid_sensitivity / tones.low_sensitivity;
  patched->GetCoordinates().dark_boost = tones.high_sensitivity / tones.mid_sensitivity;
  return patched;
}

}  // namespace

StatusOr<std::shared_ptr<SlsDehazeNode>> SlsDehazeNode::Make(const SlsDehazeNodeSpec& spec,
                                                             const DeviceContext& device_context) {
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.power_throttle, device_context.GetController<PowerThrottleController>(),
                   "Failed to get power throttle controller");
  ASSIGN_OR_RETURN(controllers.dehaze, device_context.GetController<SlsDehazeController>(spec.camera_id),
                   "Failed to get sls dehaze coefficients controller");
  return std::make_shared<SlsDehazeNode>(spec, std::move(controllers));
}

SlsDehazeNode::SlsDehazeNode(const SlsDehazeNodeSpec& spec, Controllers controllers)
    : Node(StrCat("sls_dehaze_cam", spec.camera_id.GetVorivuCameraHalIdDeprecated()), /*instance_parallelizable=*/true,
           {.async_start = true}),
      spec_(spec),
      controllers_(std::move(controllers)),
      power_mode_(spec.camera_id, controllers_.power_throttle),
      request_("request", ReadTags(), batch_) {
  AddInputGroup(EnabledInputs({{&dpm_mode_},
                               {&scaled_rgb_image_},
                               {&ae_data_},
                               {&sensor_properties_},
                               {&post_sensor_gain_set_},
                               {&tuning_point_set_},
                               {&request_},
                               {&ois_luma_shading_, spec.use_ois_luma_shading},
                               {&latest_ae_data_, spec.use_latest_ae_data}}),
                {&sls_dehaze_results_});
}

Status SlsDehazeNode::StartImpl() {
  MutexLock lock(mutex_);
  context_ = controllers_.dehaze->CreateContext(spec_.camera_id);
  return OkStatus();
}

// What the context remembers is of frames that no longer count.
void SlsDehazeNode::Flush(const FlushMarks&) {
  MutexLock lock(mutex_);
  context_.reset();
  context_ = controllers_.dehaze->CreateContext(spec_.camera_id);
}

Status SlsDehazeNode::StopImpl() {
  MutexLock lock(mutex_);
  context_.reset();
  return OkStatus();
}

Status SlsDehazeNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(Process(run));
}

Status SlsDehazeNode::Process(NodeRun& run) {
  const PowerMode mode = power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  if (mode == PowerMode::kStandby || request == nullptr) return OkStatus();
  const CameraMetadata* const settings = request->request_metadata().get();
  if (power_mode_.IsBypassed(ThrottleFeature::kLocalToneMapping, run.frame_number(), settings)) return OkStatus();
  if (settings != nullptr && KeepsHaze(*settings)) {
    run.SendToBatch(sls_dehaze_results_, {});
    return OkStatus();
  }
  const StatusOr<SlsDehazeInput> input = AssembleInput(run);
  if (!input.ok()) {
    LOG_EVERY_N_SEC(INFO, 1) << "[CAM" << spec_.camera_id.GetVorivuCameraHalIdDeprecated() << "][SlsDh][Frame"
                             << run.frame_number() << "] " << input.status().message();
    return OkStatus();
  }
  MutexLock lock(mutex_);
  if (context_ == nullptr) return FailedPreconditionError(" context hasn't been created");
  ASSIGN_OR_RETURN(const SlsDehazeCoefficients coefficients, context_->Process(*input));
  run.SendToBatch(sls_dehaze_results_, coefficients);
  return OkStatus();
}

StatusOr<SlsDehazeInput> SlsDehazeNode::AssembleInput(const NodeRun& run) const {
  SlsDehazeInput input = {.frame_number = run.frame_number(),
                          .ois_luma_shading = run.GetShared(ois_luma_shading_),
                          .sensor_properties = run.Get(sensor_properties_),
                          .scaled_rgb_image = run.Get(scaled_rgb_image_)};
  if (input.sensor_properties == nullptr) return UnavailableError("missing sensor properties");
  const AppliedGainSet* const gains = run.Get(post_sensor_gain_set_);
  if (gains == nullptr) return UnavailableError("missing post sensor gain");
  input.post_sensor_gain = gains->GetPrimaryExposure();
  const TuningPointSet* const points = run.Get(tuning_point_set_);
  if (points == nullptr || points->GetPrimaryExposure() == nullptr) return UnavailableError("missing tuning point");
  input.tuning_point = points->GetPrimaryExposure();
  if (input.scaled_rgb_image == nullptr) return UnavailableError("missing scaled rgb image");
  const AeFrameData* const ae = run.Get(ae_data_);
  if (ae == nullptr || ae->algo_result == nullptr) return UnavailableError("missing ae data");
  input.ae_result = ae->algo_result.get();
  if (const AeFrameData* const latest = GetLatestAeData(run)) {
    input.ae_result = latest->algo_result.get();
    input.tuning_point = WithTones(*input.tuning_point, *latest->tone_mapping);
  }
  return input;
}

// Null when the batch's own must do.
const AeFrameData* SlsDehazeNode::GetLatestAeData(const NodeRun& run) const {
  if (!spec_.use_latest_ae_data) return nullptr;
  const AeFrameData* const latest = run.Get(latest_ae_data_);
  if (latest != nullptr && latest->algo_result != nullptr && latest->tone_mapping != nullptr &&
      latest->tone_mapping->low_sensitivity > 0 && latest->tone_mapping->mid_sensitivity > 0) {
    return latest;
  }
  LOG_EVERY_N_SEC(INFO, 5) << "no latest ae tone mapping data available";
  return nullptr;
}

}  // namespace rezaz

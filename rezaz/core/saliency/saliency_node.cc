#include "rezaz/core/saliency/saliency_node.h"

#include <optional>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/core/node_utils/gather_window.h"
#include "rezaz/core/node_utils/shutter_times.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr size_t kMetadataEntries = 3;

struct Record : SaliencySynchronizedInput {
  std::optional<int64_t> soe_timestamp;
};

WindowParams MakePictureWindow(const SaliencyNodeSpec& spec) {
  return {.skip = spec.batch_size, .offset = spec.batch_size * spec.input_offset};
}

WindowParams MakeConfigWindow(const SaliencyNodeSpec& spec) {
  CHECK_LE(spec.config_offset, spec.slack_size);
  return {.skip = spec.batch_size,
          .offset = spec.batch_size * spec.config_offset,
          .acceptable_slack = spec.batch_size * spec.slack_size};
}

template <typename T>
std::optional<T> CopyOf(const T* value) {
  return value != nullptr ? std::optional(*value) : std::nullopt;
}

}  // namespace

StatusOr<std::shared_ptr<SaliencyNode>> SaliencyNode::Make(std::string_view name, const DeviceContext& device_context,
                                                           std::shared_ptr<Allocator> allocator,
                                                           const SaliencyNodeSpec& spec, const CameraId& camera_id) {
  const PerfTrace trace(0, "SaliencyNode::Make");
  if (allocator == nullptr) return FailedPreconditionError("Allocator not available in SaliencyNode");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.saliency, device_context.GetController<SaliencyController>(),
                   name << " failed to get SaliencyController from device_context.");
  ASSIGN_OR_RETURN(const auto model_data, device_context.GetController<ModelSpecificDataController>(),
                   name << " failed to get ModelSpecificDataController from device_context.");
  ASSIGN_OR_RETURN(controllers.characteristics, model_data->GetCameraCharacteristics(camera_id),
                   name << " failed to get camera characteristics.");
  CHECK(controllers.characteristics != nullptr) << name << " camera_characteristics is nullptr";
  ASSIGN_OR_RETURN(controllers.throttle, device_context.GetController<PowerThrottleController>(),
                   name << " failed to get PowerThrottleController for camera_id(" << CameraIdToString(camera_id)
                        << ") from device_context.");
  return std::make_shared<SaliencyNode>(name, std::move(controllers), std::move(allocator), spec, camera_id);
}

SaliencyNode::SaliencyNode(std::string_view name, Controllers controllers, std::shared_ptr<Allocator> allocator,
                           const SaliencyNodeSpec& spec, const CameraId& camera_id)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator), {.async_start = true}),
      spec_(spec),
      camera_id_(camera_id),
      controllers_(std::move(controllers)),
      params_(controllers_.saliency->GetSaliencyParams(camera_id.GetModuleSpec(), spec.batch_size)),
      parity_validation_(kEnableAutoFeatureParityValidation.Get()),
      power_mode_(camera_id, controllers_.throttle),
      sensor_properties_("sensor_properties", MakePictureWindow(spec)),
      motion_stats_("motion_stats", MakePictureWindow(spec)),
      yuv_image_("yuv_image", MakePictureWindow(spec)),
      af_saliency_config_("af_saliency_config", MakeConfigWindow(spec)),
      ae_saliency_config_("ae_saliency_config", MakeConfigWindow(spec)),
      aizoom_saliency_config_("aizoom_saliency_config", {.skip = spec.batch_size, .offset = -spec.batch_size}),
      scaler_crop_("scaler_crop", MakePictureWindow(spec)),
      shutter_notification_("shutter_notification", MakePictureWindow(spec)),
      auto_focus_request_("auto_focus_request", MakeConfigWindow(spec)),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), {.skip = spec.batch_size}) {
  CHECK_GT(params_.stats_window_size, 0);
  CHECK_GT(spec.batch_size, 0);
  AddInputGroup(EnabledInputs({{&sensor_properties_},
                               {&motion_stats_},
                               {&yuv_image_},
                               {&af_saliency_config_},
                               {&ae_saliency_config_, spec.use_ae_saliency_config},
                               {&aizoom_saliency_config_, spec.use_aizoom_saliency_config},
                               {&scaler_crop_, spec.use_scaler_crop},
                               {&shutter_notification_},
                               {&auto_focus_request_, spec.use_auto_focus_request},
                               {&dpm_mode_}}),
                {&saliency_data_, &saliency_metadata_},
                {.thread_config = {Priority::kHigh, CpuAffinity::kAuto, ProcessGroup::kCameraServicePerformance}});
}

Status SaliencyNode::StartImpl() {
  CHECK(sensor_mode_.HasValue()) << *this << " missing sensor mode.";
  CHECK(scaled_yuv_image_size_.HasValue()) << *this << " missing scaled yuv image size.";
  SaliencyController& saliency = *controllers_.saliency;
  RETURN_IF_ERROR(saliency.ConfigureForSession({.camera_id = camera_id_.GetVorivuCameraHalIdDeprecated(),
                                                .batch_size = spec_.batch_size,
                                                .camera_characteristics = controllers_.characteristics,
                                                .sensor_mode = &sensor_mode_.Get(),
                                                .scaled_yuv_image_size = scaled_yuv_image_size_.Get(),
                                                .enable_dsp = saliency.IsDspEnabled()}))
      << *this << ": " << saliency.GetName() << " failed ConfigureForSession()";
  if (parity_validation_) LOG(INFO) << "Saliency model configured.";
  return OkStatus();
}

Status SaliencyNode::StopImpl() {
  controllers_.saliency->EndSession(camera_id_.GetVorivuCameraHalIdDeprecated());
  power_mode_.Reset();
  return OkStatus();
}

void SaliencyNode::Flush(const FlushMarks&) {
  const Status status = controllers_.saliency->Flush(camera_id_.GetVorivuCameraHalIdDeprecated());
  if (!status.ok()) LOG(ERROR) << *this << " failed to flush: " << status;
}

Status SaliencyNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, dpm_mode_);
  if (const Frame* const dpm_frame = run.GetFrame(dpm_mode_)) power_mode_.Update(*dpm_frame);
  return run.Finish(IsSkipped(run) ? OkStatus() : FindSalientRegions(run));
}

// The first frame has nothing before it that 3A could have asked for.
bool SaliencyNode::IsSkipped(const NodeRun& run) {
  return run.Get(yuv_image_) == nullptr || power_mode_.IsStandby() || run.frame_number() == 0 ||
         power_mode_.IsBypassed(ThrottleFeature::kRoiTracker, run.frame_number());
}

Status SaliencyNode::FindSalientRegions(NodeRun& run) {
  const SaliencyControllerInput input = AssembleInput(run);
  SaliencyController& saliency = *controllers_.saliency;
  ASSIGN_OR_RETURN(const std::shared_ptr<SaliencyData> data,
                   saliency.GetAsyncOutputFrame(input, *allocators().front(), params_.saliency_data_size));
  run.Send(saliency_data_, data);
  for (int32_t index = 1; index < run.batch_size(); ++index) run.Drop(saliency_data_, index);
  RETURN_IF_ERROR(saliency.CompleteSaliencyData(input, data));
  RETURN_IF_ERROR(Fence::GetStatus(*data));
  if (spec_.produce_saliency_metadata) {
    run.Send(saliency_metadata_, SharedMetadataSource(camera_id_, MakeMetadata(*data)));
  }
  if (parity_validation_ && !data->GetRegionsOfInterest().empty()) {
    LOG_EVERY_N_SEC(INFO, 1) << "Saliency data produced.";
  }
  return OkStatus();
}

SaliencyControllerInput SaliencyNode::AssembleInput(const NodeRun& run) const {
  SaliencyControllerInput input = {.camera_id = camera_id_.GetVorivuCameraHalIdDeprecated(),
                                   .af_saliency_config = CopyOf(run.Get(af_saliency_config_)),
                                   .ae_saliency_config = CopyOf(run.Get(ae_saliency_config_)),
                                   .aizoom_saliency_config = CopyOf(run.Get(aizoom_saliency_config_))};
  if (const AfRequest* const request = run.Get(auto_focus_request_)) input.request_settings = request->settings;
  // clang-format off
  GatheredWindow<Record> window = GatherWindow<Record>(
      run, yuv_image_,
      From(sensor_properties_, &Record::sensor_properties),
      From(motion_stats_, &Record::motion_stats),
      From(yuv_image_, &Record::image),
      From(scaler_crop_, &Record::scaler_crop),
      From(shutter_notification_, AddShutterTimes()));
  // clang-format on
  for (SynchronizedFrame<Record>& frame : window.frames) {
    frame.input->start_of_exposure = frame.input->soe_timestamp.value_or(0);
    input.synchronized_input.push_back({std::move(frame.input), frame.frame_number, frame.relative_frame_number});
  }
  return input;
}

std::shared_ptr<CameraMetadata> SaliencyNode::MakeMetadata(SaliencyData& data) const {
  auto metadata = std::make_shared<CameraMetadataImplementation>(kMetadataEntries);
  UpdateMetadataOrDie(tags::kSaliencyHeatMap, data.GetSimplifiedSaliencyHeatMapBuffer(), metadata.get());
  UpdateMetadataOrDie(tags::kSaliencySegmentationMask, data.GetSimplifiedSaliencySegmentationMaskBuffer(),
                      metadata.get());
  UpdateMetadataOrDie(tags::kSaliencyFloats, data.summary, metadata.get());
  return metadata;
}

}  // namespace rezaz

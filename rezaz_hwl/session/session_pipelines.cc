// How a CameraDeviceSessionHwlImpl configures, builds and destroys its pipelines.
#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/camera_framework/hal_utils.h"
#include "rezaz/api/image/data_space_to_string.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"
#include "rezaz_hwl/conversion/type_conversions.h"
#include "rezaz_hwl/session/active_camera_device_tracker.h"
#include "rezaz_hwl/session/camera_device_session_hwl_impl.h"
#include "rezaz_hwl/session/camera_stage_report.h"
#include "rezaz_hwl/session/camera_thermal_manager.h"
#include "rezaz_hwl/streams/stream_validation.h"
#include "rezaz_hwl/streams/streaming_modes.h"

namespace rezaz {
namespace {

using camera_quor::CameraStage;
using zch::StreamConfigurationMode;

constexpr int32_t kFirstInternalStreamId = 65536;
constexpr int32_t kHighSpeedBatchesPerSecond = 30;

// Empty also without parameters.
template <typename T>
std::span<const T> GetParameter(const zch::StreamConfiguration& config, uint32_t tag) {
  return config.session_params != nullptr ? config.session_params->Get<T>(tag) : std::span<const T>();
}

std::shared_ptr<const CameraMetadata> CopyParameters(const zch::StreamConfiguration& config) {
  if (config.session_params == nullptr) return nullptr;
  auto copy = std::make_shared<NativeCameraMetadata>(
      NativeCameraMetadata::Clone(config.session_params->GetRawCameraMetadata()));
  copy->Finalize();
  return copy;
}

// Nothing, with the reason logged, when a value has no counterpart.
std::optional<std::vector<HwlStreamInfo>> ConvertStreams(const std::vector<zch::Stream>& streams, uint32_t camera_id,
                                                         const std::vector<uint32_t>& physical_camera_ids) {
  std::vector<HwlStreamInfo> converted;
  for (const zch::Stream& stream : streams) {
    const bool is_output = stream.stream_type == zch::StreamType::kOutput;
    HwlStreamInfo info = {
        .stream_id = stream.id,
        .physical_camera_id = stream.is_physical_camera_stream ? stream.physical_camera_id : camera_id,
        .stream_type = is_output ? rezaz_api::StreamType::kOutput : rezaz_api::StreamType::kInput,
        .use_case = ConvertStreamUseCaseFromZch(stream.use_case),
        .usage = ConvertUsageFromZchToRezaz(stream.usage),
        .is_implementation_defined_format = stream.format == android::ui::PixelFormat::IMPLEMENTATION_DEFINED,
        .rotation = EnumToValue(stream.rotation),
        .width = static_cast<int32_t>(stream.width),
        .height = static_cast<int32_t>(stream.height),
        .is_framework_physical_stream = stream.is_physical_camera_stream && stream.id < kFirstInternalStreamId &&
                                        std::ranges::count(physical_camera_ids, stream.physical_camera_id) > 0,
        .intended_for_max_resolution_mode = stream.intended_for_max_resolution_mode,
        .group_id = stream.group_id,
        .framework_stream_flag = stream.concurrent_multi_resolution,
    };
    if (ConvertPixelFormatFromZch(stream.format, &info.format) != OK ||
        ConvertDataSpaceFromZch(stream.data_space, &info.data_space) != OK ||
        ConvertDynamicRangeProfileFromZch(stream.dynamic_profile, &info.dynamic_range_profile) != OK) {
      LOG(ERROR) << "Stream " << stream.id << " has an unknown format, data space or dynamic range profile";
      return std::nullopt;
    }
    converted.push_back(info);
  }
  return converted;
}

PowerHalSessionConfig MakePowerHints(const zch::StreamConfiguration& request_config,
                                     const zch::StreamConfiguration& overall_config, AppType app_type,
                                     bool is_front_camera) {
  const bool is_first_party = IsFirstPartyApp(app_type);
  const bool has_raw_stream = std::ranges::any_of(overall_config.streams, zch::IsRawStream);
  const auto fps = GetParameter<int32_t>(request_config, ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  const auto launched = GetParameter<uint8_t>(request_config, rezaz_vendor_tags::kLaunchedByCameraApp);
  return {
      .capture_cpu_throttle_allowed = is_first_party && has_raw_stream,
      .video_hints_allowed = std::ranges::any_of(overall_config.streams, zch::IsVideoStream),
      .video_hints_blocked = has_raw_stream,
      .video_session = is_first_party,
      .backend_boost_disabled = HasProtectedStream(overall_config.streams),
      .reclaim_memory_disabled = app_type == AppType::kFirstPartyFaceAuth,
      .fps_a = fps.size() == 2 ? static_cast<float>(std::ranges::min(fps)) : 0,
      .fps_b = fps.size() == 2 ? static_cast<float>(std::ranges::max(fps)) : 0,
      .streaming_modes =
          ChooseStreamingModes(overall_config, is_first_party, is_front_camera, StreamingModeSwitches::Read()),
      .launch_configuration = !launched.empty() && launched[0] != 0,
  };
}

uint32_t ReadPartialResultCount(const CameraMetadata& characteristics) {
  const auto count = characteristics.GetEntryData<int32_t>(ANDROID_REQUEST_PARTIAL_RESULT_COUNT);
  if (!count.empty()) return count[0];
  LOG(WARNING) << "Partial result count not found in camera characteristics, defaulting to 1";
  return 1;
}

zch::HalStream MakeHalStream(const zch::Stream& stream, const HalStreamInfo& info) {
  zch::HalStream hal_stream = {.id = stream.id,
                               .override_format = stream.format,
                               .producer_usage = ConvertUsageFromRezazToZch(info.producer_usage),
                               .consumer_usage = ConvertUsageFromRezazToZch(info.consumer_usage),
                               .max_buffers = static_cast<uint32_t>(info.max_buffers),
                               .is_physical_camera_stream = stream.is_physical_camera_stream,
                               .physical_camera_id = stream.physical_camera_id};
  if (stream.stream_type == zch::StreamType::kOutput) {
    uint32_t compression = 0;
    CHECK_EQ(ConvertPixelFormatToZch(info.override_format, &hal_stream.override_format, &compression), OK)
        << "Unable to convert override format(" << FormatToString(info.override_format) << ") to ZCH";
    if (compression != 0) hal_stream.vendor_options.emplace_back("orlex.gralloc.compression", compression);
  }
  CHECK_EQ(ConvertDataSpaceToZch(info.override_data_space, &hal_stream.override_data_space), OK)
      << "Unable to convert override data space(" << DataSpaceToString(info.override_data_space) << ") to ZCH";
  return hal_stream;
}

}  // namespace

status_t CameraDeviceSessionHwlImpl::PrepareConfigureStreams(const zch::StreamConfiguration& /*config*/) {
  PerfTrace trace(0, "PrepareConfigureStreams");
  MutexLock lock(session_mutex_);  // only waits for what the session is doing
  return OK;
}

status_t CameraDeviceSessionHwlImpl::ConfigurePipeline(uint32_t physical_camera_id,
                                                       const zch::HwlPipelineCallback& pipeline_callback,
                                                       const zch::StreamConfiguration& request_config,
                                                       const zch::StreamConfiguration& overall_config,
                                                       uint32_t* pipeline_id) {
  MutexLock lock(session_mutex_);
  PerfTrace trace(0, "ConfigurePipeline");
  if (pipeline_id == nullptr) return Refuse(-EINVAL, "Pipeline_id is nullptr!");
  if (!zch::IsAbsentOrSound(request_config.session_params.get()) ||
      !zch::IsAbsentOrSound(overall_config.session_params.get())) {
    return Refuse(-EINVAL, "The session parameters are broken");
  }
  const std::vector<uint32_t> physical_ids = session_manager_->GetPhysicalCameraIds();
  if (physical_camera_id != camera_id_ && std::ranges::count(physical_ids, physical_camera_id) == 0) {
    LOG(ERROR) << "Camera " << physical_camera_id << " is not part of this session's camera " << camera_id_;
    return -EINVAL;
  }
  const CameraDescription camera =
      DescribeCamera(camera_id_, session_manager_->GetSessionCameraCharacteristics(), *session_manager_);
  if (!ValidateStreams(request_config.streams, camera)) {
    LOG(ERROR) << "ValidateStreams failed, camera_id: " << physical_camera_id;
    return -EINVAL;
  }
  // The meaning of a vendor's mode is left to the graph.
  if (overall_config.operation_mode == StreamConfigurationMode::kConstrainedHighSpeed &&
      !ValidateStreamConfigurationMode(overall_config.operation_mode, *camera.characteristics)) {
    return -EINVAL;
  }
  if (!AcceptsFrontCameraStreams(overall_config)) return -EINVAL;

  Configuration configuration = DeriveConfiguration(request_config, overall_config);
  const bool substitute =
      !configuration.configure_as_logical && physical_camera_id == camera_id_ && !physical_ids.empty();
  const uint32_t configured_camera = substitute ? physical_ids.front() : physical_camera_id;
  auto streams = ConvertStreams(request_config.streams, configured_camera, physical_ids);
  if (!streams) return -EINVAL;

  const std::shared_ptr<const CameraMetadata> session_params = CopyParameters(request_config);
  const AppType app_type = GetAppInfo(session_params.get());
  configuration.is_first_party = IsFirstPartyApp(app_type);
  session_manager_->SetPowerHintFlag(/*fixed_frame_rate=*/false);
  const Status status = session_manager_->ConfigureStreamsByCamera(
      configured_camera, session_params, rezaz_api::StreamConfigurationMode{EnumToValue(request_config.operation_mode)},
      overall_config.log_id, configuration.physical_streams_grouped, *streams,
      MakePowerHints(request_config, overall_config, app_type, is_front_camera_));
  if (!status.ok()) {
    LOG(ERROR) << "manager->ConfigureStreamsByCamera() failed!, camera id: " << configured_camera << ", " << status;
    return -ENODEV;
  }

  for (const zch::Stream& stream : overall_config.streams) {
    if (zch::IsJPEGSnapshotStream(stream)) jpeg_stream_id_ = stream.id;
  }
  *pipeline_id = pipelines_.size();
  pipelines_.push_back({configured_camera, pipeline_callback, request_config.streams});
  MutexLock state_lock(shared_state_mutex_);
  configuration_ = configuration;
  return OK;
}

bool CameraDeviceSessionHwlImpl::AcceptsFrontCameraStreams(const zch::StreamConfiguration& overall_config) const {
  const std::vector<uint32_t> physical_ids = session_manager_->GetPhysicalCameraIds();
  if (!is_front_camera_ || physical_ids.empty()) return true;
  return ValidateLogicalFrontCamera(
      overall_config.streams, physical_ids, [this](uint32_t id) { return session_manager_->GetCameraPosition(id); },
      device_state_getter_());
}

CameraDeviceSessionHwlImpl::Configuration CameraDeviceSessionHwlImpl::DeriveConfiguration(
    const zch::StreamConfiguration& request_config, const zch::StreamConfiguration& overall_config) const {
  const bool is_high_speed = overall_config.operation_mode == StreamConfigurationMode::kConstrainedHighSpeed;
  const auto vendor_batch = GetParameter<int32_t>(request_config, rezaz_vendor_tags::kHfrRawBatchSize);
  const auto fps = GetParameter<int32_t>(request_config, ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  const auto is_ungrouped = [](const zch::Stream& stream) {
    return stream.is_physical_camera_stream && stream.group_id < 0;
  };

  Configuration next = {.overall_operation_mode = overall_config.operation_mode};
  next.vendor_batch_mode = vendor_batch.size() == 1 ? vendor_batch[0] > 0 : GetConfiguration().vendor_batch_mode;
  next.configure_as_logical = is_logical_camera_ && !is_high_speed && !next.vendor_batch_mode;
  next.physical_streams_grouped =
      !session_manager_->GetPhysicalCameraIds().empty() && std::ranges::none_of(overall_config.streams, is_ungrouped);
  if (fps.size() == 2 && is_high_speed) {
    next.batch_size = std::max(fps[1] / kHighSpeedBatchesPerSecond, 1);
  } else if (fps.size() == 2 && vendor_batch.size() == 1) {
    next.batch_size = std::max(vendor_batch[0], 1);
  }
  return next;
}

status_t CameraDeviceSessionHwlImpl::BuildPipelines() {
  AwaitBuild();
  MutexLock lock(session_mutex_);
  // Here and not on the pool, whose threads the running graph holds.
  if (pipelines_built_) return Refuse(-EEXIST, "The pipelines has already been built!");
  const StatusOr<ThreadPool*> pool = session_manager_->GetThreadPool();
  if (!pool.ok()) {
    LOG(ERROR) << "No thread pool to build the pipelines on: " << pool.status();
    return -ENODEV;
  }
  ThreadSchedule schedule = kSchedRealtimePriority;
  schedule.name = "BuildPipelines";
  build_result_ = (*pool)->ScheduleWithThreadSchedule(
      [this] {
        MutexLock build_lock(session_mutex_);
        return ReportCameraStage(camera_id_, CameraStage::kBuildPipelines, [this] {
          session_mutex_.AssertHeld();
          return BuildPipelinesLocked();
        });
      },
      std::move(schedule));
  return OK;
}

status_t CameraDeviceSessionHwlImpl::BuildPipelinesLocked() {
  PerfTrace trace(0, "BuildPipelinesLocked");
  LOG(INFO) << "BuildPipelines entered, camera_id: " << camera_id_;
  if (pipelines_.empty()) return Refuse(-ENODEV, "There's no successfully configured pipeline!");
  CameraThermalManager::GetInstance();  // connects now, so that the first request does not wait for it

  const Configuration configuration = GetConfiguration();
  const bool is_high_speed = configuration.overall_operation_mode == StreamConfigurationMode::kConstrainedHighSpeed;
  auto requests = std::make_shared<RequestManager>(
      pipelines_,
      RequestManager::Options{
          .partial_result_count = ReadPartialResultCount(*session_manager_->GetSessionCameraCharacteristics()),
          .batch_size = configuration.batch_size,
          .effective_batch_size = is_high_speed ? configuration.batch_size : 1,
          .configure_as_logical = configuration.configure_as_logical,
          .force_crash_on_debug_tags = force_crash_on_debug_tags_,
          .camera_power_hal = session_manager_->GetPowerHintProvider(),
      });
  {
    MutexLock lock(shared_state_mutex_);
    request_manager_.swap(requests);
  }

  const status_t status = ActiveCameraDeviceTracker::GetInstance().AddCamera(
      camera_id_, {.session_manager = session_manager_.get(),
                   .is_logical_camera = is_logical_camera_,
                   .is_front_camera = is_front_camera_,
                   .is_1p_camera_app = configuration.is_first_party,
                   .physical_streams_grouped = configuration.physical_streams_grouped});
  if (status != OK) {
    LOG(ERROR) << "Add camera " << camera_id_ << " to ActiveCameraDeviceTracker failed!, errno: " << status;
    return status;
  }
  first_request_recorded_ = false;
  pipelines_built_ = true;
  graph_started_ = true;
  return OK;
}

status_t CameraDeviceSessionHwlImpl::AwaitBuild() {
  std::future<status_t> build;
  {
    MutexLock lock(session_mutex_);
    build = std::move(build_result_);
  }
  return build.valid() ? build.get() : OK;
}

status_t CameraDeviceSessionHwlImpl::GetConfiguredHalStream(uint32_t pipeline_id,
                                                            std::vector<zch::HalStream>* hal_streams) {
  PerfTrace trace(0, "GetConfiguredHalStream");
  if (const status_t status = AwaitBuild(); status != OK) return status;
  MutexLock lock(session_mutex_);
  if (hal_streams == nullptr) return Refuse(-EINVAL, "hal_streams is nullptr!");
  if (!pipelines_built_) return Refuse(-ENODEV, "No pipelines are built yet!");
  if (pipeline_id >= pipelines_.size()) {
    LOG(ERROR) << "Couldn't find the built pipeline, ID: " << pipeline_id;
    return -ENOENT;
  }
  const auto* hal_stream_infos = session_manager_->GetHalStreamInfoMap(pipelines_[pipeline_id].camera_id);
  if (hal_stream_infos == nullptr) {
    LOG(ERROR) << "Couldn't get the HAL stream infos for pipeline ID " << pipeline_id;
    return -ENOENT;
  }
  for (const zch::Stream& stream : pipelines_[pipeline_id].streams) {
    const auto iter = std::ranges::find(*hal_stream_infos, stream.id, &HalStreamInfo::id);
    CHECK(iter != hal_stream_infos->end())
        << "Couldn't find the HAL stream info for pipeline ID " << pipeline_id << ", stream ID " << stream.id;
    hal_streams->push_back(MakeHalStream(stream, *iter));
  }
  return OK;
}

status_t CameraDeviceSessionHwlImpl::PreparePipeline(uint32_t pipeline_id) {
  MutexLock lock(session_mutex_);
  PerfTrace trace(0, "PreparePipeline");
  if (!pipelines_built_) return Refuse(-ENODEV, "Pipelines are not built yet!");
  if (pipeline_id >= pipelines_.size()) {
    LOG(ERROR) << "pipeline id is invalid! id: " << pipeline_id << ", size: " << pipelines_.size();
    return -EINVAL;
  }
  return OK;
}

void CameraDeviceSessionHwlImpl::DestroyPipelines() {
  AwaitBuild();
  MutexLock lock(session_mutex_);
  PerfTrace trace(0, "DestroyPipelines");
  ReportCameraStage(camera_id_, CameraStage::kDestroyPipelines, [this] {
    session_mutex_.AssertHeld();
    LOG(INFO) << "DestroyPipelines entered, camera_id: " << camera_id_;
    if (pipelines_built_) return StopAndRemoveCamera();
    // Streams that no build has used would become part of the next configuration.
    if (!pipelines_.empty()) session_manager_->ReleaseGraphResources();
    return OK;
  });
  pipelines_built_ = false;
  pipelines_.clear();
  buffer_builder_.ForgetLayouts();
  jpeg_stream_id_ = -1;
  MutexLock state_lock(shared_state_mutex_);
  configuration_ = {};
}

status_t CameraDeviceSessionHwlImpl::StopAndRemoveCamera() {
  MutexLock lock(flush_mutex_);
  const status_t stopped = WaitAndStopRezazGraphs();
  if (stopped != OK) LOG(ERROR) << "WaitAndStopRezazGraphs() failed!, errno: " << stopped;
  const status_t removed = ActiveCameraDeviceTracker::GetInstance().RemoveCamera(camera_id_);
  if (removed != OK) {
    LOG(ERROR) << "Remove camera " << camera_id_ << " from ActiveCameraDeviceTracker failed!, errno: " << removed;
  }
  graph_started_ = false;  // the graph is gone, also if it would not stop
  GetRequestManager()->AbortAllRequests();
  return stopped != OK ? stopped : removed;
}

status_t CameraDeviceSessionHwlImpl::WaitAndStopRezazGraphs() {
  if (const Status status = session_manager_->StopProcessingGraph(/*flush=*/true); !status.ok()) {
    LOG(ERROR) << "Failed to session_manager->StopProcessingGraph(), " << status;
    return -ENODEV;
  }
  return OK;
}

}  // namespace rezaz

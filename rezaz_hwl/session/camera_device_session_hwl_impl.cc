/*
 * Serves one camera session of the framework through a CameraDeviceSessionManager.
 * ConfigurePipeline checks and collects streams, BuildPipelines starts the graph on a pool thread,
 * Submit passes requests on, and DestroyPipelines clears the way for the next configuration. The
 * build takes session_mutex_ itself, so AwaitBuild has to be called without it. That mutex is held
 * throughout a submission, so Flush does without it and uses flush_mutex_, which lets it free a
 * submission that is stuck. Where several are needed, session_mutex_ comes first, then
 * flush_mutex_, then the mutex of the graph's flush or of the configuration.
 */
#include "rezaz_hwl/session/camera_device_session_hwl_impl.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/android/camera_quor_client.h"
#include "platform/android/properties.h"
#include "platform/camera_framework/hal_utils.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"
#include "rezaz/utils/profiling/camera_latency_profiler.h"
#include "rezaz_hwl/conversion/metadata_conversions.h"
#include "rezaz_hwl/conversion/type_conversions.h"
#include "rezaz_hwl/session/active_camera_device_tracker.h"
#include "rezaz_hwl/session/camera_stage_report.h"
#include "rezaz_hwl/session/camera_thermal_manager.h"
#include "rezaz_hwl/session/power_hal_slot.h"
#include "rezaz_hwl/session/zoom_ratio_mapper_hwl_impl.h"
#include "rezaz_hwl/streams/configuration_conversions.h"
#include "rezaz_hwl/streams/session_setting_matching.h"
#include "rezaz_hwl/streams/stream_validation.h"

namespace rezaz {
namespace {

using MetadataHolder = CameraDeviceSessionHwlImpl::MetadataHolder;
using camera_quor::CameraStage;
using zch::StreamConfigurationMode;

constexpr Property<bool> kBufferManagement{
    "vendor.camera.debug.rezaz_buffer_management", true,
    "the library fetches the framework's buffers when it needs them; false: they come with the requests"};
constexpr Property<bool> kCrashOnDebugTags{
    "debug.camera.rezaz.force_crash_debug_metadata_tag_detected", false,
    "the process ends when metadata for the framework has tags that are for debugging only"};

constexpr int32_t kHighSpeedBatchesPerSecond = 30;

// The program's own characteristics and defaults must convert.
MetadataHolder ConvertOrDie(const CameraMetadata& metadata, std::string_view what, std::string_view operation,
                            std::string_view whose = "") {
  MetadataHolder converted = ConvertMetadataFromRezazToZch(metadata);
  if (converted != nullptr) return converted;
  LOG(ERROR) << what << " conversion to ZCH failed, " << whose << "dumping metadata...";
  LOG(ERROR) << MetadataToString(metadata, /*verbosity=*/1, /*indent=*/2);
  // FATAL ends the process, so callers may use the result without a test for null.
  LOG(FATAL) << operation << ": ConvertMetadataFromRezazToZch() failed!";
}

uint32_t ReadPartialResultCount(const CameraMetadata& characteristics) {
  const auto count = characteristics.GetEntryData<int32_t>(ANDROID_REQUEST_PARTIAL_RESULT_COUNT);
  if (!count.empty()) return count[0];
  LOG(WARNING) << "Partial result count not found in camera characteristics, defaulting to 1";
  return 1;
}

// Of the settings that only some cameras have.
std::vector<uint32_t> FindMissingSettings(const CameraMetadata& characteristics) {
  std::vector<uint32_t> settings = {ANDROID_CONTROL_EXTENDED_SCENE_MODE, ANDROID_STATISTICS_OIS_DATA_MODE};
  const auto keys = characteristics.GetEntryData<int32_t>(ANDROID_REQUEST_AVAILABLE_RESULT_KEYS);
  // What the camera lists among its result keys is struck out and the rest is missing. A camera
  // that lists only ANDROID_STATISTICS_OIS_DATA_MODE leaves ANDROID_CONTROL_EXTENDED_SCENE_MODE.
  // The keys are stored as signed numbers, hence the cast.
  std::erase_if(settings, [&](uint32_t setting) { return std::ranges::count(keys, static_cast<int32_t>(setting)); });
  return settings;
}

// For requests that have handed nothing over yet, since a graph that restarts forgets their buffers. A restart can take
// longer than one wait.
void AwaitCameraAddition() {
  while (ActiveCameraDeviceTracker::GetInstance().WaitForCameraAddition() == -ETIMEDOUT) continue;
}

}  // namespace

// Null unless the option has the kKeepLatencies bit, so callers have to expect no profiler.
std::unique_ptr<vorivu::camera_common::Profiler> MakeLatencyProfiler(int32_t option) {
  if ((option & vorivu::camera_common::Profiler::kKeepLatencies) == 0) return nullptr;
  return std::make_unique<CameraLatencyProfiler>(option);
}

// The constructor keeps the answer, so a change of the property reaches only sessions that are
// made later.
bool IsBufferManagementEnabled() {
  return property_get_bool(kBufferManagement.name.data(), kBufferManagement.default_value);
}

std::unique_ptr<CameraDeviceSessionHwlImpl> CameraDeviceSessionHwlImpl::Create(
    uint32_t camera_id, std::unique_ptr<CameraDeviceSessionManager> session_manager, ClosedCallback on_session_closed,
    std::function<uint64_t()> device_state_getter) {
  PerfTrace trace(0, "Create");
  if (session_manager == nullptr) {
    LOG(ERROR) << "session_manager is nullptr!";
    return nullptr;
  }
  SetProcessPowerHal(session_manager->GetPowerHintProvider());
  std::unique_ptr<CameraDeviceSessionHwlImpl> session(new CameraDeviceSessionHwlImpl(
      camera_id, std::move(session_manager), std::move(on_session_closed), std::move(device_state_getter)));
  // A session that fails here is destroyed on return, and its destructor still calls the closed
  // callback. That callback must therefore cope with a session that Create has not handed out.
  if (const status_t status = session->Initialize(); status != OK) {
    LOG(ERROR) << "Initialize() failed!, errno: " << status;
    return nullptr;
  }
  LOG(INFO) << "Created CameraDeviceSessionHwlImpl for camera " << camera_id;
  return session;
}

// reporter_ is made from the manager that the next initializer moves away. Members are initialized
// in the order of their declaration, so reporter_ has to be declared before session_manager_. That
// order also makes the manager go first at destruction, while the reporter that observes it still
// exists.
CameraDeviceSessionHwlImpl::CameraDeviceSessionHwlImpl(uint32_t camera_id,
                                                       std::unique_ptr<CameraDeviceSessionManager> session_manager,
                                                       ClosedCallback on_session_closed,
                                                       std::function<uint64_t()> device_state_getter)
    : camera_id_(camera_id),
      device_state_getter_(std::move(device_state_getter)),
      buffer_management_enabled_(IsBufferManagementEnabled()),
      force_crash_on_debug_tags_(kCrashOnDebugTags.Get()),
      on_session_closed_(std::move(on_session_closed)),
      reporter_(*session_manager),
      session_manager_(std::move(session_manager)) {}

status_t CameraDeviceSessionHwlImpl::Initialize() {
  // The third argument is what the manager fetches buffers from. It is null without buffer
  // management, as the buffers then come with the requests.
  const Status status =
      session_manager_->SetObserver(&reporter_, &gralloc_proxy_, buffer_management_enabled_ ? &reporter_ : nullptr);
  if (!status.ok()) {
    LOG(ERROR) << "session_manager_->SetCallbacks() failed, " << status;
    return -ENODEV;
  }
  const CameraDescription camera =
      DescribeCamera(camera_id_, session_manager_->GetSessionCameraCharacteristics(), *session_manager_);
  is_front_camera_ = IsFrontFacing(*camera.characteristics);
  // A camera with a single physical camera counts as an ordinary one; it takes two to make it
  // logical.
  is_logical_camera_ = camera.physical_characteristics.size() > 1;

  if (force_crash_on_debug_tags_) {
    LOG(INFO) << "debug.rezaz_force_crash_debug_metadata_tag_detected enabled!";
    ConvertAndCheckDebugOnlyTags(*camera.characteristics, MetadataKind::kCharacteristics, camera_id_);
    for (const auto& [id, physical] : camera.physical_characteristics) {
      if (physical != nullptr) ConvertAndCheckDebugOnlyTags(*physical, MetadataKind::kPhysicalCharacteristics, id);
    }
  }
  return OK;
}

CameraDeviceSessionHwlImpl::~CameraDeviceSessionHwlImpl() {
  PerfTrace trace(0, "~CameraDeviceSessionHwlImpl");
  // The task on the pool uses this object, so it has to end before anything is torn down. Only
  // then is pipelines_built_ settled and can be read without the mutex.
  AwaitBuild();
  if (pipelines_built_) {
    LOG(WARNING) << "Pipeline is not destroyed, stop the processing graph";
    StopAndRemoveCamera();
  }
  if (on_session_closed_) on_session_closed_(this);
  LOG(INFO) << "Destroyed CameraDeviceSessionHwlImpl for camera " << camera_id_;
}

void CameraDeviceSessionHwlImpl::SetSessionCallbacks(const zch::SessionCallbacks& callbacks) {
  reporter_.SetSessionCallbacks(callbacks);
}

// Returns a copy under a mutex of its own, so that a reader does not wait for session_mutex_,
// which a build or a submission can hold for long.
CameraDeviceSessionHwlImpl::Configuration CameraDeviceSessionHwlImpl::GetConfiguration() const {
  MutexLock lock(configuration_mutex_);
  return configuration_;
}

uint32_t CameraDeviceSessionHwlImpl::GetCameraId() const {
  PerfTrace trace(0, "GetCameraId");
  return camera_id_;
}

status_t CameraDeviceSessionHwlImpl::GetCameraCharacteristics(MetadataHolder* characteristics) const {
  PerfTrace trace(0, "GetCameraCharacteristics");
  if (characteristics == nullptr) return Refuse(-EINVAL, "characteristics is nullptr!");
  const CameraMetadata* own = session_manager_->GetSessionCameraCharacteristics();
  if (own == nullptr) return Refuse(-ENOSYS, "device_manager_->GetCameraCharacteristics() failed!");
  *characteristics = ConvertOrDie(*own, "CameraCharacteristics", "GetCameraCharacteristics");
  // This entry tells the framework that it may leave the buffers out of its requests, so it must
  // go when the library does not fetch them.
  if (!buffer_management_enabled_) (*characteristics)->Erase(ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION);
  return OK;
}

status_t CameraDeviceSessionHwlImpl::GetPhysicalCameraCharacteristics(uint32_t physical_camera_id,
                                                                      MetadataHolder* characteristics) const {
  PerfTrace trace(0, "GetPhysicalCameraCharacteristics");
  if (characteristics == nullptr) return Refuse(-EINVAL, "characteristics is nullptr!");
  const CameraMetadata* physical = session_manager_->GetPhysicalCameraCharacteristics(physical_camera_id);
  if (physical == nullptr) {
    LOG(ERROR) << "device_manager_->GetPhysicalCameraCharacteristics() failed!, physical_camera_id: "
               << physical_camera_id;
    return -ENOSYS;
  }
  *characteristics = ConvertOrDie(*physical, "PhysicalCameraCharacteristics", "GetPhysicalCameraCharacteristics",
                                  StrCat("physical_camera_id: ", physical_camera_id, ", "));
  if (!buffer_management_enabled_) (*characteristics)->Erase(ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION);
  return OK;
}

std::vector<uint32_t> CameraDeviceSessionHwlImpl::GetPhysicalCameraIds() const {
  PerfTrace trace(0, "GetPhysicalCameraIds");
  return session_manager_->GetPhysicalCameraIds();
}

bool CameraDeviceSessionHwlImpl::CanStreamSimultaneously(uint32_t first_camera_id, uint32_t second_camera_id) const {
  PerfTrace trace(0, "CanStreamSimultaneously");
  return session_manager_->ArePhysicalCamerasCompatible(first_camera_id, second_camera_id);
}

uint32_t CameraDeviceSessionHwlImpl::GetMaxActiveCameraDevices() const {
  return session_manager_->GetMaxConcurrentCameraDevices();
}

status_t CameraDeviceSessionHwlImpl::ConstructDefaultRequestSettings(zch::RequestTemplate type,
                                                                     MetadataHolder* default_settings) {
  PerfTrace trace(0, "ConstructDefaultRequestSettings");
  if (default_settings == nullptr) return Refuse(-EINVAL, "default_settings is nullptr!");
  RequestTemplate request_template;
  if (const status_t status = ConvertRequestTemplateFromZch(type, &request_template); status != OK) {
    LOG(ERROR) << "Unsupported RequestTemplate: " << EnumToValue(type);
    return status;
  }
  const auto settings = session_manager_->ConstructDefaultRequestSettings(request_template);
  if (settings == nullptr) {
    LOG(ERROR) << "session_manager_->ConstructDefaultRequestSettings(" << EnumToValue(request_template) << ") failed!";
    return -EINVAL;
  }
  *default_settings = ConvertOrDie(*settings, "DefaultRequests", "ConstructDefaultRequestSettings");
  if (force_crash_on_debug_tags_) CheckDebugOnlyTags(**default_settings, MetadataKind::kDefaultRequest, camera_id_);
  return OK;
}

bool CameraDeviceSessionHwlImpl::IsStreamConfigurationSupported(const zch::StreamConfiguration& config) const {
  const bool supported = zch::IsAbsentOrSound(config.session_params.get()) &&
                         !MatchesUnsupportedCombination(config, session_manager_->FindModelCameraRecord());
  LOG(INFO) << "CameraDeviceSessionHwlImpl::IsStreamConfigurationSupported " << supported;
  return supported;
}

status_t CameraDeviceSessionHwlImpl::IsReconfigurationRequired(const zch::HalCameraMetadata* old_session,
                                                               const zch::HalCameraMetadata* new_session,
                                                               bool* reconfiguration_required) const {
  if (old_session == nullptr || new_session == nullptr || reconfiguration_required == nullptr) {
    return Refuse(-EINVAL, "old_session or new_session or reconfiguration_required is nullptr");
  }
  const Configuration configuration = GetConfiguration();
  const zch::StreamConfigurationMode mode = configuration.overall_operation_mode;
  const bool is_batched =
      mode == zch::StreamConfigurationMode::kConstrainedHighSpeed || configuration.vendor_batch_mode;
  *reconfiguration_required = !CanGraphFollow(*old_session, *new_session, mode, is_batched);
  // Batched sessions keep the power hint as it is, and so does a session about to be configured
  // anew, since ConfigurePipeline resets it.
  if (*reconfiguration_required || is_batched) return OK;
  if (const auto fps = new_session->Get<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE); !fps.empty()) {
    // A range of {30, 30} sets the hint and {15, 30} clears it; settings without a range leave it
    // alone.
    session_manager_->SetPowerHintFlag(/*fixed_frame_rate=*/fps.size() == 2 && fps[0] == 30 && fps[1] == 30);
  }
  return OK;
}

std::set<int32_t> CameraDeviceSessionHwlImpl::GetHalManagedStreamIds(const zch::StreamConfiguration& config) const {
  std::set<int32_t> ids;
  for (const zch::Stream& stream : config.streams) ids.insert(stream.id);
  return ids;
}

int32_t CameraDeviceSessionHwlImpl::GetStreamBufferPrefetchSize() const {
  return session_manager_->GetStreamBufferPrefetchSize();
}

status_t CameraDeviceSessionHwlImpl::CheckResultMetadata(zch::HalCameraMetadata* metadata) const {
  return metadata != nullptr ? OK : Refuse(-EINVAL, "metadata is nullptr!");
}

std::unique_ptr<zch::ZoomRatioMapperHwl> CameraDeviceSessionHwlImpl::CreateZoomRatioMapperHwl() {
  const CameraMetadata* characteristics = session_manager_->GetSessionCameraCharacteristics();
  if (characteristics == nullptr) LOG(ERROR) << "Couldn't retrieve the camera characteristics object.";
  return std::make_unique<ZoomRatioMapperHwlImpl>(characteristics);
}

status_t CameraDeviceSessionHwlImpl::SetSessionData(uint32_t /*key*/, uint64_t /*value*/) {
  PerfTrace trace(0, "SetSessionData");
  return OK;
}

status_t CameraDeviceSessionHwlImpl::GetSessionData(uint32_t /*key*/, uint64_t* /*value*/) const {
  PerfTrace trace(0, "GetSessionData");
  return OK;
}

std::unique_ptr<vorivu::camera_common::Profiler> CameraDeviceSessionHwlImpl::GetProfiler(uint32_t /*camera_id*/,
                                                                                         int32_t option) {
  return MakeLatencyProfiler(option);
}

status_t CameraDeviceSessionHwlImpl::PrepareConfigureStreams(const zch::StreamConfiguration& /*config*/) {
  PerfTrace trace(0, "PrepareConfigureStreams");
  MutexLock lock(session_mutex_);  // only waits for what the session is doing
  return OK;
}

// Adds one pipeline to the configuration that the next build uses. Its id is its index in
// pipelines_, so ids run 0, 1, 2 until DestroyPipelines clears the list. Refusals leave pipelines_
// and configuration_ as they were, as both change only at the end.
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
  // High-speed and vendor batch sessions do not run as logical cameras. If logical camera 0 stands
  // for cameras 2 and 3, a pipeline for camera 0 is then configured on 2, the first of them.
  // pipelines_ records the 2, since the manager is asked for the stream infos by that id.
  const bool substitute =
      !configuration.configure_as_logical && physical_camera_id == camera_id_ && !physical_ids.empty();
  const uint32_t configured_camera = substitute ? physical_ids.front() : physical_camera_id;
  auto streams = ConvertStreams(request_config.streams, configured_camera, physical_ids);
  if (!streams) return -EINVAL;

  const std::shared_ptr<const CameraMetadata> session_params = CopySessionParameters(request_config);
  const AppType app_type = GetAppInfo(session_params.get());
  configuration.is_first_party = IsFirstPartyApp(app_type);
  // Undoes what IsReconfigurationRequired may have set for the settings of the former
  // configuration.
  session_manager_->SetPowerHintFlag(/*fixed_frame_rate=*/false);
  const Status status = session_manager_->ConfigureStreamsByCamera(
      configured_camera, session_params, rezaz_api::StreamConfigurationMode{EnumToValue(request_config.operation_mode)},
      overall_config.log_id, configuration.physical_streams_grouped, *streams,
      MakePowerHints(request_config, overall_config, app_type, is_front_camera_));
  if (!status.ok()) {
    LOG(ERROR) << "manager->ConfigureStreamsByCamera() failed!, camera id: " << configured_camera << ", " << status;
    return -ENODEV;
  }
  // A remote camera records only the outputs, where it takes the place of a single camera.
  const auto* const hal_streams = session_manager_->GetHalStreamInfoMap(configured_camera);
  // GetConfiguredHalStream ends the process when a stream has no info, so a stream that the
  // manager did not take is caught here, where the configuration can still be refused.
  for (const zch::Stream& stream : request_config.streams) {
    if (hal_streams != nullptr && std::ranges::count(*hal_streams, stream.id, &HalStreamInfo::id) > 0) continue;
    LOG(ERROR) << "Camera " << configured_camera << " does not serve stream " << stream.id << " in this configuration";
    session_manager_->ReleaseGraphResources();
    return -EINVAL;
  }

  for (const zch::Stream& stream : overall_config.streams) {
    if (zch::IsJPEGSnapshotStream(stream)) reporter_.SetJpegStream(stream.id);
  }
  *pipeline_id = pipelines_.size();
  pipelines_.push_back({configured_camera, pipeline_callback, request_config.streams});
  // Each pipeline replaces the whole configuration, so the last one counts. DeriveConfiguration
  // has read the former value by now.
  MutexLock state_lock(configuration_mutex_);
  configuration_ = configuration;
  return OK;
}

bool CameraDeviceSessionHwlImpl::AcceptsFrontCameraStreams(const zch::StreamConfiguration& overall_config) const {
  const std::vector<uint32_t> physical_ids = session_manager_->GetPhysicalCameraIds();
  // Only a front camera with physical cameras behind it has rules of its own. The device state is
  // fetched anew for each check, since it can change between configurations.
  if (!is_front_camera_ || physical_ids.empty()) return true;
  return ValidateLogicalFrontCamera(
      overall_config.streams, physical_ids, [this](uint32_t id) { return session_manager_->GetCameraPosition(id); },
      device_state_getter_());
}

// Works out what the build and the submissions need to know from the mode, two session parameters
// and the grouping of the streams. Without a frame rate range of two values, batch_size keeps its
// default.
CameraDeviceSessionHwlImpl::Configuration CameraDeviceSessionHwlImpl::DeriveConfiguration(
    const zch::StreamConfiguration& request_config, const zch::StreamConfiguration& overall_config) const {
  const bool is_high_speed = overall_config.operation_mode == StreamConfigurationMode::kConstrainedHighSpeed;
  const auto vendor_batch = GetSessionParameter<int32_t>(request_config, rezaz_vendor_tags::kHfrRawBatchSize);
  const auto fps = GetSessionParameter<int32_t>(request_config, ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  const auto is_ungrouped = [](const zch::Stream& stream) {
    return stream.is_physical_camera_stream && stream.group_id < 0;
  };

  Configuration next = {.overall_operation_mode = overall_config.operation_mode};
  // A batch size of 4 turns the mode on and 0 turns it off. A pipeline that does not carry the
  // parameter inherits the choice of the one before it, until DestroyPipelines resets it.
  next.vendor_batch_mode = vendor_batch.size() == 1 ? vendor_batch[0] > 0 : GetConfiguration().vendor_batch_mode;
  next.configure_as_logical = is_logical_camera_ && !is_high_speed && !next.vendor_batch_mode;
  // One physical stream with a negative group id is enough to make this false. The tracker then
  // refuses some concurrent cameras.
  next.physical_streams_grouped =
      !session_manager_->GetPhysicalCameraIds().empty() && std::ranges::none_of(overall_config.streams, is_ungrouped);
  if (fps.size() == 2 && is_high_speed) {
    // At up to 240 frames a second, 240 / 30 = 8 requests form a batch. Below 30 the division
    // gives 0, which is raised to 1.
    next.batch_size = std::max(fps[1] / kHighSpeedBatchesPerSecond, 1);
  } else if (fps.size() == 2 && vendor_batch.size() == 1) {
    // The vendor's number counts as it is here, without regard to the frame rate; 0 becomes 1.
    next.batch_size = std::max(vendor_batch[0], 1);
  }
  return next;
}

// Returns as soon as the build is scheduled. Its outcome reaches the framework through
// GetConfiguredHalStream, which collects it with AwaitBuild.
status_t CameraDeviceSessionHwlImpl::BuildPipelines() {
  // build_result_ is replaced below, so an earlier build is waited for first, and without the
  // mutex that it needs.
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
  // The task cannot begin its work before this method lets go of session_mutex_, so build_result_
  // is set by then. Whoever destroys the session or its pipelines waits for it, because it uses
  // this object.
  build_result_ = (*pool)->ScheduleWithThreadSchedule(
      [this] {
        MutexLock build_lock(session_mutex_);
        return ReportCameraStage(camera_id_, CameraStage::kBuildPipelines, [this] {
          // Tells the checks of the lock annotations, which do not look through the lambda, that
          // the mutex is held.
          session_mutex_.AssertHeld();
          return BuildPipelinesLocked();
        });
      },
      std::move(schedule));
  return OK;
}

// Runs on the pool with session_mutex_ held. The flags that let requests in are set at the very
// end, so after a failure submissions are refused until a later build succeeds.
status_t CameraDeviceSessionHwlImpl::BuildPipelinesLocked() {
  PerfTrace trace(0, "BuildPipelinesLocked");
  LOG(INFO) << "BuildPipelines entered, camera_id: " << camera_id_;
  if (pipelines_.empty()) return Refuse(-ENODEV, "There's no successfully configured pipeline!");
  CameraThermalManager::GetInstance().AwaitService();  // so that the first request knows the state

  const Configuration configuration = GetConfiguration();
  const bool is_high_speed = configuration.overall_operation_mode == StreamConfigurationMode::kConstrainedHighSpeed;
  // The two batch sizes differ for a vendor's batches: one of 4 gives 4 and 1, while high speed at
  // 240 frames a second gives 8 and 8.
  auto requests = std::make_shared<RequestManager>(
      pipelines_,
      RequestManager::Options{
          .partial_result_count = ReadPartialResultCount(*session_manager_->GetSessionCameraCharacteristics()),
          .batch_size = configuration.batch_size,
          .effective_batch_size = is_high_speed ? configuration.batch_size : 1,
          .configure_as_logical = configuration.configure_as_logical,
          .force_crash_on_debug_tags = force_crash_on_debug_tags_,
          .missing_settings = FindMissingSettings(*session_manager_->GetSessionCameraCharacteristics()),
          .camera_power_hal = session_manager_->GetPowerHintProvider(),
      });
  // Before the camera is added, since that starts the graph, whose results need a request manager.
  reporter_.SetRequestManager(std::move(requests));

  const status_t status = ActiveCameraDeviceTracker::GetInstance().AddCamera(
      camera_id_, {.session_manager = session_manager_.get(),
                   .is_logical_camera = is_logical_camera_,
                   .is_front_camera = is_front_camera_,
                   .is_1p_camera_app = configuration.is_first_party,
                   .physical_streams_grouped = configuration.physical_streams_grouped});
  // The tracker has released the graph's resources itself when it refuses, so nothing is undone
  // here.
  if (status != OK) {
    LOG(ERROR) << "Add camera " << camera_id_ << " to ActiveCameraDeviceTracker failed!, errno: " << status;
    return status;
  }
  // The local graph already runs by now, so a refusal has to stop it and give up the place in the
  // tracker.
  if (const Status remote = session_manager_->AwaitRemoteCamera(); !remote.ok()) {
    LOG(ERROR) << "The session's remote camera refuses: " << remote;
    StopAndRemoveCamera();
    return -EINVAL;
  }
  first_request_recorded_ = false;
  pipelines_built_ = true;
  // Makes the first Flush do its work even before a request was injected.
  graph_started_ = true;
  return OK;
}

// Moving the future out means that a single caller gets the result. Later ones get OK, also after
// a failed build, and have to look at pipelines_built_ for themselves.
status_t CameraDeviceSessionHwlImpl::AwaitBuild() {
  std::future<status_t> build;
  {
    // Held only for the move: the build needs the mutex, and waiting with it would never end.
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
  // Appends one entry for each stream, in the order of configuration, to whatever the vector
  // already holds.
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

// A build under way is waited for, a running graph is stopped, and streams that were only
// configured are released. The flags and lists are reset even when stopping fails.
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
  reporter_.ForgetStreams();
  // Without this, vendor_batch_mode would carry over into the next configuration.
  MutexLock state_lock(configuration_mutex_);
  configuration_ = {};
}

// Used for destroyed pipelines, a destroyed session and a refused remote camera. The camera leaves
// the tracker even when the graph would not stop, since RemoveCamera destroys the graph; the first
// error is returned.
status_t CameraDeviceSessionHwlImpl::StopAndRemoveCamera() {
  // Keeps Flush out until the graph is gone. After that graph_started_ is false and Flush has
  // nothing to do.
  MutexLock lock(flush_mutex_);
  AwaitGraphFlush();
  session_manager_->AnnounceFlush();
  reporter_.SetFlushing(true);
  const status_t stopped = WaitAndStopRezazGraphs();
  if (stopped != OK) LOG(ERROR) << "WaitAndStopRezazGraphs() failed!, errno: " << stopped;
  const status_t removed = ActiveCameraDeviceTracker::GetInstance().RemoveCamera(camera_id_);
  if (removed != OK) {
    LOG(ERROR) << "Remove camera " << camera_id_ << " from ActiveCameraDeviceTracker failed!, errno: " << removed;
  }
  reporter_.SetFlushing(false);
  graph_started_ = false;  // the graph is gone, also if it would not stop
  // Last, because the graph could still answer requests until it was destroyed.
  reporter_.GetRequestManager()->AbortAllRequests();
  return stopped != OK ? stopped : removed;
}

status_t CameraDeviceSessionHwlImpl::WaitAndStopRezazGraphs() {
  if (const Status status = session_manager_->StopProcessingGraph(/*flush=*/true); !status.ok()) {
    LOG(ERROR) << "Failed to session_manager->StopProcessingGraph(), " << status;
    return -ENODEV;
  }
  return OK;
}

status_t CameraDeviceSessionHwlImpl::SubmitRequest(zch::HwlPipelineRequest& request) {
  return Submit({&request, 1}, /*is_batch=*/false);
}

status_t CameraDeviceSessionHwlImpl::SubmitRequests(std::vector<zch::HwlPipelineRequest>& requests) {
  // A vector of one is still a batch, so its request is kLast and not kAlone.
  return Submit(requests, /*is_batch=*/true);
}

status_t CameraDeviceSessionHwlImpl::Submit(std::span<zch::HwlPipelineRequest> requests, bool is_batch) {
  constexpr auto kStage = camera_quor::CameraStage::kSubmitRequest;
  auto& telemetry = camera_quor::CameraQuorClient::GetInstance();
  MutexLock lock(session_mutex_);
  // A flush returns while the graph may still be draining, so new requests wait here until that is
  // over.
  AwaitGraphFlush();
  AwaitCameraAddition();
  if (!std::exchange(first_request_recorded_, true)) telemetry.RecordCameraStage(camera_id_, kStage);

  for (size_t i = 0; i < requests.size(); ++i) {
    // Of three requests the first two are kMember and the third is kLast. Members are only stored;
    // the last one sets off the injection.
    const BatchPosition in_batch = i + 1 == requests.size() ? BatchPosition::kLast : BatchPosition::kMember;
    const status_t status = SubmitRequestLocked(requests[i], is_batch ? in_batch : BatchPosition::kAlone);
    if (status == OK) continue;
    if (i > 0) reporter_.GetRequestManager()->AbortUninjectedRequests();  // their batch will never be complete
    telemetry.RecordCameraSoftwareError(camera_id_, kStage);
    return status;
  }
  return OK;
}

status_t CameraDeviceSessionHwlImpl::SubmitRequestLocked(zch::HwlPipelineRequest& request, BatchPosition position) {
  PerfTrace trace(0, "SubmitRequestLocked");
  if (!pipelines_built_) {
    LOG(ERROR) << "request_manager_ is not initialized!";
    return -ENODEV;
  }
  const FrameworkReporter::Route route = {reporter_.GetRequestManager(), request.pipeline_id};
  if (!route.requests->ValidateHwlPipelineRequest(request)) {
    LOG(ERROR) << "ValidateHwlPipelineRequest() failed!";
    LOG(ERROR) << "RequestManager::SubmitRequest() failed!, frame_number: " << request.frame_number
               << ", errno: " << -EINVAL;
    return -EINVAL;
  }

  // All buffers are described before one is injected, so a bad buffer refuses the request with
  // nothing handed to the graph.
  std::vector<FreeImageBuffer> free_buffers;
  for (const auto* buffers : {&request.output_buffers, &request.input_buffers}) {
    for (const zch::StreamBuffer& buffer : *buffers) {
      // With buffer management a request may name a stream without its memory, which is fetched
      // later.
      if (!HasMemory(buffer)) continue;
      StatusOr<FreeImageBuffer> described = reporter_.DescribeBuffer(route, request.frame_number, buffer);
      if (!described.ok()) {
        LOG(ERROR) << "Frame " << request.frame_number << " has a bad buffer for stream " << buffer.stream_id << ": "
                   << described.status();
        return -EINVAL;
      }
      free_buffers.push_back(*std::move(described));
    }
  }
  // With buffer management an empty list is left out; without it the call is made for every
  // request.
  if (!free_buffers.empty() || !buffer_management_enabled_) {
    if (const Status status = session_manager_->InjectFreeImageBuffer(std::move(free_buffers)); !status.ok()) {
      LOG(ERROR) << "Failed to session_manager->InjectFreeImageBuffer(), " << status;
      return -ENODEV;
    }
  }

  // The thermal state is read for each request, so that it can change within a session.
  route.requests->SubmitRequest(request, position, CameraThermalManager::GetInstance().GetCurrentThrottlingState());
  if (position == BatchPosition::kMember) return OK;
  return InjectDueRequests(*route.requests, request.pipeline_id, LatestFailure::kReturned);
}

// Injects whatever the request manager considers due, which may be nothing while a batch is
// filling. Submissions and the end of a repeating request both come here, with session_mutex_
// held.
status_t CameraDeviceSessionHwlImpl::InjectDueRequests(RequestManager& requests, uint32_t pipeline_id,
                                                       LatestFailure latest_failure) {
  // Before, so that a flush frees an injection that waits for room; and after, in case one came in between.
  graph_started_ = true;
  const std::vector<CaptureRequestRecord> due = requests.TakeRequestsToInject(pipeline_id);
  if (const Status status = due.empty() ? OkStatus() : session_manager_->InjectRequest(due); !status.ok()) {
    const uint32_t latest = due.back().frame_number;
    LOG(ERROR) << "Failed to session_manager->InjectRequest(), frame_number: " << latest << ", " << status;
    // A submission tells the framework of this failure by its return value, so the latest frame's
    // result is removed before the aborts below. NotifyRepeatingRequestEnd returns nothing and
    // leaves it to be reported.
    if (latest_failure == LatestFailure::kReturned) requests.RemoveIntermediateResult(latest, pipeline_id);
    for (const CaptureRequestRecord& record : due) requests.AbortRequest(record.frame_number, pipeline_id);
    return -ENODEV;
  }
  requests.OnInjected(due, pipeline_id);
  // Here a running session pauses while its graph is restarted for a camera that joins.
  ActiveCameraDeviceTracker::GetInstance().WaitForCameraAddition();
  graph_started_ = true;
  return OK;
}

// Does not take session_mutex_, because a submission may hold it while it waits for room in the
// graph, and the flush is what frees it.
status_t CameraDeviceSessionHwlImpl::Flush() {
  PerfTrace trace(0, "Flush");
  LOG(INFO) << "Flush entered, camera_id: " << camera_id_;
  MutexLock lock(flush_mutex_);
  // A second flush with no injection or build in between returns here. A true flag also means that
  // a build has set the request manager.
  if (!graph_started_.exchange(false)) return OK;
  const std::shared_ptr<RequestManager> requests = reporter_.GetRequestManager();
  requests->EndVendorBatching();
  FlushGraph(requests);
  requests->AbortIncompleteVendorBatch();
  // If a camera is joining, this tells it that the session has paused, since no submission may
  // follow to do so.
  ActiveCameraDeviceTracker::GetInstance().WaitForCameraAddition();
  return OK;
}

// The graph takes up to four frame times, since it reads out and measures the frames that are under way.
void CameraDeviceSessionHwlImpl::FlushGraph(std::shared_ptr<RequestManager> requests) {
  // At most one flush of the graph runs at a time, and graph_flush_ is the handle of the latest.
  AwaitGraphFlush();
  session_manager_->AnnounceFlush();
  reporter_.SetFlushing(true);
  requests->BeginFlush();
  {
    MutexLock lock(graph_flush_mutex_);
    // On a thread of its own, so that Flush can return when the requests are answered and not when
    // the graph is at rest. The lambda's share keeps the request manager alive until EndFlush.
    graph_flush_ = std::async(std::launch::async, [this, requests] {
      session_manager_->Flush();
      reporter_.SetFlushing(false);
      requests->EndFlush();
    });
  }
  // These follow the start of the flush and not its end, so requests can be answered while the
  // graph still drains.
  requests->AbandonRequestsWithoutBuffers();
  requests->AwaitAnswers();
}

void CameraDeviceSessionHwlImpl::AwaitGraphFlush() const {
  std::shared_future<void> flush;
  {
    // The future is copied so that the wait happens without the mutex. Before the first flush it
    // is invalid and there is nothing to wait for.
    MutexLock lock(graph_flush_mutex_);
    flush = graph_flush_;
  }
  if (flush.valid()) flush.wait();
}

// A vendor's batch may wait for requests that do not come once the repeating request has ended. So
// what has gathered for each pipeline is injected here.
void CameraDeviceSessionHwlImpl::NotifyRepeatingRequestEnd(uint32_t frame_number) {
  session_manager_->NotifyPerformanceAnalyzer(frame_number);
  MutexLock lock(session_mutex_);
  if (!pipelines_built_) return;
  AwaitGraphFlush();
  AwaitCameraAddition();
  const std::shared_ptr<RequestManager> requests = reporter_.GetRequestManager();
  requests->EndVendorBatching();
  if (!graph_started_) return;  // a flush has ended what waited
  // No more requests may come for the batch that has begun.
  for (uint32_t id = 0; id < pipelines_.size(); ++id) InjectDueRequests(*requests, id, LatestFailure::kReported);
}

// A buffer is known by the number of its first file descriptor, which a native handle keeps at the
// start of data. Handles without one cannot be looked up.
void CameraDeviceSessionHwlImpl::RemoveBuffer(buffer_handle_t buffer) {
  if (buffer == nullptr || buffer->numFds < 1) return;
  if (const auto requests = reporter_.GetRequestManager()) requests->AddRemovedBuffer(buffer->data[0]);
  session_manager_->RemoveFrameworkBuffer(buffer->data[0]);
}

}  // namespace rezaz

/*
 * Runs one camera session between the framework and the processing graph. A session is opened
 * first, which creates its thread pool and tells the device. It is then given an observer,
 * configured camera by camera and built into a graph, and after that it takes requests. Requests
 * go in with numeric camera ids translated to CameraId. Results come back through the callbacks of
 * the session context, possibly on other threads, and are passed to observer_ with numeric ids
 * again. Configuration, stream infos and graph are shared through built_, which later steps read
 * without creating what is absent.
 */
#include "rezaz/core/session_manager/camera_device_session_manager_base.h"

#include <algorithm>
#include <chrono>
#include <utility>
#include <variant>

#include "absl/strings/str_join.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/controllers/proxy_camera/proxy_camera_controller.h"
#include "rezaz/controllers/session_observer/session_observer_controller.h"
#include "rezaz/controllers/smart_read_ahead/smart_read_ahead_controller.h"
#include "rezaz/fabric/graph/framework_entry_point.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/fabric/graph/graph_runner.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/memory/quota_allocator.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/utils/experiment_flag.h"
#include "rezaz/utils/internal_stream_manager/internal_stream_manager.h"

namespace rezaz {
namespace {

constexpr Property<bool> kTraceContestedLocks{"vendor.camera.debug.perf_trace_contested_locks", false,
                                              "traces show who waits for a lock"};
constexpr Property<int32_t> kTraceLevel{"vendor.camera.debug.perf_trace_level", 5,
                                        "how much traces show, more with each level; unset: 5, on user builds 0"};
constexpr Property<bool> kRequestLog{"vendor.camera.debug.enable_request_logging", false,
                                     "logs each request, and when its shutter, metadata and pictures are sent"};
constexpr Property<int32_t> kStreamBufferPrefetchSize{
    "vendor.camera.debug.stream_buffer_prefetch_size", 0,
    "buffers of each stream that the framework hands out ahead; 0: as the experiment of that name says, or 1"};

// The bound applies to opening and to closing. Running over it ends the process in AwaitDevice
// instead of returning an error.
constexpr auto kDeviceAnswerTimeout = std::chrono::seconds(3);
constexpr uint32_t kCameraModeTracePeriod = 100;  // requests; a trace that begins late shows the mode, too

// They are the process's; each session that opens picks up what was changed meanwhile.
void RefreshTraceSettings() {
  constexpr int32_t kDebugBuildLevel = 5;
  InternalNativeScopedTrace::Init(/*force_on=*/false);
  InternalWrapperScopedTrace::Init(/*force_on=*/false);
  PerfTrace::SetTraceContestedLocks(kTraceContestedLocks.Get());
  const bool is_user_build = SystemProperties::GetInstance().Get("ro.build.type", "") == "user";
  // Find tells an unset property from a set one, which Get with its default of 5 could not. Unset
  // gives 0 on a user build and 5 elsewhere, while a property set to 3 gives 3 on both.
  PerfTrace::SetLevel(kTraceLevel.Find().value_or(is_user_build ? 0 : kDebugBuildLevel));
}

// Returns a reference into the caller's vector, so it holds until that vector grows. An id that is
// absent ends the process; id_name serves only to word that message.
HalStreamInfo& FindHalStream(std::vector<HalStreamInfo>& hal_stream_infos, int32_t id, std::string_view id_name) {
  const auto it = std::ranges::find(hal_stream_infos, id, &HalStreamInfo::id);
  CHECK(it != hal_stream_infos.end()) << id_name << id << " not found in hal_stream_infos";
  return *it;
}

// Looks up without inserting, so an absent key leaves the map as it was and yields the given
// fallback.
template <typename Map>
typename Map::mapped_type ValueOr(const Map& map, const typename Map::key_type& key, typename Map::mapped_type other) {
  const auto found = map.find(key);
  return found == map.end() ? other : found->second;
}

// An UltraHDR photo is converted from HLG codes. The application's own tone curve would take the place of HLG's.
std::shared_ptr<const CameraMetadata> WithoutOwnToneCurve(const std::shared_ptr<const CameraMetadata>& settings) {
  // Null settings, and settings without a tone map mode or with another mode, are handed back as
  // the same pointer, so that the copy below is made just for requests that bring their own curve.
  if (settings == nullptr || settings->GetFirst<uint8_t>(ANDROID_TONEMAP_MODE) != ANDROID_TONEMAP_MODE_CONTRAST_CURVE) {
    return settings;
  }
  // The metadata is const and still shared with the request record of the caller, so the mode is
  // changed in a copy.
  auto copy = std::make_shared<CameraMetadataImplementation>(settings->GetEntryCount());
  CHECK_EQ(CopyAllMetadata(*settings, copy.get()), OkStatus());
  // Just the mode is replaced. Curve entries stay in the copy, but they apply only in the contrast
  // curve mode.
  UpdateMetadataOrDie(ANDROID_TONEMAP_MODE, uint8_t{ANDROID_TONEMAP_MODE_FAST}, copy.get());
  return copy;
}

// Null settings, a missing tag and a first value of 0 all mean no profiling.
bool RequestsProfiling(const CameraMetadata* settings) {
  if (settings == nullptr) return false;
  const auto entry = settings->GetEntryData<uint8_t>(rezaz_vendor_tags::kDynamicProfiling);
  return !entry.empty() && entry[0] != 0;
}

}  // namespace

// Collects what the constructor needs, so that a missing controller shows up as a status before a
// session object exists. Model data, thread pool and graph cache are required, and the first one
// missing ends the search with its error. The power controller is optional.
StatusOr<SessionControllers> CameraDeviceSessionManagerBase::FindControllers(const DeviceContext* device_context) {
  CHECK_NE(device_context, nullptr);
  SessionControllers found;
  ASSIGN_OR_RETURN(found.model_data, device_context->GetController<ModelSpecificDataController>(),
                   "Failed to get ModelSpecificDataController!");
  ASSIGN_OR_RETURN(found.thread_pool, device_context->GetController<ThreadPoolController>(),
                   "Failed to get ThreadPoolController!");
  // A failed lookup becomes null instead of an error. The uses of power_hal in the methods below
  // test for null first, and new ones must do so too.
  found.power_hal = device_context->GetController<PowerHalController>().value_or(nullptr);
  if (found.power_hal == nullptr) LOG(INFO) << "Failed to get PowerHalController! The session gives no power hints.";
  ASSIGN_OR_RETURN(found.graph_cache, device_context->GetController<GraphCachedDataController>(),
                   "Failed to get GraphCachedDataController!");
  return found;
}

// Stores what it is given and leaves the steps that can fail to OpenCaptureSession. Members are
// initialised in the order of their declaration, so graph_ and queries_ must be declared after the
// members that they are built from, such as device_context_, controllers_ and
// camera_characteristics_. With persistent threads session_id_ is empty, so the pool is keyed by
// the camera alone; otherwise the address of this object makes the key the session's own.
CameraDeviceSessionManagerBase::CameraDeviceSessionManagerBase(SessionSetup setup, SessionControllers controllers)
    : camera_id_(setup.camera_id),
      device_context_(std::move(setup.device_context)),
      controllers_(std::move(controllers)),
      preferred_frequency_provider_(std::move(setup.preferred_frequency_provider)),
      graph_(*this, *device_context_, controllers_),
      camera_characteristics_(std::move(setup.camera_characteristics)),
      queries_(*controllers_.model_data, camera_id_, camera_characteristics_, android::base::ERROR),
      device_state_getter_(std::move(setup.device_state_getter)),
      is_sole_session_(setup.is_sole_session),
      log_requests_(kRequestLog.Get()),
      session_id_(controllers_.thread_pool->persist_threads()
                      ? std::nullopt
                      : std::optional<uint64_t>(reinterpret_cast<uintptr_t>(this))) {}

// Does the part of the setup that can fail. The power controller and the thread pool are engaged
// before the device has answered, so the destructor undoes these two even if this method returns
// an error.
Status CameraDeviceSessionManagerBase::OpenCaptureSession() {
  PerfTrace trace(0, "CameraDeviceSessionManagerBase::CameraDeviceSessionManagerBase");
  if (const auto observer = FindController<SessionObserverController>()) observer->OnSessionOpen();
  if (const auto read_ahead = FindController<SmartReadAheadController>()) read_ahead->Wakeup(/*update_entries=*/false);
  const CameraMetadata* characteristics = GetSessionCameraCharacteristics();
  CHECK(characteristics != nullptr);
  if (controllers_.power_hal)
    controllers_.power_hal->OnCameraOpen(/*no_relaunch_boost=*/IsFrontFacing(*characteristics));

  // Must come before GetThreadPool, which looks the pool up by the same pair of camera id and
  // session id.
  controllers_.thread_pool->CreateThreadPool(camera_id_, session_id_);
  const StatusOr<ThreadPool*> thread_pool = GetThreadPool();
  CHECK(thread_pool.ok()) << thread_pool.status();
  // The device state is read here on the calling thread, while the notification itself runs in the
  // pool. The task uses this object, which is why AwaitDevice has to be reached before the method
  // returns.
  std::future<Status> answer = (*thread_pool)->Schedule([this, device_state = GetSessionOpenArgument()] {
    return device_context_->NotifyCaptureSessionOpen(camera_id_, device_state);
  });
  // Done between scheduling and waiting, so that it overlaps with the work of the device instead
  // of adding to the opening time.
  RefreshTraceSettings();
  RETURN_IF_ERROR(AwaitDevice(std::move(answer), "NotifyCaptureSessionOpen",
                              "android.hardware.camera.notify-capture-session-open-timeout"));

  // Set only after the device has accepted the session. The destructor reads it to decide whether
  // to notify the device of a close and whether to take back the count of active sessions that is
  // raised just below.
  is_open_ = true;
  LOG(INFO) << "CameraDeviceSessionManager for camera id(" << CameraIdToString(camera_id_) << ") is created.";
  if (controllers_.power_hal) controllers_.power_hal->IncrementActiveSessions();
  return OkStatus();
}

// Takes the session down in a fixed order: the graph first, then power modes, the device's close
// notification, and the thread pool last, because the close task still runs in that pool. It also
// has to cope with a session whose opening failed, hence the tests of is_open_.
CameraDeviceSessionManagerBase::~CameraDeviceSessionManagerBase() {
  PerfTrace trace(0, "~CameraDeviceSessionManagerBase");
  // A running graph would report to this object, and its workers would keep the closing task from the pool.
  CameraDeviceSessionManagerBase::ReleaseGraphResources();
  if (controllers_.power_hal) {
    // Matches the increment at the end of a successful opening. Without the test, a failed opening
    // would lower the count on behalf of another session.
    if (is_open_) controllers_.power_hal->DecrementActiveSessions();
    // Of sessions that end at once, each may have left the modes to the other.
    if (controllers_.power_hal->GetActiveSessions() == 0) controllers_.power_hal->UnsetPowerStreamingMode();
    // Not tied to is_open_, since OnCameraOpen is called before the device's answer is known.
    controllers_.power_hal->OnSessionClose();
  }
  if (is_open_) {
    const StatusOr<ThreadPool*> thread_pool = CameraDeviceSessionManagerBase::GetThreadPool();
    CHECK(thread_pool.ok()) << thread_pool.status();
    // The task captures this object, so the destructor waits for it here. An error can no longer
    // be returned to anyone and is logged; a timeout still ends the process.
    const Status closed =
        AwaitDevice((*thread_pool)->Schedule([this] { return device_context_->NotifyCaptureSessionClose(camera_id_); }),
                    "NotifyCaptureSessionClose", "android.hardware.camera.notify-capture-session-close-timeout");
    if (!closed.ok()) LOG(ERROR) << closed;
  }
  graph_.AwaitFrameworkFlush();
  if (const auto observer = FindController<SessionObserverController>()) observer->OnSessionClose();
  // Uses the same key pair as CreateThreadPool and runs for a failed opening as well, because the
  // pool is created before the device answers.
  controllers_.thread_pool->ReleaseThreadPool(camera_id_, session_id_);
}

// Waits for a task of the device with three outcomes: the process ends if the time runs out, a
// proxy camera gets OK whatever the answer was, and other cameras get the answer with the
// operation and camera named in the error.
Status CameraDeviceSessionManagerBase::AwaitDevice(std::future<Status> answer, std::string_view operation,
                                                   std::string_view timeout_trigger) const {
  if (answer.wait_for(kDeviceAnswerTimeout) != std::future_status::ready) {
    // Has to precede the fatal log, which does not return.
    CameraPerfettoDataSource::ActivateTraceTrigger(timeout_trigger);
    LOG(FATAL) << "Timed out on " << operation;
  }
  // The device has no drivers for a remote camera.
  if (camera_id_.GetProxyCameraId().has_value()) return OkStatus();
  return StatusBuilder(answer.get()) << operation << " failed for camera id(" << CameraIdToString(camera_id_) << ")";
}

// The result callbacks use observer_ without testing it, so this must be called before the first
// request is injected. Both checks come before any assignment, so a rejected call leaves an
// earlier observer in place. A null buffer_provider is not rejected but passed on.
Status CameraDeviceSessionManagerBase::SetObserver(FrameDoneObserver* observer, GrallocProxy* gralloc_proxy,
                                                   StreamBufferProvider* buffer_provider) {
  if (observer == nullptr) return InvalidArgumentError("observer is nullptr");
  if (gralloc_proxy == nullptr) return InvalidArgumentError("allocator is nullptr");
  observer_ = observer;
  graph_.SetFramework(gralloc_proxy, buffer_provider);
  return OkStatus();
}

const CameraMetadata* CameraDeviceSessionManagerBase::GetSessionCameraCharacteristics() const {
  return queries_.GetCharacteristics(camera_id_);
}

std::vector<uint32_t> CameraDeviceSessionManagerBase::GetPhysicalCameraIds() const {
  return queries_.GetPhysicalCameraIds();
}

const CameraMetadata* CameraDeviceSessionManagerBase::GetPhysicalCameraCharacteristics(
    uint32_t physical_camera_id) const {
  return queries_.GetPhysicalCameraCharacteristics(physical_camera_id);
}

bool CameraDeviceSessionManagerBase::ArePhysicalCamerasCompatible(uint32_t first, uint32_t second) const {
  return queries_.ArePhysicalCamerasCompatible(first, second);
}

std::unique_ptr<CameraMetadata> CameraDeviceSessionManagerBase::ConstructDefaultRequestSettings(
    RequestTemplate type) const {
  return queries_.ConstructDefaultRequestSettings(type);
}

// The position and lens type getters build on this. Whatever made the lookup fail, the caller sees
// an invalid argument error that names the id.
StatusOr<ModuleSpec> CameraDeviceSessionManagerBase::GetModuleSpec(uint32_t camera_id) const {
  const StatusOr<CameraId> camera = controllers_.model_data->GetCameraIdFromZchCameraId(camera_id);
  if (!camera.ok()) return InvalidArgumentErrorBuilder() << "Unknown camera Id(" << camera_id << ") to the session!";
  return camera->GetModuleSpec();
}

StatusOr<CameraPosition> CameraDeviceSessionManagerBase::GetCameraPosition(uint32_t camera_id) const {
  ASSIGN_OR_RETURN(const ModuleSpec module, GetModuleSpec(camera_id));
  return module.position;
}

StatusOr<LensType> CameraDeviceSessionManagerBase::GetCameraLensType(uint32_t camera_id) const {
  ASSIGN_OR_RETURN(const ModuleSpec module, GetModuleSpec(camera_id));
  return module.lens_type;
}

// Yields the setting combinations that the model data lists as unsupported for the session's
// camera, or null if that lookup fails. Callers must test the pointer.
const std::vector<std::shared_ptr<const SessionSettingCombination>>*
CameraDeviceSessionManagerBase::FindModelCameraRecord() const {
  return controllers_.model_data->FindUnsupportedSettings(camera_id_).value_or(nullptr);
}

// Accepts ids that the graph uses internally as well as physical ones. Before PrepareConfiguration
// has made the id map, or if the map has no entry, the id is taken as it is.
uint32_t CameraDeviceSessionManagerBase::GetPartialResultCount(const CameraId& camera_id) const {
  const CameraId camera =
      built_.internal_camera_id_map == nullptr
          ? camera_id
          : built_.internal_camera_id_map->InternalToPhysicalCameraId(camera_id, std::nullopt).value_or(camera_id);
  // Cameras of the session come first; any other camera is looked for among those that
  // RegisterProxyCameraCharacteristics added. The camera must be in one of the two maps.
  const CharacteristicsMap& cameras =
      camera_characteristics_.contains(camera) ? camera_characteristics_ : proxy_camera_characteristics_;
  const auto count = At(cameras, camera)->GetEntryData<int32_t>(ANDROID_REQUEST_PARTIAL_RESULT_COUNT);
  // The tag is optional in the characteristics. Without it the result comes in one piece, so the
  // count is 1.
  return count.empty() ? 1 : count[0];
}

// For callers that cannot do without the controller: its absence ends the process.
// GetMaxConcurrentCameraDevices looks it up through FindController instead and falls back to one
// device.
std::shared_ptr<MulticamController> CameraDeviceSessionManagerBase::GetMulticamController() const {
  const auto controller = device_context_->GetController<MulticamController>();
  CHECK(controller.ok()) << "Multicam controller not found";
  return *controller;
}

// Stores nothing here: it asks the controller which cameras take part in a change of the field of
// view with these streams, and returns that set.
absl::flat_hash_set<CameraId> CameraDeviceSessionManagerBase::ConfigureMulticamController(
    const CameraMetadata* session_params, const std::vector<HwlStreamInfo>& streams) {
  return GetMulticamController()->GetFovTransitionParticipants(camera_id_, session_params, streams,
                                                               built_.internal_camera_id_map);
}

uint32_t CameraDeviceSessionManagerBase::GetMaxConcurrentCameraDevices() const {
  if (const auto controller = FindController<MulticamController>()) return controller->GetMaxActiveSensorCount();
  LOG(WARNING) << "Multicam controller not found! Maximum active concurrent camera devices is 1.";
  return 1;
}

StatusOr<ThreadPool*> CameraDeviceSessionManagerBase::GetThreadPool() const {
  return controllers_.thread_pool->GetThreadPool(camera_id_, session_id_);
}

// A property of 1 or more wins. Anything lower, including the default 0 and negative values,
// leaves the choice to the experiment, whose own default is 1. A property of 3 gives 3, while -2
// gives the experiment's value.
int32_t CameraDeviceSessionManagerBase::GetStreamBufferPrefetchSize() const {
  const int32_t size = kStreamBufferPrefetchSize.Get();
  return size >= 1 ? size : ExperimentFlag("stream_buffer_prefetch_size", 1).GetIntValue();
}

std::shared_ptr<CameraPowerHal> CameraDeviceSessionManagerBase::GetPowerHintProvider() const {
  return controllers_.power_hal ? controllers_.power_hal->GetPowerHal() : nullptr;
}

void CameraDeviceSessionManagerBase::SetPowerHintFlag(bool fixed_frame_rate) {
  if (controllers_.power_hal) controllers_.power_hal->SetFixedFpsCondition(fixed_frame_rate);
}

// Tells whether streams may still be added. AddCameraStreamConfiguration does not ask this itself,
// so the caller must do so first.
Status CameraDeviceSessionManagerBase::CheckConfigurable() const {
  return built_.graph == nullptr ? OkStatus() : AlreadyExistsError("The graph has already been built!");
}

// Creates just what is absent, so it can be called again for the next camera without losing the
// streams already added. It must run before AddCameraStreamConfiguration, which uses the graph
// configuration without a null test.
void CameraDeviceSessionManagerBase::PrepareConfiguration() {
  if (built_.graph_configuration == nullptr) built_.graph_configuration = std::make_shared<GraphConfiguration>();
  if (built_.internal_stream_manager == nullptr)
    built_.internal_stream_manager = std::make_shared<InternalStreamManager>();
  if (built_.internal_camera_id_map == nullptr) built_.internal_camera_id_map = std::make_shared<InternalCameraIdMap>();
}

Status CameraDeviceSessionManagerBase::AddCameraStreamConfiguration(uint32_t camera_id,
                                                                    const ConfigurationParams& params,
                                                                    std::vector<HwlStreamInfo>& streams,
                                                                    bool configured_for_logical_camera) {
  ASSIGN_OR_RETURN(const CameraId camera, controllers_.model_data->GetCameraIdFromZchCameraId(camera_id));
  // Must come before AddStreams: this call rewrites the data spaces inside streams, and the graph
  // configuration has to receive the final ones.
  const std::vector<HalStreamInfo> infos = BuildHalStreamInfos(params.session_params.get(), streams);
  RETURN_IF_ERROR(built_.graph_configuration->AddStreams(camera, streams))
      << "Error adding stream to graph configuration";

  // A target that cannot be registered costs a warning and not the configuration; the session then
  // goes on without the proxy camera.
  if (const auto target =
          GetRemappingTarget(params.session_params.get(), camera_id_.GetVorivuCameraHalIdDeprecated())) {
    const Status status = RegisterProxyCameraCharacteristics(*target);
    if (!status.ok()) LOG(WARNING) << "Error initializing camera id remapping " << status;
  }
  if (params.session_params != nullptr) {
    RETURN_IF_ERROR(built_.graph_configuration->SetSessionParams(camera, params.session_params))
        << "Error adding session params to graph configuration";
  }
  RETURN_IF_ERROR(built_.graph_configuration->SetStreamConfigurationMode(camera, params.operation_mode))
      << "Error adding stream configuration mode to graph configuration";
  // These two flags belong to the configuration as a whole and not to a camera. If several cameras
  // are added, the values of the last call stay.
  built_.graph_configuration->physical_streams_grouped = params.physical_streams_grouped;
  built_.graph_configuration->configured_for_logical_camera = configured_for_logical_camera;

  // Comes last, so that an error in a step above leaves the stream infos unchanged. A second call
  // for the same camera appends to its infos and does not replace them.
  std::ranges::copy(infos, std::back_inserter(built_.hal_stream_info_map[camera]));
  return OkStatus();
}

// Settles the colour space of each stream in place, then derives the stream infos from the result.
// A P3 preview and a JPEG without video keep P3, and P3 is also noted on the YCBCR_420_888
// buffers. If one stream is for video, the P3 streams are settled again without the session
// parameters and no override is made.
std::vector<HalStreamInfo> CameraDeviceSessionManagerBase::BuildHalStreamInfos(
    const CameraMetadata* session_params, std::vector<HwlStreamInfo>& streams) const {
  const ModelSpecificDataController& model_data = *controllers_.model_data;
  // All pictures of a frame have the colours of the preview. Those of a wide one would make the video beside it pale.
  const bool records = std::ranges::any_of(streams, [](const HwlStreamInfo& stream) {
    // Looked up over all streams before the loop, because the video stream may come after the
    // preview in the list. Either the encoder usage or the use case is enough.
    return (stream.usage & kUsageVideoEncoder) != 0 || stream.use_case == rezaz_api::StreamUseCase::kVideoRecord;
  });
  std::optional<DataSpace> wide_colors;
  for (HwlStreamInfo& stream : streams) {
    model_data.UpdateStreamColorSpace(camera_id_, &stream, session_params);
    const auto* const color_space = std::get_if<rezaz_api::ColorSpace>(&stream.data_space);
    if (color_space == nullptr || color_space->standard != rezaz_api::ColorSpace::Standard::kDciP3) continue;
    if (records) {
      // Null parameters take the application's wish for wide colours out of the decision.
      model_data.UpdateStreamColorSpace(camera_id_, &stream, /*session_params=*/nullptr);
    } else {
      // If several streams are P3, the last one's data space is used for the override below.
      wide_colors = stream.data_space;
    }
  }
  // Has to follow the loop, since it reads the data spaces that the loop has settled.
  std::vector<HalStreamInfo> infos =
      DeriveHalStreamInfos(streams, GetFrameRateRange(session_params), model_data.UsesVideoFormatVariants());
  // Whoever makes a JPEG of a buffer later learns its colours from it.
  for (HalStreamInfo& info : infos) {
    if (wide_colors && info.override_format == HalPixelFormat::YCBCR_420_888) info.override_data_space = *wide_colors;
  }
  return infos;
}

// Yields a camera only if proxy cameras are enabled and the session names a camera other than its
// own. For camera 0, a tag value of 5 gives 5 and a value of 0 gives nothing. Without the tag the
// comparison is false and the empty target itself is returned.
std::optional<uint32_t> CameraDeviceSessionManagerBase::GetRemappingTarget(const CameraMetadata* session_params,
                                                                           uint32_t camera_id) {
  if (!AreProxyCamerasEnabled()) return std::nullopt;
  const std::optional<uint32_t> target = GetGlimwickTagValue(session_params);
  return target == camera_id ? std::nullopt : target;
}

// Needs the graph configuration from PrepareConfiguration. Both lookups come before any change, so
// a failure leaves no trace.
Status CameraDeviceSessionManagerBase::RegisterProxyCameraCharacteristics(uint32_t proxy_camera_id) {
  ASSIGN_OR_RETURN(const CameraId camera, controllers_.model_data->GetCameraIdFromProxyCameraId(proxy_camera_id));
  ASSIGN_OR_RETURN(auto characteristics, BuildStaticCameraMetadata(*camera.GetCameraCharacteristics()));
  // An entry that is already there is kept, so pointers to its metadata are not invalidated by
  // registering the same camera again.
  proxy_camera_characteristics_.try_emplace(camera, std::move(characteristics));
  built_.graph_configuration->proxy_camera = camera;
  return OkStatus();
}

// Answers with null and a log entry for an id that is unknown or has no streams. The pointer leads
// to the stored infos themselves, so later updates by the graph show through it.
const std::vector<HalStreamInfo>* CameraDeviceSessionManagerBase::GetHalStreamInfoMap(uint32_t camera_id) const {
  const StatusOr<CameraId> camera = controllers_.model_data->GetCameraIdFromZchCameraId(camera_id);
  if (!camera.ok()) {
    LOG(ERROR) << camera.status();
    return nullptr;
  }
  if (const auto infos = built_.hal_stream_info_map.find(*camera); infos != built_.hal_stream_info_map.end())
    return &infos->second;
  LOG(ERROR) << "Couldn't get hal stream info map matching to " << CameraIdToString(*camera);
  return nullptr;
}

// For internal use, where a camera without infos is a programming error: it ends the process,
// unlike GetHalStreamInfoMap.
std::vector<HalStreamInfo>& CameraDeviceSessionManagerBase::GetHalStreamInfos(const CameraId& camera_id) {
  const auto iter = built_.hal_stream_info_map.find(camera_id);
  CHECK(iter != built_.hal_stream_info_map.end()) << CameraIdToString(camera_id);
  return iter->second;
}

// Pairs each stream of the logical camera with the id that it has within the given camera. If
// stream 3 is mapped to 12 there, the pair is stream 3 with 12; if it is not mapped, it is stream
// 3 with 3. Without a logical configuration the list is empty. The pointers lead into the stored
// infos and must not be kept while streams are being added.
std::vector<std::pair<HalStreamInfo*, int32_t>> CameraDeviceSessionManagerBase::GetLogicalStreamsServedBy(
    const CameraId& camera_id) {
  std::vector<std::pair<HalStreamInfo*, int32_t>> streams;
  if (!built_.graph_configuration->configured_for_logical_camera) return streams;
  for (HalStreamInfo& stream : GetHalStreamInfos(camera_id_)) {
    streams.emplace_back(&stream,
                         built_.internal_stream_manager->FindInternalStream(stream.id, camera_id).value_or(stream.id));
  }
  return streams;
}

// Sets the counts on the camera's own streams, then raises those of the logical streams that it
// serves. The mutex is shared with the other two update methods, because each reads and rewrites
// the same infos.
void CameraDeviceSessionManagerBase::UpdateHalMaxBuffers(
    const CameraId& camera_id, const absl::flat_hash_map<int32_t, int32_t>& stream_max_buffer_map) {
  MutexLock lock(stream_report_mutex_);
  for (HalStreamInfo& stream : GetHalStreamInfos(camera_id)) {
    const auto itr = stream_max_buffer_map.find(stream.id);
    const bool is_input = (stream.consumer_usage & kUsageCameraInput) != 0;
    if (is_input && itr == stream_max_buffer_map.end()) continue;  // a graph with a remote camera has none
    // Apart from an input stream, each stream of the camera must be in the report. A missing one
    // ends the process, since the framework would be told a count that nobody has set.
    CHECK(itr != stream_max_buffer_map.end()) << "UpdateHalMaxBuffers failed for stream " << stream.id;
    stream.max_buffers = itr->second;
  }
  for (const auto& [stream, id] : GetLogicalStreamsServedBy(camera_id)) {
    // The largest count wins, so the order in which cameras report does not matter: 4 then 6 gives
    // 6, and so does 6 then 4. A stream that the report does not mention falls back to its present
    // count and stays as it is.
    stream->max_buffers = std::max(stream->max_buffers, ValueOr(stream_max_buffer_map, id, stream->max_buffers));
  }
}

// Bits are only added, so reports of several cameras can arrive in any order. In contrast to the
// buffer counts, a stream may be missing from the report: it adds 0.
void CameraDeviceSessionManagerBase::UpdateHalStreamUsage(const CameraId& camera_id,
                                                          const absl::flat_hash_map<int32_t, uint64_t>& usage_to_add) {
  MutexLock lock(stream_report_mutex_);
  for (HalStreamInfo& stream : GetHalStreamInfos(camera_id))
    stream.producer_usage |= ValueOr(usage_to_add, stream.id, 0);
  for (const auto& [stream, id] : GetLogicalStreamsServedBy(camera_id))
    stream->producer_usage |= ValueOr(usage_to_add, id, 0);
}

// Keeps three places in step: the info of the camera's stream, the graph configuration and, for a
// logical camera, the info of the framework stream behind it. A stream id that is not found ends
// the process.
void CameraDeviceSessionManagerBase::UpdateHalPixelFormat(const CameraId& camera_id, int32_t stream_id,
                                                          HalPixelFormat format) {
  MutexLock lock(stream_report_mutex_);
  HalStreamInfo& stream = FindHalStream(GetHalStreamInfos(camera_id), stream_id, "stream_id: ");
  if (stream.override_format != format) {
    LOG(INFO) << "Updating HalPixelFormat from " << FormatToString(stream.override_format) << " to "
              << FormatToString(format) << " for " << CameraIdToString(camera_id) << "("
              << camera_id.GetVorivuCameraHalIdDeprecated() << "), stream_id: " << stream_id;
    SetOverrideFormat(format, stream);
    // Updated together with the info above, since the graph is built from this configuration while
    // the framework is told the info.
    CHECK(built_.graph_configuration->UpdateStreamFormat(stream_id, format).ok());
  }
  if (!built_.graph_configuration->configured_for_logical_camera) return;

  // The result is used as the framework's id of the stream. A stream without a mapping has the
  // same id on both sides.
  const int32_t framework_id = built_.internal_stream_manager->GetInternalStream(stream_id).value_or(stream_id);
  HalStreamInfo& logical_stream = FindHalStream(GetHalStreamInfos(camera_id_), framework_id, "framework_stream_id: ");
  // Tested apart from the first format, because another camera serving the same framework stream
  // may already have changed it.
  if (logical_stream.override_format != format) SetOverrideFormat(format, logical_stream);
}

void CameraDeviceSessionManagerBase::LimitStreamInflightRequests(const absl::flat_hash_map<int32_t, uint32_t>& limits) {
  for (const auto& [stream_id, limit] : limits) {
    LOG(INFO) << "Stream " << stream_id << " limited to " << limit << " inflight requests";
    built_.inflight_limits->LimitStream(stream_id, limit);
  }
}

void CameraDeviceSessionManagerBase::LimitFrontendInflightRequests(const CameraId& camera_id, uint32_t limit) {
  LOG(INFO) << CameraIdToString(camera_id) << " frontend limited to " << limit << " inflight requests";
  built_.inflight_limits->LimitFrontend(camera_id, limit);
}

// A recorded limit of 0 is returned as 0 and is not mistaken for a missing one. Neither this
// getter nor the next takes a mutex of this class, so workers can ask while a caller is blocked in
// InjectRequest.
uint32_t CameraDeviceSessionManagerBase::GetStreamInflightLimit(int32_t stream_id) const {
  return built_.inflight_limits->FindForStream(stream_id).value_or(kNoInflightLimit);
}

uint32_t CameraDeviceSessionManagerBase::GetFrontendInflightLimit(const CameraId& camera_id) const {
  return built_.inflight_limits->FindForFrontend(camera_id).value_or(kNoInflightLimit);
}

// The callback holds the graph's name by reference, so it must not be kept beyond this call.
Status CameraDeviceSessionManagerBase::BuildGraph(const std::string& requested_graph) {
  return graph_.Build([&] { return InitProcessingGraph(requested_graph); });
}

std::shared_ptr<Allocator> CameraDeviceSessionManagerBase::GetGraphAllocator() const { return built_.allocators.graph; }

// Injects a batch as a whole or not at all as far as translation goes. An empty batch ends the
// process, while a missing graph is returned as an error.
Status CameraDeviceSessionManagerBase::InjectRequest(const std::vector<CaptureRequestRecord>& params) {
  CHECK(!params.empty());
  if (built_.graph == nullptr) return FailedPreconditionError("Graph is uninitialized");

  std::vector<GraphRequestParam> requests;
  requests.reserve(params.size());
  for (const CaptureRequestRecord& record : params) {
    // The records are all translated before anything is injected, so one with an unknown camera
    // rejects the batch while the graph is still untouched.
    ASSIGN_OR_RETURN(requests.emplace_back(), ToGraphRequest(record));
  }
  RETURN_IF_ERROR(built_.graph->GetRequestInjector()->InjectRequest(std::move(requests)));

  if (built_.processing_profiler != nullptr) {
    // The first request decides for the whole batch. If it has null settings, profiling is
    // switched off.
    const bool enabled = RequestsProfiling(params.front().settings.get());
    LOG(VERBOSE) << "Dynamic Profiling: " << enabled << " in frame_number: " << params.front().frame_number;
    built_.processing_profiler->SetEnabled(enabled);
  }
  // Reached only if the injection succeeded, and called once for each batch, however many requests
  // that holds.
  built_.graph_runner->RecordRequestInjection();
  return OkStatus();
}

// True if one of the requested streams of this camera is to hold JPEG_R data. A camera without
// stream infos gives false.
bool CameraDeviceSessionManagerBase::RequestsUltraHdrPhoto(const CameraId& camera,
                                                           const absl::flat_hash_set<int32_t>& stream_ids) const {
  const auto infos = built_.hal_stream_info_map.find(camera);
  return infos != built_.hal_stream_info_map.end() &&
         std::ranges::any_of(infos->second, [&](const HalStreamInfo& stream) {
           return stream.override_data_space == DataSpace(rezaz_api::CustomDataSpace::kJpegR) &&
                  stream_ids.contains(stream.id);
         });
}

// Translates one record without changing it or the session, so InjectRequest can drop the result
// if a later record fails.
StatusOr<GraphRequestParam> CameraDeviceSessionManagerBase::ToGraphRequest(const CaptureRequestRecord& request) const {
  const ModelSpecificDataController& model_data = *controllers_.model_data;
  ASSIGN_OR_RETURN(const CameraId camera, model_data.GetCameraIdFromZchCameraId(request.camera_id));
  if (log_requests_) {
    LOG(INFO) << "Injecting request for camera: " << CameraIdToString(camera)
              << ", request id: " << request.frame_number << ", requested streams: ["
              << absl::StrJoin(request.output_stream_ids, ", ") << "]";
  }
  if (request.frame_number % kCameraModeTracePeriod == 0)
    SetTraceCounter("camera_mode_enum", graph_.analyzer_camera_mode());
  // The session's own camera is accepted even if no streams were added under its id. Others must
  // be part of the graph configuration.
  if (camera != camera_id_ && !built_.graph_configuration->camera_ids().contains(camera)) {
    return InvalidArgumentErrorBuilder() << "Unknown camera ID(" << CameraIdToString(camera) << ")!";
  }

  GraphRequestParam param = {.frame_number = request.frame_number,
                             .physical_camera_id = camera,
                             .requested_output_streams = request.output_stream_ids,
                             .requested_input_streams = request.input_stream_ids,
                             .request_settings = request.settings,
                             .throttling_state = request.throttling_state,
                             .removed_buffer_fds = request.removed_buffer_fds};
  for (const auto& [physical_id, settings] : request.physical_settings) {
    ASSIGN_OR_RETURN(const CameraId physical, model_data.GetCameraIdFromZchCameraId(physical_id));
    param.physical_camera_settings[physical] = settings;
  }
  if (RequestsUltraHdrPhoto(camera, request.output_stream_ids)) {
    // Replaces pointers in param, so the settings in the caller's record keep their curve. The
    // settings of the physical cameras need the same treatment, since each can carry a tone curve
    // of its own.
    param.request_settings = WithoutOwnToneCurve(param.request_settings);
    for (auto& [physical, settings] : param.physical_camera_settings) settings = WithoutOwnToneCurve(settings);
  }
  return param;
}

// Injects the buffers one at a time. Unlike with InjectRequest, an unknown stream or a failure in
// the middle leaves the earlier buffers injected.
Status CameraDeviceSessionManagerBase::InjectFreeImageBuffer(std::vector<FreeImageBuffer> buffers) {
  if (built_.graph == nullptr) return FailedPreconditionError("Graph is uninitialized");
  graph_.AwaitFrameworkFlush();
  for (FreeImageBuffer& buffer : buffers) {
    // Copied before the buffer is moved: in the call below, number and buffer are arguments whose
    // order of evaluation is not specified.
    const uint32_t frame_number = buffer.frame_number;
    if (log_requests_) {
      LOG(INFO) << "Injecting 1 free image buffer for stream id: " << buffer.stream_id
                << ", request id: " << frame_number;
    }
    // The graph of a logical camera knows the framework's streams by other ids.
    if (!built_.graph_configuration->configured_for_logical_camera &&
        !built_.graph_configuration->HasStream(buffer.stream_id)) {
      return InvalidArgumentErrorBuilder() << "Unknown stream ID(" << buffer.stream_id << ")!";
    }
    RETURN_IF_ERROR(built_.graph->GetRequestInjector()->InjectFreeImageBuffer(frame_number, std::move(buffer)));
  }
  return OkStatus();
}

// Passes a drop on like any other shutter. The observer gets no flag for it, in contrast to
// metadata and images, so the two zero timestamps are what tells it.
Status CameraDeviceSessionManagerBase::OnShutterNotify(uint32_t frame_number, const ShutterInfo& shutter,
                                                       const CameraId& camera_id) {
  if (log_requests_) {
    LOG(INFO) << "Shutter notification received for camera: " << CameraIdToString(camera_id)
              << ", request id: " << frame_number << ", is drop: " << std::boolalpha << shutter.IsDrop();
  }
  if (shutter.IsDrop()) {
    LOG(INFO) << "Reporting shutter notification drop for camera: " << CameraIdToString(camera_id)
              << ", request id: " << frame_number;
  }
  RETURN_IF_ERROR(observer_->OnShutterNotify(frame_number, camera_id.GetVorivuCameraHalIdDeprecated(),
                                             shutter.soe_timestamp, shutter.readout_timestamp, shutter.stream_groups))
      << "FrameDoneObserver::OnShutterNotify() failed!, request_id: " << frame_number
      << " physical_camera_id: " << CameraIdToString(camera_id);
  return OkStatus();
}

Status CameraDeviceSessionManagerBase::OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata,
                                                           uint32_t frame_number, const CameraId& camera_id,
                                                           uint32_t partial_result,
                                                           const PhysicalMetadata& physical_metadata) {
  // Must be noted before the null pointer is replaced below, as afterwards a lost result would
  // look like an ordinary empty one.
  const bool is_drop = metadata == nullptr;
  if (log_requests_) {
    LOG(INFO) << "Metadata frame done for camera: " << CameraIdToString(camera_id) << ", request id: " << frame_number
              << ", partial result count: " << partial_result << ", is drop: " << std::boolalpha << is_drop;
  }
  if (is_drop) {
    LOG(INFO) << "Reporting metadata frame drop for camera: " << CameraIdToString(camera_id)
              << ", request id: " << frame_number << ", partial result count: " << partial_result;
    // Gives the observer a valid object beside the drop flag. As metadata is a reference, the
    // caller's pointer changes with it.
    metadata = std::make_shared<CameraMetadataImplementation>();
  }
  absl::flat_hash_map<uint32_t, std::shared_ptr<const CameraMetadata>> by_framework_id;
  for (const auto& [camera, result] : physical_metadata) {
    // If two cameras map to the same numeric id, the first one met is kept.
    by_framework_id.try_emplace(camera.GetVorivuCameraHalIdDeprecated(), result);
  }
  RETURN_IF_ERROR(observer_->OnMetadataFrameDone(is_drop, frame_number, camera_id.GetVorivuCameraHalIdDeprecated(),
                                                 metadata, partial_result, by_framework_id))
      << "FrameDoneObserver::OnMetadataFrameDone() failed!, request_id: " << frame_number
      << " physical_camera_id: " << CameraIdToString(camera_id);
  return OkStatus();
}

Status CameraDeviceSessionManagerBase::OnImageFrameDone(std::vector<int32_t> fds, int32_t stream_id,
                                                        uint32_t frame_number, std::optional<int64_t> buffer_metadata) {
  const bool is_drop = fds.empty();
  if (log_requests_) {
    LOG(INFO) << "Image frame done for stream id: " << stream_id << ", request id: " << frame_number
              << ", is drop: " << std::boolalpha << is_drop;
  }
  // Checked before last_frame_numbers_ is touched, so an invalid id leaves no entry there.
  if (stream_id < 0) return InternalError("Framework stream ID is invalid");

  std::optional<uint32_t> previous;
  if (!is_drop) {
    // Guards just the map, as results arrive from any thread. It is released before the observer
    // is called, so a slow observer does not hold up other streams.
    MutexLock lock(image_done_mutex_);
    const auto [last, is_first] = last_frame_numbers_.try_emplace(stream_id, frame_number);
    // Stores the new number even if it is lower. With 10 stored, frame 12 gives a previous of 10;
    // if 11 follows, previous is 12 and 11 is stored.
    if (!is_first) previous = std::exchange(last->second, frame_number);
  }
  // Around a change of lead, two cameras fill one stream and either may finish first.
  const bool is_logical =
      built_.graph_configuration != nullptr && built_.graph_configuration->configured_for_logical_camera;
  // An empty optional compares as less than any number, so drops and the first image of a stream
  // pass without a warning, and previous is read only when it is set. An equal number warns as
  // well. The image is reported in either case.
  if (previous >= frame_number && !is_logical) {
    LOG(WARNING) << "Current request ID: " << frame_number << ", is not greater than previous: " << *previous
                 << " for stream ID: " << stream_id;
  }
  RETURN_IF_ERROR(observer_->OnImageFrameDone(is_drop, frame_number, stream_id, std::move(fds), buffer_metadata))
      << "FrameDoneObserver::OnImageFrameDone() failed!, request_id: " << frame_number << " stream_id: " << stream_id;
  return OkStatus();
}

// The camera id is already the numeric one here, so it is passed on without the conversion that
// the shutter and metadata callbacks make.
void CameraDeviceSessionManagerBase::OnFrameError(uint32_t frame_number, uint32_t camera_id,
                                                  const std::vector<StreamGroupState>& stream_groups,
                                                  bool return_unused_buffers) {
  observer_->OnOverridePendingBuffer(frame_number, camera_id, stream_groups, return_unused_buffers);
}

}  // namespace rezaz

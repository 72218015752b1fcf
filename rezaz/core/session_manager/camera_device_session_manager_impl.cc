#include "rezaz/core/session_manager/camera_device_session_manager_impl.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/external_app_config/ziz_communication_utils.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/core/session_manager/graph_candidates.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/utils/active_camera_count.h"
#include "rezaz/utils/internal_stream_manager/internal_stream_manager.h"

namespace rezaz {
namespace {

// The model lists these framework cameras to allow recycling for a launch, and for face unlock.
constexpr uint32_t kLaunchCameraId = 0;
constexpr uint32_t kFaceUnlockCameraId = 1;
constexpr uint8_t kFaceUnlockMode = 2;

// 0 when it is absent.
uint8_t GetByte(const CameraMetadata* session_params, uint32_t tag) {
  if (session_params == nullptr) return 0;
  const auto entry = session_params->GetEntryData<uint8_t>(tag);
  return entry.empty() ? 0 : entry[0];
}

bool IsInput(const HwlStreamInfo& stream) { return stream.stream_type == rezaz_api::StreamType::kInput; }

// RAW pictures are not scaled, so that a lens whose sensor has another size has none for the stream.
bool CanFill(const HwlStreamInfo& stream, const CameraId& logical_camera, const CameraId& camera) {
  const auto offers = [&](const CameraId& id) {
    return OffersRaw(*id.GetCameraCharacteristics(), stream.stream_type, {stream.width, stream.height});
  };
  return !IsRawFormat(stream.format) || !offers(logical_camera) || offers(camera);
}

}  // namespace

StatusOr<std::unique_ptr<CameraDeviceSessionManager>> CameraDeviceSessionManagerImpl::Create(SessionSetup setup) {
  return Open<CameraDeviceSessionManagerImpl>(std::move(setup));
}

Status CameraDeviceSessionManagerImpl::ConfigureStreamsByCamera(uint32_t camera_id,
                                                                std::shared_ptr<const CameraMetadata> session_params,
                                                                rezaz_api::StreamConfigurationMode operation_mode,
                                                                uint64_t log_id, bool physical_streams_grouped,
                                                                std::vector<HwlStreamInfo>& streams,
                                                                const PowerHalSessionConfig& power_hints) {
  PerfTrace trace(0, "Camera Device Session: ConfigureStreamsByCamera");
  RETURN_IF_ERROR(CheckConfigurable());
  const bool is_logical =
      controllers_.model_data->IsLogicalCamera(camera_id_) && camera_id == camera_id_.GetVorivuCameraHalIdDeprecated();
  is_remapping_active_ = IsRemapped(camera_id, session_params.get());
  const ConfigurationParams params = {session_params, operation_mode, physical_streams_grouped};
  std::optional<GraphCacheKey> cache_key =
      GraphRecyclingEnabled(is_logical, session_params.get()) ? MakeGraphCacheKey(params, streams) : std::nullopt;
  const bool is_recycled = cache_key.has_value();
  graph_.SetCacheKey(std::move(cache_key));
  if (is_remapping_active_) {
    return ProxyCameraDeviceSessionManager::ConfigureStreamsByCamera(
        camera_id, std::move(session_params), operation_mode, log_id, physical_streams_grouped, streams, power_hints);
  }

  if (controllers_.power_hal) controllers_.power_hal->OnConfigureStreams(power_hints);
  graph_.SetLogId(log_id);
  // Once for each graph. Not when that is built, for which other cameras wait.
  if (built_.graph_configuration == nullptr) RETURN_IF_ERROR(UpdateExternalAppConfig(*device_context_, camera_id_));
  if (is_recycled && graph_.TakeOverCached()) {
    BuildHalStreamInfos(session_params.get(), streams);  // for the formats; the records came with the graph
    return OkStatus();
  }

  PrepareConfiguration();
  if (is_recycled) {
    for (const HwlStreamInfo& stream : streams)
      built_.internal_stream_manager->RegisterFrameworkStream(stream).IgnoreError();
  }
  const Status status = is_logical ? ConfigureStreamsByLogicalCamera(params, streams)
                                   : ConfigureStreamsBySingleCamera(camera_id, params, streams);
  if (!status.ok()) ReleaseGraphResources();
  return status;
}

bool CameraDeviceSessionManagerImpl::IsRemapped(uint32_t camera_id, const CameraMetadata* session_params) const {
  const std::optional<uint32_t> target = GetRemappingTarget(session_params, camera_id);
  if (!target.has_value()) return false;
  const bool is_known = controllers_.model_data->GetCameraIdFromProxyCameraId(*target).ok();
  if (!is_known) LOG(ERROR) << "Proxy camera ID " << *target << " is not valid";
  return is_known;
}

bool CameraDeviceSessionManagerImpl::GraphRecyclingEnabled(bool is_logical_camera_configured,
                                                           const CameraMetadata* session_params) const {
  const absl::flat_hash_set<uint32_t> allowed = controllers_.model_data->GetCameraIdsForGraphRecycling();
  if (allowed.empty()) return false;
  // A graph was built for links between blocks that another camera may hold by now.
  if (!IsSoleOpenSession() || active_camera_count > 0) {
    LOG(INFO) << "Graph recycling disabled beside another camera";
    return false;
  }
  const bool is_rear = camera_id_.GetModuleSpec().position == CameraPosition::kRear;
  const bool is_launch =
      allowed.contains(kLaunchCameraId) && GetByte(session_params, rezaz_vendor_tags::kLaunchedByCameraApp) != 0;
  const bool is_face_unlock = allowed.contains(kFaceUnlockCameraId) &&
                              GetByte(session_params, rezaz_vendor_tags::kFaceAuthenticationMode) == kFaceUnlockMode;
  if (is_logical_camera_configured && (is_face_unlock || (is_rear && is_launch)) && !is_remapping_active_) {
    LOG(INFO) << "Graph recycling enabled";
    return true;
  }
  LOG(INFO) << "Graph recycling disabled, flag_checks; is_logical_camera_configured: " << is_logical_camera_configured
            << ", is_rear_camera: " << is_rear << ", is_zir_launch: " << is_launch
            << ", is_face_unlock: " << is_face_unlock << ", is_remapping_active_: " << is_remapping_active_;
  return false;
}

std::optional<GraphCacheKey> CameraDeviceSessionManagerImpl::MakeGraphCacheKey(
    const ConfigurationParams& params, const std::vector<HwlStreamInfo>& streams) const {
  GraphCacheKey key = {camera_id_, params.session_params, params.operation_mode, {streams.begin(), streams.end()}, {}};
  if (key.streams.size() != streams.size()) {
    LOG(INFO) << "Graph recycling disabled, two streams are equal";
    return std::nullopt;
  }
  if (preferred_frequency_provider_ == nullptr) return key;
  for (const CameraId& camera : controllers_.model_data->GetPhysicalCameraIds(camera_id_).value_or({})) {
    if (camera.GetModuleSpec().instance == SensorInstance::kVirtual) continue;
    auto frequencies = preferred_frequency_provider_->GetPreferredFrequencies(camera, ClockType::kMipi);
    if (frequencies.ok()) key.preferred_frequencies.try_emplace(camera, *std::move(frequencies));
  }
  return key;
}

Status CameraDeviceSessionManagerImpl::ConfigureStreamsBySingleCamera(uint32_t camera_id,
                                                                      const ConfigurationParams& params,
                                                                      std::vector<HwlStreamInfo>& streams) {
  for (const HwlStreamInfo& stream : streams) {
    if (stream.physical_camera_id == camera_id) continue;
    return InvalidArgumentErrorBuilder() << "StreamInfo::physical_camera_id(" << stream.physical_camera_id
                                         << ") is different from camera_id(" << camera_id << ")!";
  }
  return AddCameraStreamConfiguration(camera_id, params, streams, /*configured_for_logical_camera=*/false);
}

Status CameraDeviceSessionManagerImpl::ConfigureStreamsByLogicalCamera(const ConfigurationParams& params,
                                                                       std::vector<HwlStreamInfo>& streams) {
  PerfTrace trace(0, "Camera Device Session: ConfigureStreamsByLogicalCamera");
  if (built_.hal_stream_info_map.contains(camera_id_)) {
    return FailedPreconditionError(" logical camera stream configuration called twice");
  }
  built_.hal_stream_info_map[camera_id_] = BuildHalStreamInfos(params.session_params.get(), streams);

  ASSIGN_OR_RETURN(StreamsByCamera classified, ClassifyStreams(params.session_params.get(), streams));
  LogClassifiedStreams(classified);
  for (auto& [camera_id, camera_streams] : classified) {
    RETURN_IF_ERROR(
        AddCameraStreamConfiguration(camera_id, params, camera_streams, /*configured_for_logical_camera=*/true));
  }
  return OkStatus();
}

StatusOr<CameraDeviceSessionManagerImpl::StreamsByCamera> CameraDeviceSessionManagerImpl::ClassifyStreams(
    const CameraMetadata* session_params, const std::vector<HwlStreamInfo>& streams) {
  std::vector<HwlStreamInfo> inputs, outputs;
  std::ranges::partition_copy(streams, std::back_inserter(inputs), std::back_inserter(outputs), IsInput);
  if (inputs.size() > 1) {
    return InvalidArgumentError(
        "Multiple input stream detected, is"
        "multi-resolution reprocessing enabled?");
  }

  absl::flat_hash_set<CameraId> participants = GetMulticamController()->GetNonFovTransitionParticipants(
      camera_id_, session_params, streams, built_.internal_camera_id_map);
  if (!std::ranges::all_of(outputs, &HwlStreamInfo::is_framework_physical_stream)) {
    participants.merge(ConfigureMulticamController(session_params, outputs));
  }
  const std::set<CameraId> streaming_cameras(participants.begin(), participants.end());

  StreamsByCamera classified;
  for (const HwlStreamInfo& stream : outputs) {
    if (stream.is_framework_physical_stream) {
      RETURN_IF_ERROR(ClassifyPhysicalStream(stream, classified));
    } else if (stream.physical_camera_id == camera_id_.GetVorivuCameraHalIdDeprecated()) {
      for (const CameraId& camera : streaming_cameras) {
        if (CanFill(stream, camera_id_, camera)) RETURN_IF_ERROR(AddInternalStream(stream, camera, classified));
      }
    }
  }
  if (!inputs.empty()) RETURN_IF_ERROR(ClassifyInputStream(inputs.front(), classified));
  return classified;
}

Status CameraDeviceSessionManagerImpl::ClassifyPhysicalStream(const HwlStreamInfo& stream,
                                                              StreamsByCamera& classified) {
  ASSIGN_OR_RETURN(const CameraId physical,
                   controllers_.model_data->GetCameraIdFromZchCameraId(stream.physical_camera_id));
  const auto internal =
      built_.internal_camera_id_map->PhysicalToInternalCameraIds(physical, stream.stream_id).value_or({});
  if (internal.size() <= 1) {
    classified[(internal.empty() ? physical : *internal.begin()).GetVorivuCameraHalIdDeprecated()].push_back(stream);
    return OkStatus();
  }
  for (const CameraId& camera : internal) RETURN_IF_ERROR(AddInternalStream(stream, camera, classified));
  return OkStatus();
}

Status CameraDeviceSessionManagerImpl::ClassifyInputStream(const HwlStreamInfo& stream, StreamsByCamera& classified) {
  for (const uint32_t id : GetPhysicalCameraIds()) {
    ASSIGN_OR_RETURN(const CameraId camera, controllers_.model_data->GetCameraIdFromZchCameraId(id));
    ASSIGN_OR_RETURN(const CameraCharacteristics* record, controllers_.model_data->GetCameraCharacteristics(camera));
    if (SupportsReprocessing(*record)) return AddInternalStream(stream, camera, classified);
  }
  return NotFoundError(" Can't find camera to support input stream");
}

Status CameraDeviceSessionManagerImpl::AddInternalStream(HwlStreamInfo stream, const CameraId& camera,
                                                         StreamsByCamera& classified) {
  ASSIGN_OR_RETURN(stream.stream_id, built_.internal_stream_manager->RegisterInternalStream(stream.stream_id, camera));
  classified[camera.GetVorivuCameraHalIdDeprecated()].push_back(std::move(stream));
  return OkStatus();
}

void CameraDeviceSessionManagerImpl::LogClassifiedStreams(const StreamsByCamera& classified) const {
  LOG(INFO) << "==========Classified streams for camera " << camera_id_.GetVorivuCameraHalIdDeprecated()
            << "==========";
  for (const auto& [camera_id, streams] : classified) {
    for (const HwlStreamInfo& stream : streams) {
      LOG(INFO) << "Physical camera id " << camera_id << " stream id " << stream.stream_id << " width " << stream.width
                << " height " << stream.height << " format: " << FormatToString(stream.format)
                << " usage: " << stream.usage << " type " << ToString(stream.stream_type);
    }
  }
  LOG(INFO) << built_.internal_stream_manager->Dump();
}

Status CameraDeviceSessionManagerImpl::InitProcessingGraph(const std::string& requested_graph) {
  PerfTrace trace(0, "Camera Device Session: InitProcessingGraph");
  if (is_remapping_active_) return ProxyCameraDeviceSessionManager::InitProcessingGraph(requested_graph);
  return graph_.Choose(GetGraphCandidates(requested_graph), "top_graph_for_camera_" + CameraIdToString(camera_id_));
}

}  // namespace rezaz

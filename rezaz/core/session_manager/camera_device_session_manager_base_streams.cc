// The streams of a session: what the framework is told about them, and how many requests each may have in flight.
#include <algorithm>
#include <utility>

#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/proxy_camera/proxy_camera_controller.h"
#include "rezaz/core/session_manager/camera_device_session_manager_base.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/utils/internal_stream_manager/internal_stream_manager.h"

namespace rezaz {
namespace {

// Each camera's streams are recorded twice: in the graph configuration, from which the graph is
// made, and as HAL stream infos, which the framework reads. PrepareConfiguration has to run before
// AddCameraStreamConfiguration, which fills both. The Update methods then correct the HAL infos
// with what the graph reports. For a logical camera they carry a physical camera's report over to
// the session's own streams as well, by way of the internal stream ids. An id that should be
// recorded but is not ends the process.
HalStreamInfo& FindHalStream(std::vector<HalStreamInfo>& hal_stream_infos, int32_t id, std::string_view id_name) {
  const auto it = std::ranges::find(hal_stream_infos, id, &HalStreamInfo::id);
  CHECK(it != hal_stream_infos.end()) << id_name << id << " not found in hal_stream_infos";
  return *it;
}

// Gives a copy and leaves the map as it is, where operator[] would insert the missing key.
template <typename Map>
typename Map::mapped_type ValueOr(const Map& map, const typename Map::key_type& key, typename Map::mapped_type other) {
  const auto found = map.find(key);
  return found == map.end() ? other : found->second;
}

}  // namespace

Status CameraDeviceSessionManagerBase::CheckConfigurable() const {
  return built_.graph == nullptr ? OkStatus() : AlreadyExistsError("The graph has already been built!");
}

// What exists is kept, so a further call does not lose streams or id mappings that were added
// before.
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
  // Comes before AddStreams because it edits the streams in place; the graph configuration has to
  // get the same formats as the HAL infos.
  const std::vector<HalStreamInfo> infos = BuildHalStreamInfos(params.session_params.get(), streams);
  RETURN_IF_ERROR(built_.graph_configuration->AddStreams(camera, streams))
      << "Error adding stream to graph configuration";

  // The target is looked up for the session's camera, not for the camera whose streams are being
  // added. A failure is only logged, and the configuration goes on without a proxy camera.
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
  // These two flags exist once for the whole configuration, so with several cameras the last one
  // added decides.
  built_.graph_configuration->physical_streams_grouped = params.physical_streams_grouped;
  built_.graph_configuration->configured_for_logical_camera = configured_for_logical_camera;

  // Comes last, so a camera whose configuration failed leaves no HAL infos. The infos are
  // appended: a second call for the same camera adds to its list.
  std::ranges::copy(infos, std::back_inserter(built_.hal_stream_info_map[camera]));
  return OkStatus();
}

std::vector<HalStreamInfo> CameraDeviceSessionManagerBase::BuildHalStreamInfos(
    const CameraMetadata* session_params, std::vector<HwlStreamInfo>& streams) const {
  const ModelSpecificDataController& model_data = *controllers_.model_data;
  // The colour space is settled for the session's camera, also when the streams belong to one of
  // its physical cameras. It is written into the streams before the HAL infos are derived from
  // them.
  for (HwlStreamInfo& stream : streams) model_data.UpdateStreamColorSpace(camera_id_, &stream, session_params);
  return DeriveHalStreamInfos(streams, GetFrameRateRange(session_params), model_data.UsesVideoFormatVariants());
}

std::optional<uint32_t> CameraDeviceSessionManagerBase::GetRemappingTarget(const CameraMetadata* session_params,
                                                                           uint32_t camera_id) {
  if (!AreProxyCamerasEnabled()) return std::nullopt;
  const std::optional<uint32_t> target = GetGlimwickTagValue(session_params);
  // A camera that names itself is not remapped. For camera 3, the value 3 gives nothing and 5
  // gives 5; without a value the comparison is false and the empty optional is returned as it is.
  return target == camera_id ? std::nullopt : target;
}

// Both lookups come before the first change, so on failure neither the map nor the configuration
// knows the proxy camera. Characteristics that are already in the map are kept.
Status CameraDeviceSessionManagerBase::RegisterProxyCameraCharacteristics(uint32_t proxy_camera_id) {
  ASSIGN_OR_RETURN(const CameraId camera, controllers_.model_data->GetCameraIdFromProxyCameraId(proxy_camera_id));
  ASSIGN_OR_RETURN(auto characteristics, BuildStaticCameraMetadata(*camera.GetCameraCharacteristics()));
  proxy_camera_characteristics_.try_emplace(camera, std::move(characteristics));
  built_.graph_configuration->proxy_camera = camera;
  return OkStatus();
}

// The pointer leads into the session's own map, so later updates by the graph show through it. It
// must not be kept while cameras or streams are being added. An unknown camera and one without
// streams both give null.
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

// For reports from the graph, whose cameras must have been configured; a missing one is fatal
// here, not null as in GetHalStreamInfoMap.
std::vector<HalStreamInfo>& CameraDeviceSessionManagerBase::GetHalStreamInfos(const CameraId& camera_id) {
  const auto iter = built_.hal_stream_info_map.find(camera_id);
  CHECK(iter != built_.hal_stream_info_map.end()) << CameraIdToString(camera_id);
  return iter->second;
}

// The pointers lead into the list of the session's camera and hold only until that list grows. If
// this physical camera serves framework stream 2 as internal stream 17, the pair is stream 2 with
// 17; without a mapping the stream keeps its own id.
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

void CameraDeviceSessionManagerBase::UpdateHalMaxBuffers(
    const CameraId& camera_id, const absl::flat_hash_map<int32_t, int32_t>& stream_max_buffer_map) {
  for (HalStreamInfo& stream : GetHalStreamInfos(camera_id)) {
    const auto itr = stream_max_buffer_map.find(stream.id);
    const bool is_input = (stream.consumer_usage & kUsageCameraInput) != 0;
    if (is_input && itr == stream_max_buffer_map.end()) continue;  // a graph with a remote camera has none
    CHECK(itr != stream_max_buffer_map.end()) << "UpdateHalMaxBuffers failed for stream " << stream.id;
    // The camera's own streams take the reported number as it is, even if it is lower than before.
    stream.max_buffers = itr->second;
  }
  for (const auto& [stream, id] : GetLogicalStreamsServedBy(camera_id)) {
    // A shared stream needs enough buffers for the most demanding camera, so it only grows. From
    // 4, a report of 6 makes it 6, and a later 3 from another camera leaves 6. A camera that says
    // nothing about the stream changes nothing.
    stream->max_buffers = std::max(stream->max_buffers, ValueOr(stream_max_buffer_map, id, stream->max_buffers));
  }
}

// Bits are only added, so the reports of several cameras add up in a shared stream in whatever
// order they come. A stream that is not in the map gets 0, which changes nothing.
void CameraDeviceSessionManagerBase::UpdateHalStreamUsage(const CameraId& camera_id,
                                                          const absl::flat_hash_map<int32_t, uint64_t>& usage_to_add) {
  for (HalStreamInfo& stream : GetHalStreamInfos(camera_id))
    stream.producer_usage |= ValueOr(usage_to_add, stream.id, 0);
  for (const auto& [stream, id] : GetLogicalStreamsServedBy(camera_id))
    stream->producer_usage |= ValueOr(usage_to_add, id, 0);
}

void CameraDeviceSessionManagerBase::UpdateHalPixelFormat(const CameraId& camera_id, int32_t stream_id,
                                                          HalPixelFormat format) {
  HalStreamInfo& stream = FindHalStream(GetHalStreamInfos(camera_id), stream_id, "stream_id: ");
  if (stream.override_format != format) {
    LOG(INFO) << "Updating HalPixelFormat from " << FormatToString(stream.override_format) << " to "
              << FormatToString(format) << " for " << CameraIdToString(camera_id) << "("
              << camera_id.GetVorivuCameraHalIdDeprecated() << "), stream_id: " << stream_id;
    SetOverrideFormat(format, stream);
    // The graph configuration holds its own copy of the format and has to follow, or the graph and
    // the framework would disagree about the stream.
    CHECK(built_.graph_configuration->UpdateStreamFormat(stream_id, format).ok());
  }
  if (!built_.graph_configuration->configured_for_logical_camera) return;

  // Done even if the format above was already right, since the session's own stream may still have
  // the old one. An id without a mapping is looked up as it is.
  const int32_t framework_id = built_.internal_stream_manager->GetInternalStream(stream_id).value_or(stream_id);
  HalStreamInfo& logical_stream = FindHalStream(GetHalStreamInfos(camera_id_), framework_id, "framework_stream_id: ");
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

// A stream for which no limit was set reports kNoInflightLimit, so callers need not treat a
// missing entry as an error.
uint32_t CameraDeviceSessionManagerBase::GetStreamInflightLimit(int32_t stream_id) const {
  return built_.inflight_limits->FindForStream(stream_id).value_or(kNoInflightLimit);
}

uint32_t CameraDeviceSessionManagerBase::GetFrontendInflightLimit(const CameraId& camera_id) const {
  return built_.inflight_limits->FindForFrontend(camera_id).value_or(kNoInflightLimit);
}

}  // namespace rezaz

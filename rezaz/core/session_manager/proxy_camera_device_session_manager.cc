#include "rezaz/core/session_manager/proxy_camera_device_session_manager.h"

#include <algorithm>
#include <map>
#include <utility>

#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/proxy_camera/proxy_camera_controller.h"
#include "rezaz/core/session_manager/graph_candidates.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node.h"

namespace rezaz {

StatusOr<std::unique_ptr<CameraDeviceSessionManager>> ProxyCameraDeviceSessionManager::Create(SessionSetup setup) {
  return Open<ProxyCameraDeviceSessionManager>(std::move(setup));
}

Status ProxyCameraDeviceSessionManager::ConfigureStreamsByCamera(uint32_t camera_id,
                                                                 std::shared_ptr<const CameraMetadata> session_params,
                                                                 rezaz_api::StreamConfigurationMode operation_mode,
                                                                 uint64_t log_id, bool physical_streams_grouped,
                                                                 std::vector<HwlStreamInfo>& streams,
                                                                 const PowerHalSessionConfig& power_hints) {
  PerfTrace trace(0, "ProxyCameraDeviceSession: ConfigureStreamsByCamera");
  RETURN_IF_ERROR(CheckConfigurable());
  graph_.SetLogId(log_id);
  if (controllers_.power_hal) controllers_.power_hal->OnConfigureStreams(power_hints);
  ASSIGN_OR_RETURN(const CameraId camera, controllers_.model_data->GetCameraIdFromZchCameraId(camera_id));
  if (!camera.GetProxyCameraId().has_value() && !is_remapping_active_) {
    return FailedPreconditionError(
        "ProxyCameraDeviceSessionManager::ConfigureStreamsByCamera should only occur for proxy cameras or remapping");
  }

  remote_camera_ =
      is_remapping_active_ ? GetRemappingTarget(session_params.get(), camera_id) : camera.GetProxyCameraId();
  PrepareConfiguration();
  if (controllers_.model_data->IsLogicalCamera(camera_id_) && !built_.hal_stream_info_map.contains(camera_id_)) {
    built_.hal_stream_info_map[camera_id_] = BuildHalStreamInfos(session_params.get(), streams);
  }
  std::map<uint32_t, std::vector<HwlStreamInfo>> outputs_by_camera;
  for (const HwlStreamInfo& stream : streams) {
    if (stream.stream_type != rezaz_api::StreamType::kInput)
      outputs_by_camera[stream.physical_camera_id].push_back(stream);
  }
  const ConfigurationParams params = {std::move(session_params), operation_mode, physical_streams_grouped};
  for (auto& [id, outputs] : outputs_by_camera) {
    const Status status = AddCameraStreamConfiguration(id, params, outputs, /*configured_for_logical_camera=*/true);
    if (status.ok()) continue;
    ReleaseGraphResources();
    return status;
  }

  // The graph is built while other cameras wait, and relies on this answer. Asked for last: a camera that hangs here is
  // soon forgotten, but the configuration knows it by now.
  if (const auto remote_cameras = device_context_->GetController<ProxyCameraController>(); remote_cameras.ok()) {
    (*remote_cameras)->GetRemoteCameraCharacteristics(remote_camera_.value_or(0)).status().IgnoreError();
  }
  return OkStatus();
}

Status ProxyCameraDeviceSessionManager::AwaitRemoteCamera() {
  const auto remote_cameras = device_context_->GetController<ProxyCameraController>();
  const bool has_remote_camera = is_remapping_active_ || camera_id_.GetProxyCameraId().has_value();
  if (!has_remote_camera || !remote_camera_ || !remote_cameras.ok()) return OkStatus();
  // Where nobody waits for the nodes, frames are lost until it opens.
  if (controllers_.model_data->StartsNodesAsynchronously() ||
      std::ranges::all_of(built_.graph->GetNodes(), [](const auto& node) { return node->IsAsyncStart(); })) {
    return OkStatus();
  }
  return (*remote_cameras)->AwaitReady(*remote_camera_);
}

Status ProxyCameraDeviceSessionManager::InitProcessingGraph(const std::string& requested_graph) {
  PerfTrace trace(0, "ProxyCameraDeviceSession: InitProcessingGraph");
  return graph_.Choose(GetProxyGraphCandidates(), "proxy_graph_for_camera_" + CameraIdToString(camera_id_));
}

}  // namespace rezaz

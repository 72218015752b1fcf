// The session of a camera of this device. It runs as a proxy session when its parameters name a remote camera.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "rezaz/core/session_manager/proxy_camera_device_session_manager.h"

namespace rezaz {

class CameraDeviceSessionManagerImpl : public ProxyCameraDeviceSessionManager {
 public:
  static StatusOr<std::unique_ptr<CameraDeviceSessionManager>> Create(SessionSetup setup);
  using ProxyCameraDeviceSessionManager::ProxyCameraDeviceSessionManager;

  // Takes over the graph of an earlier session where it can. After a failure nothing is configured.
  Status ConfigureStreamsByCamera(uint32_t camera_id, std::shared_ptr<const CameraMetadata> session_params,
                                  rezaz_api::StreamConfigurationMode operation_mode, uint64_t log_id,
                                  bool physical_streams_grouped, std::vector<HwlStreamInfo>& streams,
                                  const PowerHalSessionConfig& power_hints) override;

 protected:
  Status InitProcessingGraph(const std::string& requested_graph) override;

 private:
  using StreamsByCamera = std::map<uint32_t, std::vector<HwlStreamInfo>>;  // by framework id

  bool IsRemapped(uint32_t camera_id, const CameraMetadata* session_params) const;
  bool GraphRecyclingEnabled(bool is_logical_camera_configured, const CameraMetadata* session_params) const;
  // None for streams that could not be told apart when they come again under other ids.
  std::optional<GraphCacheKey> MakeGraphCacheKey(const ConfigurationParams& params,
                                                 const std::vector<HwlStreamInfo>& streams) const;

  Status ConfigureStreamsBySingleCamera(uint32_t camera_id, const ConfigurationParams& params,
                                        std::vector<HwlStreamInfo>& streams);
  // Shares the streams out among the physical cameras.
  Status ConfigureStreamsByLogicalCamera(const ConfigurationParams& params, std::vector<HwlStreamInfo>& streams);
  StatusOr<StreamsByCamera> ClassifyStreams(const CameraMetadata* session_params,
                                            const std::vector<HwlStreamInfo>& streams);
  Status ClassifyPhysicalStream(const HwlStreamInfo& stream, StreamsByCamera& classified);
  Status ClassifyInputStream(const HwlStreamInfo& stream, StreamsByCamera& classified);
  // Gives the camera a copy of the stream under an id of its own.
  Status AddInternalStream(HwlStreamInfo stream, const CameraId& camera, StreamsByCamera& classified);
  void LogClassifiedStreams(const StreamsByCamera& classified) const;
};

}  // namespace rezaz

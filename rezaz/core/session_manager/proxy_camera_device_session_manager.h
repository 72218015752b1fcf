// The session of a camera of another device.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/core/session_manager/camera_device_session_manager_base.h"

namespace rezaz {

class ProxyCameraDeviceSessionManager : public CameraDeviceSessionManagerBase {
 public:
  static StatusOr<std::unique_ptr<CameraDeviceSessionManager>> Create(SessionSetup setup);
  using CameraDeviceSessionManagerBase::CameraDeviceSessionManagerBase;

  // Leaves input streams out.
  Status ConfigureStreamsByCamera(uint32_t camera_id, std::shared_ptr<const CameraMetadata> session_params,
                                  rezaz_api::StreamConfigurationMode operation_mode, uint64_t log_id,
                                  bool physical_streams_grouped, std::vector<HwlStreamInfo>& streams,
                                  const PowerHalSessionConfig& power_hints) override;
  Status AwaitRemoteCamera() override;

 protected:
  Status InitProcessingGraph(const std::string& requested_graph) override;

 private:
  std::optional<uint32_t> remote_camera_;  // of the latest configuration with one
};

}  // namespace rezaz

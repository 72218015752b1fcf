// Works the cameras of other devices. A camera has one output stream.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/image/image_format.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/status/status.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_context.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_id.h"

namespace rezaz {

struct ProxyStreamConfig {
  uint32_t stream_id = 0;  // towards the remote side
  ImageFormat image_format;
  rezaz_api::Range<int32_t> target_fps_range;
};

// Why a remote camera is not used.
enum class ProxyFailureReason : int32_t { kUnsupportedStreams = 1, kNoSuitableStream = 2 };

class ProxyCameraDriver {
 public:
  virtual ~ProxyCameraDriver() = default;

  virtual StatusOr<std::vector<ProxyCameraId>> GetProxyCameraIds() = 0;
  virtual StatusOr<std::shared_ptr<const CameraMetadata>> GetCameraCharacteristics(ProxyCameraId camera) = 0;
  virtual Status SetOnDeviceStatusChangeCallback(DeviceStatusCallback callback) = 0;

  // The context gets the answers to requests, as long as it lives.
  virtual Status Open(ProxyCameraId camera, std::weak_ptr<ProxyCameraContext> context) = 0;
  virtual Status ConfigureStreams(ProxyCameraId camera, const ProxyStreamConfig& config) = 0;
  // Waits for what the remote side is asked in the two above, but not for long. Its error, where it has refused.
  virtual Status AwaitReady(ProxyCameraId camera) = 0;
  // The remote camera fills the image, which must lie in one graphics buffer.
  virtual Status ProcessCaptureRequest(ProxyCameraId camera, uint32_t frame_number, const Image& image,
                                       const CameraMetadata& settings) = 0;
  virtual Status Flush(ProxyCameraId camera) = 0;
  // Whatever it answers, the camera is closed.
  virtual Status Close(ProxyCameraId camera) = 0;

  // For a camera that is not open.
  virtual Status NotifyFailureReason(ProxyCameraId camera, ProxyFailureReason reason) = 0;
};

}  // namespace rezaz

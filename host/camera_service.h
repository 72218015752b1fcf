// The camera library, loaded and started as a phone's camera service does it, and the cameras that it offers.
//
//   auto service = CameraService::Start("librezaz_hwl.so", &error);
//   auto camera = service->GetCamera(0, &error);
//   auto session = camera->Open(on_result, on_message);
//
// Sessions must go before their camera, and cameras before the service.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/options.h"
#include "platform/camera_framework/camera_session.h"
#include "platform/camera_framework/hwl_library.h"

namespace host {

namespace hal = android::vorivu_camera_hal;

class Camera {
 public:
  Camera(std::unique_ptr<hal::CameraDeviceHwl> device, std::unique_ptr<hal::HalCameraMetadata> characteristics,
         hal::CaptureSessionFactory* capture_sessions);

  uint32_t id() const { return device_->GetCameraId(); }
  hal::CameraDeviceHwl& device() const { return *device_; }

  // The first value of a characteristic.
  template <typename T>
  T Characteristic(uint32_t tag, T otherwise) const {
    const std::span<const T> values = characteristics_->Get<T>(tag);
    return values.empty() ? otherwise : values[0];
  }

  const hal::HalCameraMetadata& characteristics() const { return *characteristics_; }
  // Null when `id` is none of this camera's physical ones.
  std::unique_ptr<hal::HalCameraMetadata> PhysicalCharacteristics(uint32_t id) const;

  ZoomOption ZoomRange() const;

  // Two lines for the list of cameras, and a third for a logical one.
  std::string Describe() const;

  // Largest first.
  std::vector<Size> OutputSizes(const StreamFormat& format) const;

  // An output that the processor reads. Nothing, and *error, when the camera does not offer that format or size,
  // or has no such physical camera.
  std::optional<hal::Stream> MakeStream(int32_t stream_id, const StreamOption& option, std::string* error) const;

  // Null when the library refuses.
  std::unique_ptr<hal::CameraSession> Open(hal::ProcessCaptureResultFunc on_result, hal::NotifyFunc on_message) const;

 private:
  const std::unique_ptr<hal::CameraDeviceHwl> device_;
  const std::unique_ptr<hal::HalCameraMetadata> characteristics_;
  hal::CaptureSessionFactory* const capture_sessions_;
};

class CameraService {
 public:
  // A library without a directory in its name is first looked for beside the running program. Null, and *error, when it
  // cannot be loaded or does not start.
  static std::unique_ptr<CameraService> Start(const std::string& library, std::string* error);

  const std::vector<uint32_t>& camera_ids() const { return camera_ids_; }
  hal::CameraProviderHwl& provider() const { return *provider_; }
  hal::ProcessBlockFactory* snapshot_blocks() const { return library_.get_snapshot_process_block_factory(); }

  // Null, and *error, when there is no such camera or the library refuses it.
  std::unique_ptr<Camera> GetCamera(uint32_t id, std::string* error) const;

 private:
  bool StartProvider();

  hal::HwlLibrary library_;
  std::unique_ptr<hal::CameraProviderHwl> provider_;
  std::unique_ptr<hal::CaptureSessionFactory> capture_sessions_;
  std::vector<uint32_t> camera_ids_;
};

}  // namespace host

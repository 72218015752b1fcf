// One camera as the framework sees it, open or not: what it can do, its torch, and its sessions.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/android/profiler.h"
#include "platform/camera_framework/buffer_allocator.h"
#include "platform/camera_framework/camera_device_session_hwl.h"
#include "platform/camera_framework/hal_types.h"

namespace android::vorivu_camera_hal {

class CameraDeviceHwl {
 public:
  virtual ~CameraDeviceHwl() = default;

  virtual uint32_t GetCameraId() const = 0;
  virtual status_t GetResourceCost(CameraResourceCost* cost) const = 0;
  virtual status_t GetCameraCharacteristics(std::unique_ptr<HalCameraMetadata>* characteristics) const = 0;
  // What is left of the characteristics under this configuration.
  virtual status_t GetSessionCharacteristics(const StreamConfiguration& session_config,
                                             std::unique_ptr<HalCameraMetadata>* characteristics) const = 0;

  // Empty unless this is a logical camera.
  virtual std::vector<uint32_t> GetPhysicalCameraIds() const = 0;
  virtual status_t GetPhysicalCameraCharacteristics(uint32_t physical_camera_id,
                                                    std::unique_ptr<HalCameraMetadata>* characteristics) const = 0;

  virtual status_t SetTorchMode(TorchMode mode) = 0;
  virtual status_t TurnOnTorchWithStrengthLevel(int32_t strength_level) = 0;
  virtual status_t GetTorchStrengthLevel(int32_t* strength_level) const = 0;

  virtual status_t ConstructDefaultRequestSettings(RequestTemplate type,
                                                   std::unique_ptr<HalCameraMetadata>* default_settings) = 0;
  virtual bool IsStreamCombinationSupported(const StreamConfiguration& stream_config,
                                            bool check_session_settings) const = 0;

  // Opens the camera. The allocator may be null. A session must be destroyed before its device.
  virtual status_t CreateCameraDeviceSessionHwlImpl(CameraBufferAllocatorHwl* buffer_allocator,
                                                    std::unique_ptr<CameraDeviceSessionHwl>* session) = 0;

  virtual status_t DumpState(int fd) = 0;
  virtual std::unique_ptr<vorivu::camera_common::Profiler> GetProfiler(uint32_t camera_id, int32_t option) = 0;

  // Kept free by the framework, which never calls them.
  virtual bool ReservedQuery() const { return false; }
  virtual void Reserved16() {}
};

}  // namespace android::vorivu_camera_hal

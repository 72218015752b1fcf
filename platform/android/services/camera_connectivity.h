// A camera of another device, as the connectivity service offers it. The provider is not registered by name: its binder
// arrives through an IServiceConnection (camera_services.h).
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/android/binder.h"
#include "platform/android/hardware_buffer.h"

namespace aidl::com::vorivu::orlex::camera::connectivity::hal {

namespace device {

struct CameraMetadata {
  std::vector<uint8_t> metadata;
};  // a marshalled parcel
struct Stream {
  int32_t id = 0;
  int32_t width = 0;
  int32_t height = 0;
  int32_t format = 0;
  int64_t usage = 0;
};

struct StreamConfiguration {
  std::vector<Stream> streams;
  CameraMetadata sessionParams;
  int32_t streamConfigCounter = 0;
};

struct HalStream {
  int32_t id = 0;
};

struct StreamBuffer {
  int32_t streamId = 0;
  int64_t bufferId = 0;
  ::aidl::android::hardware::HardwareBuffer buffer;
  int32_t status = 0;
};

struct CaptureRequest {
  int32_t frameNumber = 0;
  CameraMetadata settings;
  std::vector<StreamBuffer> outputBuffers;
};

struct CaptureResult {
  int32_t frameNumber = 0;
  CameraMetadata result;
  std::vector<StreamBuffer> outputBuffers;
  int32_t partialResult = 0;
};

enum class ErrorCode : int32_t { ERROR_DEVICE = 1, ERROR_REQUEST = 2, ERROR_RESULT = 3, ERROR_BUFFER = 4 };

struct ErrorMsg {
  int32_t frameNumber = 0;
  int32_t errorStreamId = 0;
  ErrorCode errorCode{};
};

struct ShutterMsg {
  int32_t frameNumber = 0;
  int64_t timestamp = 0;
};

enum class NotifyMsgTag : int32_t { error = 0, shutter = 1 };
using NotifyMsg = ndk::Union<NotifyMsgTag, ErrorMsg, ShutterMsg>;

class ICameraDeviceCallback : public ndk::Interface<ICameraDeviceCallback> {
 public:
  static constexpr char descriptor[] = "com.vorivu.orlex.camera.connectivity.hal.device.ICameraDeviceCallback";

  virtual ndk::ScopedAStatus notify(const std::vector<NotifyMsg>& messages) = 0;
  virtual ndk::ScopedAStatus processCaptureResult(const std::vector<CaptureResult>& results) = 0;
};

class ICameraDeviceSession : public ndk::Interface<ICameraDeviceSession> {
 public:
  static constexpr char descriptor[] = "com.vorivu.orlex.camera.connectivity.hal.device.ICameraDeviceSession";

  virtual ndk::ScopedAStatus close() = 0;
  virtual ndk::ScopedAStatus configureStreams(const StreamConfiguration& config, std::vector<HalStream>* streams) = 0;
  virtual ndk::ScopedAStatus flush() = 0;
  virtual ndk::ScopedAStatus processCaptureRequest(const std::vector<CaptureRequest>& requests, int32_t* processed) = 0;
};

class ICameraDevice : public ndk::Interface<ICameraDevice> {
 public:
  static constexpr char descriptor[] = "com.vorivu.orlex.camera.connectivity.hal.device.ICameraDevice";

  virtual ndk::ScopedAStatus getCameraCharacteristics(CameraMetadata* characteristics) = 0;
  virtual ndk::ScopedAStatus open(const std::shared_ptr<ICameraDeviceCallback>& callback,
                                  std::shared_ptr<ICameraDeviceSession>* session) = 0;
};

using BnCameraDeviceCallback = ICameraDeviceCallback;
using BnCameraDeviceSession = ICameraDeviceSession;
using BnCameraDevice = ICameraDevice;

}  // namespace device

namespace provider {

class ICameraProviderCallback : public ndk::Interface<ICameraProviderCallback> {
 public:
  static constexpr char descriptor[] = "com.vorivu.orlex.camera.connectivity.hal.provider.ICameraProviderCallback";

  virtual ndk::ScopedAStatus cameraDeviceStatusChange(const std::string& cameraId, int32_t status) = 0;  // 1: present
};

class ICameraProvider : public ndk::Interface<ICameraProvider> {
 public:
  static constexpr char descriptor[] = "com.vorivu.orlex.camera.connectivity.hal.provider.ICameraProvider";

  virtual ndk::ScopedAStatus setCallback(const std::shared_ptr<ICameraProviderCallback>& callback) = 0;
  virtual ndk::ScopedAStatus getCameraIdList(std::vector<std::string>* cameraIds) = 0;
  virtual ndk::ScopedAStatus getCameraDevice(const std::string& cameraId,
                                             std::shared_ptr<device::ICameraDevice>* device) = 0;
};

using BnCameraProviderCallback = ICameraProviderCallback;
using BnCameraProvider = ICameraProvider;

}  // namespace provider

}  // namespace aidl::com::vorivu::orlex::camera::connectivity::hal

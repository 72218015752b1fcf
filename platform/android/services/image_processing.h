// Scaling and blending on the image signal processor, which the camera process serves to other processes.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "platform/android/binder.h"
#include "platform/android/hardware_buffer.h"

namespace aidl::android::hardware::common {

struct NativeHandle {
  std::vector<ndk::ScopedFileDescriptor> fds;
  std::vector<int32_t> ints;
};

}  // namespace aidl::android::hardware::common

namespace aidl::com::vorivu::android::imageprocessing {

using ::aidl::android::hardware::HardwareBuffer;

namespace common::sessionconfig {

struct Size {
  int32_t width = 0;
  int32_t height = 0;
};

struct ScalingConfig {
  Size inputSize;
  int32_t inputFormat = 0;  // HAL pixel format; 0: none
  int32_t outputFormat = 0;
  std::vector<Size> outputSizes;
};

struct BlendingConfig {
  int64_t value = 0;
  int32_t blendingMode = 0;  // 0 none, 1 alpha blending, 2 linear combination
  int8_t flag = 0;
  int8_t withOffset = 0;
};

enum class SingleFrameProcessingConfigTag : int32_t { scalingConfig = 0, blendingConfig = 1 };
using SingleFrameProcessingConfigUnion = ndk::Union<SingleFrameProcessingConfigTag, ScalingConfig, BlendingConfig>;

struct SessionConfig {
  std::vector<SingleFrameProcessingConfigUnion> singleFrameProcessingConfigs;
};

}  // namespace common::sessionconfig

namespace common::inputextras {

struct ScalingInputExtras {
  int32_t left = 0;
  int32_t top = 0;
  int32_t right = 0;
  int32_t bottom = 0;
};

struct BlendingInputExtras {
  std::optional<HardwareBuffer> mask;
  std::optional<HardwareBuffer> offsetMap;
  std::optional<std::vector<std::optional<HardwareBuffer>>> weightMaps;
};

enum class InputExtrasTag : int32_t { scalingInputExtras = 0, blendingInputExtras = 1 };
using InputExtrasUnion = ndk::Union<InputExtrasTag, ScalingInputExtras, BlendingInputExtras>;

struct InputExtras {
  InputExtrasUnion extras;
};

}  // namespace common::inputextras

namespace hal {

struct SingleFrameRequest {
  std::vector<HardwareBuffer> inputBuffers;
  std::vector<common::inputextras::InputExtras> inputExtras;
};

struct ProcessRequest {
  std::vector<SingleFrameRequest> singleFrameRequests;
};

struct SingleFrameResponse {
  std::vector<HardwareBuffer> outputBuffers;
  ::aidl::android::hardware::common::NativeHandle fence;
};

// The caller passes the output buffers in it and gets the fence back.
struct ProcessResponse {
  std::vector<SingleFrameResponse> singleFrameResponse;
};

struct FormatCapability {
  int32_t pixelFormat = 0;
  int32_t alignment = 0;
};

struct ScalingCapabilities {
  std::vector<FormatCapability> inputFormats;
  std::vector<FormatCapability> outputFormats;
  int32_t value = 0;
  std::array<int32_t, 8> sizeLimits{};
};

struct BlendingModeCapabilities {
  std::vector<FormatCapability> inputFormats;
  std::vector<FormatCapability> weightMapFormats;
  std::vector<FormatCapability> maskFormats;
  std::vector<FormatCapability> offsetMapFormats;
  std::vector<FormatCapability> outputFormats;
  int32_t minWidth = 0;
  int32_t minHeight = 0;
  int32_t maxWidth = 0;
  int32_t maxHeight = 0;
};

struct BlendingCapabilities {
  std::optional<BlendingModeCapabilities> linearCombination;
  std::optional<BlendingModeCapabilities> alphaBlendingWithOffset;
  std::optional<BlendingModeCapabilities> alphaBlendingWithoutOffset;
};

struct ImageProcessingCapabilities {
  std::optional<ScalingCapabilities> scaling;
  std::optional<BlendingCapabilities> blending;
};

class IImageProcessingHalSession : public ndk::Interface<IImageProcessingHalSession> {
 public:
  static constexpr char descriptor[] = "com.vorivu.android.imageprocessing.hal.IImageProcessingHalSession";

  virtual ndk::ScopedAStatus process(const ProcessRequest& request, ProcessResponse* response) = 0;
  virtual ndk::ScopedAStatus processAsync(const ProcessRequest& request, ProcessResponse* response) = 0;
  virtual ndk::ScopedAStatus close() = 0;
};

class IImageProcessingHal : public ndk::Interface<IImageProcessingHal> {
 public:
  static constexpr char descriptor[] = "com.vorivu.android.imageprocessing.hal.IImageProcessingHal";

  virtual ndk::ScopedAStatus getCapabilities(ImageProcessingCapabilities* capabilities) = 0;
  virtual ndk::ScopedAStatus createSession(const common::sessionconfig::SessionConfig& config,
                                           std::shared_ptr<IImageProcessingHalSession>* session) = 0;
};

using BnImageProcessingHalSession = IImageProcessingHalSession;
using BnImageProcessingHal = IImageProcessingHal;

}  // namespace hal

}  // namespace aidl::com::vorivu::android::imageprocessing

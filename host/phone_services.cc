#include "host/phone_services.h"

#include <fmt/format.h>

#include <utility>

#include "host/console.h"
#include "platform/android/properties.h"
#include "platform/android/services/image_processing.h"
#include "platform/android/services/intelligent_camera.h"
#include "platform/android/services/simulated_services.h"

namespace host {
namespace {

namespace ip = aidl::com::vorivu::android::imageprocessing;
namespace intelligent = aidl::com::vorivu::android::rezaz::intelligentcamerahal;
using aidl::android::hardware::HardwareBuffer;
using android::vorivu_camera_hal::Stream;

template <typename Service>
std::string InstanceOf() {
  return std::string(Service::descriptor) + "/default";
}

template <typename Service>
std::shared_ptr<Service> Find() {
  return Service::fromBinder(ndk::SpAIBinder(AServiceManager_checkService(InstanceOf<Service>().c_str())));
}

std::string InstanceOf(ServiceOption service) {
  return service == ServiceOption::kScale ? InstanceOf<ip::hal::IImageProcessingHal>()
                                          : InstanceOf<intelligent::IIntelligentCameraHal>();
}

AHardwareBuffer_Desc Describe(const Stream& stream) {
  return {.width = stream.width,
          .height = stream.height,
          .layers = 1,
          .format = static_cast<uint32_t>(stream.format),
          .usage = stream.usage};
}

ip::common::sessionconfig::SessionConfig ScalingConfig(const Stream& source, const Stream& target) {
  const auto size_of = [](const Stream& stream) {
    return ip::common::sessionconfig::Size{static_cast<int32_t>(stream.width), static_cast<int32_t>(stream.height)};
  };
  ip::common::sessionconfig::SessionConfig config;
  config.singleFrameProcessingConfigs.emplace_back()
      .set<ip::common::sessionconfig::SingleFrameProcessingConfigTag::scalingConfig>(
          ip::common::sessionconfig::ScalingConfig{size_of(source),
                                                   static_cast<int32_t>(source.format),
                                                   static_cast<int32_t>(target.format),
                                                   {size_of(target)}});
  return config;
}

class PrintingClient : public intelligent::BnIntelligentCameraCallback {
 public:
  ndk::ScopedAStatus onCameraData(const std::vector<intelligent::CameraData>& data) override {
    for (const intelligent::CameraData& record : data) {
      const size_t faces = record.faceInfo && record.faceInfo->faces ? record.faceInfo->faces->size() : 0;
      Print(fmt::format("record {}: {} faces, {} subjects\n", record.sequence, faces,
                        record.subjectInfo ? record.subjectInfo->count : 0));
    }
    return ndk::ScopedAStatus::ok();
  }
  ndk::ScopedAStatus onError(intelligent::ErrorCode /*code*/, const std::string& message) override {
    Print(fmt::format("the intelligent-camera service ends: {}\n", message));
    return ndk::ScopedAStatus::ok();
  }
};

class RealSubscription : public SceneSubscription {
 public:
  RealSubscription(std::shared_ptr<intelligent::IIntelligentCameraHal> service, std::shared_ptr<PrintingClient> client)
      : service_(std::move(service)), client_(std::move(client)) {}
  ~RealSubscription() override { service_->endSession(client_); }

 private:
  const std::shared_ptr<intelligent::IIntelligentCameraHal> service_;
  const std::shared_ptr<PrintingClient> client_;
};

}  // namespace

void DeclareCameraService(ServiceOption service) {
  if (service == ServiceOption::kNone) return;
  platform::DeclareService(InstanceOf(service));
  if (service == ServiceOption::kIntelligent) {
    platform::ForceProperty("vendor.camera.debug.enable_intelligent_camera_hal", "true");
  }
}

void RemoveCameraService(ServiceOption service) {
  if (service != ServiceOption::kNone) platform::RemoveService(InstanceOf(service));
}

void SetThermalLevel(int level) {
  constexpr float kCoolCelsius = 25;
  constexpr float kCelsiusPerLevel = 5;
  platform::GetSimulatedThermal()->SetSkin(kCoolCelsius + kCelsiusPerLevel * level,
                                           static_cast<aidl::android::hardware::thermal::ThrottlingSeverity>(level));
}

void PrintPowerHints() {
  for (const auto& [name, hint] : platform::GetSimulatedPower()->TakeHints()) {
    if (const bool* const enabled = std::get_if<bool>(&hint)) {
      Print(fmt::format("power: {} {}\n", name, *enabled ? "on" : "off"));
    } else if (const int32_t milliseconds = std::get<int32_t>(hint); milliseconds < 0) {
      Print(fmt::format("power: {} ends\n", name));
    } else if (milliseconds == INT32_MAX) {
      Print(fmt::format("power: {} until it ends\n", name));
    } else {
      Print(fmt::format("power: {} for {} ms\n", name, milliseconds));
    }
  }
}

HardwareBuffer ScaleThroughService(const Stream& source, buffer_handle_t picture, const Stream& target,
                                   std::string* error) {
  HardwareBuffer input, scaled;
  AHardwareBuffer* buffer = nullptr;
  const AHardwareBuffer_Desc source_description = Describe(source);
  const AHardwareBuffer_Desc target_description = Describe(target);
  if (AHardwareBuffer_createFromHandle(&source_description, picture, AHARDWAREBUFFER_CREATE_FROM_HANDLE_METHOD_CLONE,
                                       &buffer) == 0) {
    input.reset(buffer);
  }
  if (AHardwareBuffer_allocate(&target_description, &buffer) == 0) scaled.reset(buffer);

  ip::hal::ProcessRequest request;
  request.singleFrameRequests.emplace_back().inputBuffers.push_back(std::move(input));
  ip::hal::ProcessResponse response;
  response.singleFrameResponse.emplace_back().outputBuffers.push_back(std::move(scaled));

  const auto service = Find<ip::hal::IImageProcessingHal>();
  std::shared_ptr<ip::hal::IImageProcessingHalSession> session;
  if (service == nullptr || !service->createSession(ScalingConfig(source, target), &session).isOk() ||
      !session->process(request, &response).isOk()) {
    *error = "the image-processing service does not scale the picture; the log above may say why";
    return {};
  }
  return std::move(response.singleFrameResponse[0].outputBuffers[0]);
}

std::unique_ptr<SceneSubscription> SceneSubscription::Start(std::string* error) {
  const auto service = Find<intelligent::IIntelligentCameraHal>();
  if (service == nullptr) {
    *error = "this device has no intelligent-camera service";
    return nullptr;
  }
  auto client = ndk::SharedRefBase::make<PrintingClient>();
  const auto status =
      service->createSession({.dataTypes = {intelligent::DataType::kFace, intelligent::DataType::kSubject},
                              .deliveryStrategy = intelligent::DeliveryStrategy::kOnEvent},
                             client);
  if (status.isOk()) return std::make_unique<RealSubscription>(service, std::move(client));
  *error = fmt::format("the intelligent-camera service refuses: {}", status.getMessage());
  return nullptr;
}

}  // namespace host

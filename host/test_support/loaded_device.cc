#include "host/test_support/loaded_device.h"

#include <utility>

#include "host/device_root.h"
#include "platform/imaging_driver/machine.h"

namespace host {

LoadedDevice::LoadedDevice(const Device* device, const std::vector<std::string>& properties,
                           const std::function<void()>& before_start) {
  SetProperty("ro.hardware", std::string(device->name));
  SetProperty("vendor.camera.sim.eeprom_dir", "");  // so that they are programmed afresh
  for (const std::string& property : properties) {
    const size_t equals = property.find('=');
    CHECK_NE(equals, property.npos) << property;
    SetProperty(property.substr(0, equals), property.substr(equals + 1));
  }
  std::string error;
  CHECK(SetUpDeviceRoot("", &error)) << error;
  imaging_driver::Machine::Replace(nullptr);
  if (before_start) before_start();
  service_ = CameraService::Start(device->Library(), &error);
  CHECK(service_ != nullptr) << error;
}

LoadedDevice::~LoadedDevice() {
  cameras_.clear();
  service_.reset();
  imaging_driver::Machine::Replace(nullptr);
  while (!properties_.empty()) properties_.pop_front();
}

std::unique_ptr<PhotoSession> LoadedDevice::Open(uint32_t id, const std::vector<std::string>& streams,
                                                 SessionOptions options) {
  return std::make_unique<PhotoSession>(camera(id), MakeStreams(id, streams), std::move(options), warnings_);
}

std::vector<hal::Stream> LoadedDevice::MakeStreams(uint32_t id, const std::vector<std::string>& texts) {
  std::vector<hal::Stream> streams;
  for (const std::string& text : texts) {
    StreamOption option;
    CHECK(ParseStreamOption(text, option)) << text << " is no stream";
    std::string error;
    const std::optional<hal::Stream> stream = camera(id).MakeStream(streams.size(), option, &error);
    CHECK(stream.has_value()) << error;
    streams.push_back(*stream);
  }
  return streams;
}

const Camera& LoadedDevice::camera(uint32_t id) {
  platform::MutexLock lock(cameras_mutex_);
  std::unique_ptr<Camera>& camera = cameras_[id];
  lock.unlock();
  std::string error;
  if (camera == nullptr) camera = service_->GetCamera(id, &error);
  CHECK(camera != nullptr) << error;
  return *camera;
}

}  // namespace host

// A device that passes everything on to a real one, except what a test changes: a driver that is older, or lies.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "rezaz/qmis/device/device.h"

namespace rezaz {

class TamperedDevice : public Device {
 public:
  explicit TamperedDevice(std::unique_ptr<Device> device) : device_(std::move(device)) {}

  // Changes the driver's answer to every such command.
  template <typename Packet>
  void Tamper(qmis_cmd_id id, std::function<void(Packet&)> change) {
    tamper_ = [id, change = std::move(change)](qmis_cmd_header& header) {
      if (header.id == id) change(reinterpret_cast<Packet&>(header));
    };
  }
  void SetFeatures(std::string text) { features_ = std::move(text); }

  StatusOr<int64_t> Read(void* data, size_t size) override {
    if (!features_) return device_->Read(data, size);
    return features_->copy(static_cast<char*>(data), size);
  }
  Status Ioctl(uint32_t request, void* argument) override {
    Status status = device_->Ioctl(request, argument);
    if (tamper_) tamper_(*static_cast<qmis_cmd_header*>(argument));
    return status;
  }
  Status Wait(uint32_t events, Duration timeout) override { return device_->Wait(events, timeout); }
  Status Abort() override { return device_->Abort(); }
  DevicePlatformType GetDevicePlatformType() const override { return device_->GetDevicePlatformType(); }
  int GetFd() const override { return device_->GetFd(); }

 private:
  const std::unique_ptr<Device> device_;
  std::function<void(qmis_cmd_header&)> tamper_;
  std::optional<std::string> features_;
};

}  // namespace rezaz

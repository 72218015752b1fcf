// Services of the camera's companion application: binding to its other services, and configuration. Their instances are
// descriptor + "/default".
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/android/binder.h"

namespace aidl::com::vorivu::orlex::camera::services::binder {

class IServiceConnection : public ndk::Interface<IServiceConnection> {
 public:
  static constexpr char descriptor[] = "com.vorivu.orlex.camera.services.binder.IServiceConnection";

  virtual ndk::ScopedAStatus onBindingDied() = 0;
  virtual ndk::ScopedAStatus onNullBinding() = 0;
  virtual ndk::ScopedAStatus onServiceConnected(const ndk::SpAIBinder& service) = 0;
  virtual ndk::ScopedAStatus onServiceDisconnected() = 0;
};

class IServiceBinder : public ndk::Interface<IServiceBinder> {
 public:
  static constexpr char descriptor[] = "com.vorivu.orlex.camera.services.binder.IServiceBinder";

  virtual ndk::ScopedAStatus bind(const std::string& serviceName,
                                  const std::shared_ptr<IServiceConnection>& connection) = 0;
  virtual ndk::ScopedAStatus unbind(const std::shared_ptr<IServiceConnection>& connection) = 0;
};

using BnServiceConnection = IServiceConnection;
using BnServiceBinder = IServiceBinder;

}  // namespace aidl::com::vorivu::orlex::camera::services::binder

namespace aidl::com::vorivu::orlex::camera::services::varekconfigprovider {

struct ConfigUpdate {
  std::string key;
  int64_t timestamp = 0;
  std::vector<uint8_t> config;
};

class IRezazConfigProvider : public ndk::Interface<IRezazConfigProvider> {
 public:
  static constexpr char descriptor[] = "com.vorivu.orlex.camera.services.varekconfigprovider.IRezazConfigProvider";

  // The bytes are a serialized RezazConfig.
  virtual ndk::ScopedAStatus getConfig(const std::string& cameraId, std::vector<uint8_t>* config) = 0;
  virtual ndk::ScopedAStatus updateConfig(const std::vector<ConfigUpdate>& updates) = 0;
};

using BnRezazConfigProvider = IRezazConfigProvider;

}  // namespace aidl::com::vorivu::orlex::camera::services::varekconfigprovider

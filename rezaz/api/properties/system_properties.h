// Typed reads and writes of system properties. Thread-safe.
//
//   const std::string build = SystemProperties::GetInstance().Get("ro.build.type", "user");
//
// Properties of the camera are declared, with their default and purpose: see property.h.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// Where the values come from; as it stands, the platform's own properties.
class SystemPropertyProxy {
 public:
  virtual ~SystemPropertyProxy() = default;

  // Empty when unset.
  virtual std::string Get(const std::string& key) const;

  // 0 when done.
  virtual int Set(const std::string& key, const std::string& value);
};

class SystemProperties {
 public:
  static SystemProperties& GetInstance();

  // The proxy is not owned; null returns to the platform's own. No call is inside the old one afterwards.
  void SetProxy(SystemPropertyProxy* proxy);

  // NotFound when the property is unset or empty.
  StatusOr<std::string> Get(std::string_view key) const;
  std::string Get(std::string_view key, std::string_view default_value) const;

  // T is bool, int32_t, uint32_t, int64_t, uint64_t, float, double or std::string, parsed as in strings.h.
  // NotFound as above; InvalidArgument when the value does not parse.
  template <typename T>
  StatusOr<T> GetAs(std::string_view key) const;

  Status Set(std::string_view key, std::string_view value);

 private:
  SystemProperties() = default;

  SystemPropertyProxy platform_proxy_;
  mutable SharedMutex mutex_;  // also held while the proxy is called
  SystemPropertyProxy* proxy_ ABSL_GUARDED_BY(mutex_) = &platform_proxy_;
};

// These give the default for a property that is unset or does not parse, and for an empty key.
bool GetBoolProperty(std::string_view key, bool default_value);
int32_t GetIntProperty(std::string_view key, int32_t default_value);

// Tries "persist." + key before it gives the default.
int32_t GetIntPropertyWithPersistFallback(std::string_view key, int32_t default_value);

}  // namespace rezaz

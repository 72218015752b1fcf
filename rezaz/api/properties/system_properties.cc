#include "rezaz/api/properties/system_properties.h"

#include <concepts>
#include <optional>

#include "platform/android/properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

template <std::integral Int>
bool Parse(std::string_view text, Int* out) {
  return SimpleAtoi(text, out);
}
bool Parse(std::string_view text, bool* out) { return SimpleAtob(text, out); }
bool Parse(std::string_view text, float* out) { return SimpleAtof(text, out); }
bool Parse(std::string_view text, double* out) { return SimpleAtod(text, out); }
bool Parse(std::string_view text, std::string* out) {
  *out = text;
  return !text.empty();
}

// Unlike GetAs, builds no error text: most of the debug properties read this way are unset.
template <typename T>
std::optional<T> TryGet(std::string_view key) {
  T value{};
  if (key.empty() || !Parse(SystemProperties::GetInstance().Get(key, ""), &value)) return std::nullopt;
  return value;
}

}  // namespace

std::string SystemPropertyProxy::Get(const std::string& key) const { return android::base::GetProperty(key, ""); }

int SystemPropertyProxy::Set(const std::string& key, const std::string& value) {
  return property_set(key.c_str(), value.c_str());
}

SystemProperties& SystemProperties::GetInstance() {
  [[clang::no_destroy]] static SystemProperties instance;
  return instance;
}

void SystemProperties::SetProxy(SystemPropertyProxy* proxy) {
  MutexLock lock(mutex_);
  proxy_ = proxy != nullptr ? proxy : &platform_proxy_;
}

StatusOr<std::string> SystemProperties::Get(std::string_view key) const { return GetAs<std::string>(key); }

std::string SystemProperties::Get(std::string_view key, std::string_view default_value) const {
  ReaderLock lock(mutex_);
  std::string value = proxy_->Get(std::string(key));
  if (value.empty()) value = default_value;
  return value;
}

template <typename T>
StatusOr<T> SystemProperties::GetAs(std::string_view key) const {
  const std::string text = Get(key, "");
  if (text.empty()) return NotFoundError(StrCat("System property ", key, " is not set"));
  T value{};
  if (!Parse(text, &value)) {
    return InvalidArgumentError(StrCat("System property ", key, " has the value ", text, ", which does not parse"));
  }
  return value;
}

template StatusOr<bool> SystemProperties::GetAs(std::string_view) const;
template StatusOr<int32_t> SystemProperties::GetAs(std::string_view) const;
template StatusOr<uint32_t> SystemProperties::GetAs(std::string_view) const;
template StatusOr<int64_t> SystemProperties::GetAs(std::string_view) const;
template StatusOr<uint64_t> SystemProperties::GetAs(std::string_view) const;
template StatusOr<float> SystemProperties::GetAs(std::string_view) const;
template StatusOr<double> SystemProperties::GetAs(std::string_view) const;
template StatusOr<std::string> SystemProperties::GetAs(std::string_view) const;

Status SystemProperties::Set(std::string_view key, std::string_view value) {
  ReaderLock lock(mutex_);
  if (proxy_->Set(std::string(key), std::string(value)) == 0) return OkStatus();
  return UnknownError(StrCat("Failed to set system property ", key));
}

bool GetBoolProperty(std::string_view key, bool default_value) { return TryGet<bool>(key).value_or(default_value); }

int32_t GetIntProperty(std::string_view key, int32_t default_value) {
  return TryGet<int32_t>(key).value_or(default_value);
}

int32_t GetIntPropertyWithPersistFallback(std::string_view key, int32_t default_value) {
  if (key.empty()) return default_value;
  if (const auto value = TryGet<int32_t>(key)) return *value;
  return GetIntProperty(StrCat("persist.", key), default_value);
}

template <typename T>
std::optional<T> Property<T>::Find() const {
  return TryGet<T>(name);
}

template <typename T>
T Property<T>::GetWithPersistFallback() const {
  if (std::optional<T> value = Find()) return *std::move(value);
  return TryGet<T>(StrCat("persist.", name)).value_or(T(default_value));
}

template struct Property<bool>;
template struct Property<int32_t>;
template struct Property<uint32_t>;
template struct Property<int64_t>;
template struct Property<uint64_t>;
template struct Property<float>;
template struct Property<double>;
template struct Property<std::string>;

}  // namespace rezaz

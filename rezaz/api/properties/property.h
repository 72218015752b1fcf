// A system property, declared once beside its user with its type, default and purpose. tools/properties.py lists them.
//
//   constexpr Property<bool> kForceTuningOn{"vendor.camera.debug.force_tuning_on", true, "false: no tuning node"};
//   if (kForceTuningOn.Get()) ...
//
// Every read asks the platform: read when a graph is built, not for each frame, unless the value is meant to be live.
#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

namespace rezaz {

// T is bool, int32_t, uint32_t, int64_t, uint64_t, float, double or std::string.
template <typename T>
struct Property {
  T Get() const { return Find().value_or(T(default_value)); }

  // Empty when it is unset or does not parse. For a property that overrides a computed value.
  std::optional<T> Find() const;

  // Tries "persist." + name before it gives the default.
  T GetWithPersistFallback() const;

  std::string_view name;
  std::conditional_t<std::same_as<T, std::string>, std::string_view, T> default_value;
  std::string_view purpose;
};

}  // namespace rezaz

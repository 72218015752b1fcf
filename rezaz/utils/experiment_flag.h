// A switch that a server can change in the field: a flag of the namespace "camera_native".
//
//   if (ExperimentFlag("reclaim_donated_memory_flag", false).GetBoolValue()) ...
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace rezaz {

class ExperimentFlag {
 public:
  // The text of `name` must outlive the flag.
  constexpr ExperimentFlag(std::string_view name, int32_t default_value) : name_(name), default_(default_value) {}

  // Read anew at every call. A flag that is unset or does not parse gives the default.
  int32_t GetIntValue() const;
  bool GetBoolValue() const;

  // None when the flag is unset.
  static std::optional<std::string> GetRawValue(std::string_view name);

 private:
  std::string_view name_;
  int32_t default_;
};

}  // namespace rezaz

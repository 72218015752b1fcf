// The products that the host can play the framework of.
#pragma once

#include <algorithm>
#include <string_view>

namespace host {

struct Device {
  std::string_view name;  // on the command line and in "ro.hardware"
  std::string_view library;
  std::string_view root;  // beside the program
};

inline constexpr Device kDevices[] = {
    {"vistelpro", "librezaz_hwl.so", "camera_root"},
    {"bench", "librezaz_hwl_bench.so", "camera_root_bench"},
};
inline constexpr const Device* kTablet = &kDevices[0];
inline constexpr const Device* kBench = &kDevices[1];

// Null when there is none of that name.
inline const Device* FindDevice(std::string_view name) {
  const auto found = std::ranges::find(kDevices, name, &Device::name);
  return found == std::end(kDevices) ? nullptr : found;
}

}  // namespace host

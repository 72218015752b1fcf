// The products that the host can play the framework of.
#pragma once

#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>

namespace host {

struct Device {
  std::string Library() const;
  std::string Root() const;  // beside the program

  std::string_view name;  // on the command line and in "ro.hardware"
  std::string_view description;
};

// The first is the tablet, whose files are named after no product. The others' are built when they have a folder
// rezaz/products/NAME/library/.
inline constexpr Device kDevices[] = {
    {"vistelpro", "the tablet"},
    {"bench", "the test equipment"},
};
inline constexpr const Device* kTablet = &kDevices[0];
inline constexpr const Device* kBench = &kDevices[1];

inline std::string Device::Library() const {
  return name == kTablet->name ? "librezaz_hwl.so" : "librezaz_hwl_" + std::string(name) + ".so";
}

inline std::string Device::Root() const {
  return name == kTablet->name ? "camera_root" : "camera_root_" + std::string(name);
}

// Null when there is none of that name.
inline const Device* FindDevice(std::string_view name) {
  const auto found = std::ranges::find(kDevices, name, &Device::name);
  return found == std::end(kDevices) ? nullptr : found;
}

}  // namespace host

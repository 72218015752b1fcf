#include "host/device_root.h"

#include <fmt/format.h>

#include <cerrno>
#include <cstring>

#include "platform/android/camera_package.h"
#include "platform/android/properties.h"
#include "platform/android/sysfs.h"
#include "platform/imaging_driver/factory_calibration.h"

namespace host {
namespace {

constexpr char kRootProperty[] = "ro.vendor.camera.root";
constexpr char kEepromProperty[] = "vendor.camera.sim.eeprom_dir";

// Unless the user brings EEPROMs of their own.
bool ProvideEeproms(const std::string& directory) {
  if (!android::base::GetProperty(kEepromProperty, "").empty()) return true;
  platform::ForceProperty(kEepromProperty, directory);
  return imaging_driver::ProgramEeproms(directory, CurrentDevice().name);
}

}  // namespace

std::filesystem::path ProgramDirectory() {
  std::error_code ignored;
  return std::filesystem::read_symlink("/proc/self/exe", ignored).parent_path();
}

const Device& CurrentDevice() {
  const Device* const device = FindDevice(android::base::GetProperty("ro.hardware", ""));
  return device != nullptr ? *device : *kTablet;
}

bool SetUpDeviceRoot(std::filesystem::path root, std::string* error) {
  if (root.empty()) root = android::base::GetProperty(kRootProperty, ProgramDirectory() / CurrentDevice().Root());
  std::error_code failure;
  root = std::filesystem::absolute(root, failure);
  if (!failure) std::filesystem::create_directories(root / "data/vendor/camera", failure);
  if (failure || !platform::CreateSysfsNodes(root) || !platform::InstallCameraPackage(root, CurrentDevice().name) ||
      !ProvideEeproms(root / "eeproms")) {
    *error = fmt::format("cannot write {}: {}", root.string(), failure ? failure.message() : std::strerror(errno));
    return false;
  }
  platform::ForceProperty(kRootProperty, root);
  return true;
}

}  // namespace host

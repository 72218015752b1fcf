// The bench: test equipment on the product's chip, with four camera modules that have what the product's lack.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "platform/imaging_driver/camera_module.h"
#include "platform/imaging_driver/device_table.h"

namespace imaging_driver {

inline constexpr std::string_view kBenchDevice = "bench";  // the value of "ro.hardware"

std::span<const CameraModuleSpec> BenchModules();  // wide, ultra-wide, tele, front
std::vector<DeviceRow> BenchDeviceRows();          // without the chip's

// The bench's for its name, the product's for any other.
std::span<const CameraModuleSpec> ModulesOf(std::string_view device);

}  // namespace imaging_driver

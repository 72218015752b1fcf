// The hardware of each product that the machine can be, beside the chip, which all have.
#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "platform/imaging_driver/camera_module.h"
#include "platform/imaging_driver/device_model.h"

namespace imaging_driver {

// A device of one register block.
struct Peripheral {
  std::string_view name;  // KIND-PRODUCT-MODULE; a part of the lens acts on the module whose sensor ends alike
  std::unique_ptr<DeviceModel> (*make_model)(DeviceHost& host);
};

struct ProductHardware {
  std::string_view name;  // the value of "ro.hardware"
  std::span<const CameraModuleSpec> modules;
  std::span<const Peripheral> peripherals = {};  // beside the modules' sensors and EEPROMs
};

// Null when there is none of that name.
const ProductHardware* FindProductHardware(std::string_view name);

}  // namespace imaging_driver

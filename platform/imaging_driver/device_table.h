// The devices of the simulated machine, each with the model behind it.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "platform/imaging_driver/device_model.h"

namespace imaging_driver {

template <class Model>
std::unique_ptr<DeviceModel> MakeModel(DeviceHost& host) {
  return std::make_unique<Model>(host);
}

struct DeviceRow {
  DeviceDescription description;
  std::unique_ptr<DeviceModel> (*make_model)(DeviceHost& host) = MakeModel<DeviceModel>;  // a plain register file
};

// The chip's rows, and those of the product that has this name in "ro.hardware".
std::vector<DeviceRow> DeviceTable(std::string_view device);

}  // namespace imaging_driver

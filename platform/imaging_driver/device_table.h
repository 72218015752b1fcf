// The devices of the simulated machine, each with the model behind it.
#pragma once

#include <memory>
#include <vector>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/products.h"

namespace imaging_driver {

template <class Model>
std::unique_ptr<DeviceModel> MakeModel(DeviceHost& host) {
  return std::make_unique<Model>(host);
}

struct DeviceRow {
  DeviceDescription description;
  std::unique_ptr<DeviceModel> (*make_model)(DeviceHost& host) = MakeModel<DeviceModel>;  // a plain register file
};

// The chip's rows, and those that follow from the product's hardware, if there is one.
std::vector<DeviceRow> DeviceTable(const ProductHardware* product);

}  // namespace imaging_driver

// Takes the steps of the chip's device context for a product, which adds only data.
#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/products/common/product_model_data.h"
#include "rezaz/silo/hardware/socs/ruz/device_context/ruz_device_context.h"

namespace rezaz {

// What a product has and wants, for all the steps.
struct ProductSetup : RuzControllerOptions {
  DpmOptions dpm;                 // without its opener
  bool secure_operation = false;  // the product has secure sessions
  std::function<std::shared_ptr<ModelSpecificDataController>(const ModelDataSources&)> make_model_data;
};

class ProductDeviceContext : public RuzDeviceContext {
 protected:
  // Makes every driver and controller. The opener is used during the call only.
  Status Build(ProductSetup setup, const RealDeviceFactory& device_opener);
};

// What all products have and want: the DSP, a display, a rear spectral sensor, and the features in software.
ProductSetup CommonProductSetup();

// The steps that come before and after a product's own, for CreateDeviceContext.
StatusOr<std::unique_ptr<DeviceContext>> MakeDeviceContext(
    const std::function<StatusOr<std::unique_ptr<DeviceContext>>(const RealDeviceFactory&)>& create);

// FailedPrecondition on a device that is not the product's.
template <typename Context>
StatusOr<std::unique_ptr<DeviceContext>> MakeDeviceContext(std::string_view class_name, std::string_view device_name) {
  if (Context::SupportsDevice(device_name)) return MakeDeviceContext(Context::Create);
  return FailedPreconditionErrorBuilder() << class_name << " does not support current device " << device_name;
}

}  // namespace rezaz

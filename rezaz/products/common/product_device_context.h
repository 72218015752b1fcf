// Takes the steps of the chip's device context for a product, which adds only data:
//
//   class PhoneDeviceContext : public ProductDeviceContext<PhoneDeviceContext> {
//    public:
//     static constexpr char kDeviceName[] = "phone";
//     static constexpr uint32_t kDeviceIdentifier = 11;  // a ProductId, which numbers the modules for tuning
//
//     static ProductSetup MakeSetup();
//   };
//
// The product's library then has the factory functions of rezaz/products/factory/.
#pragma once

#include <functional>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/products/common/product_model_data.h"
#include "rezaz/silo/hardware/socs/ruz/device_context/ruz_device_context.h"

namespace rezaz {

// What a product has and wants, for all the steps. Its name and identifier are filled in.
struct ProductSetup : RuzControllerOptions {
  DpmOptions dpm;                 // without its opener
  bool secure_operation = false;  // the product has secure sessions
  std::function<std::shared_ptr<ModelSpecificDataController>(const ModelDataSources&)> make_model_data;
};

class ProductDeviceContextBase : public RuzDeviceContext {
 protected:
  // Makes every driver and controller. The opener is used during the call only.
  Status Build(ProductSetup setup, const RealDeviceFactory& device_opener);

  void AddOwnControllers() {}  // a product may have its own
};

template <typename Product>
class ProductDeviceContext : public ProductDeviceContextBase {
 public:
  static bool SupportsDevice(std::string_view device_name) { return device_name == Product::kDeviceName; }

  // The opener is used during the call only.
  static StatusOr<std::unique_ptr<DeviceContext>> Create(const RealDeviceFactory& device_opener) {
    ProductSetup setup = Product::MakeSetup();
    setup.device_name = Product::kDeviceName;
    setup.tuning_device_code = Product::kDeviceIdentifier;
    auto context = std::make_unique<Product>();
    RETURN_IF_ERROR(context->Build(std::move(setup), device_opener));
    context->AddOwnControllers();
    return std::unique_ptr<DeviceContext>(std::move(context));
  }

  static std::vector<SensorModuleInfo> GetSensorStaticDescriptions() {
    ProductSetup setup = Product::MakeSetup();
    std::vector<SensorModuleInfo> descriptions;
    for (SensorModuleDescription& sensor : setup.sensor_modules) {
      descriptions.push_back(std::move(sensor.description));
    }
    return descriptions;
  }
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

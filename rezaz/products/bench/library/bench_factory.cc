// The factory functions for the bench.

#include "rezaz/products/bench/bench_device_context.h"
#include "rezaz/products/factory/device_context_factory.h"

namespace rezaz {

StatusOr<std::unique_ptr<DeviceContext>> CreateDeviceContext(std::string_view device_name) {
  return MakeDeviceContext<BenchDeviceContext>("BenchDeviceContext", device_name);
}

std::vector<SensorModuleInfo> GetProductSensorDescriptions() {
  return BenchDeviceContext::GetSensorStaticDescriptions();
}

}  // namespace rezaz

#include "rezaz/products/factory/device_context_factory.h"

#include "rezaz/products/vistelpro/vistelpro_device_context.h"

#ifndef REZAZ_DEVICE_CONTEXT_CLASS
#define REZAZ_DEVICE_CONTEXT_CLASS VistelProDeviceContext
#endif

#define REZAZ_QUOTE(name) #name
#define REZAZ_NAME_OF(macro) REZAZ_QUOTE(macro)

namespace rezaz {

StatusOr<std::unique_ptr<DeviceContext>> CreateDeviceContext(std::string_view device_name) {
  return MakeDeviceContext<REZAZ_DEVICE_CONTEXT_CLASS>(REZAZ_NAME_OF(REZAZ_DEVICE_CONTEXT_CLASS), device_name);
}

std::vector<SensorModuleInfo> GetProductSensorDescriptions() {
  return REZAZ_DEVICE_CONTEXT_CLASS::GetSensorStaticDescriptions();
}

}  // namespace rezaz

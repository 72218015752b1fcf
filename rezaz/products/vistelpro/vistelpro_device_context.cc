/*
 * Puts together the setup of the product: the common one, extended by the two camera modules and a
 * few choices.
 */
#include "rezaz/products/vistelpro/vistelpro_device_context.h"

#include <memory>

#include "rezaz/products/common/fyrax_module.h"
#include "rezaz/products/vistelpro/model_specific_data_controller.h"

namespace rezaz {

// The model data is made later, when the callback is given its sources. The callback captures
// nothing, so it doesn't depend on the lifetime of anything here.
ProductSetup VistelProDeviceContext::MakeSetup() {
  constexpr int32_t kGenericPowerThrottle = 2;
  ProductSetup setup = CommonProductSetup();
  AddFyraxModule(kFyraxRear, setup);
  AddFyraxModule(kFyraxFront, setup);
  setup.dpm.inflight_increase_only = true;
  setup.power_throttle_kind = kGenericPowerThrottle;
  setup.make_model_data = [](const ModelDataSources& sources) {
    return std::make_shared<VistelProModelSpecificDataController>(sources.sensor_properties, sources.auto_exposure,
                                                                  sources.auto_focus, sources.auto_white_balance,
                                                                  sources.calibration);
  };
  return setup;
}

}  // namespace rezaz

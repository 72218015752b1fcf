// The drivers of the parts that move or help a lens, for the device lists of a product. Their registers are in
// platform/imaging_driver/lens_registers.h.
#pragma once

#include <memory>

#include "rezaz/drivers/actuator/actuator_driver.h"
#include "rezaz/drivers/amberlyn/amberlyn_driver.h"
#include "rezaz/drivers/amberlyn/discrete_value_mapper.h"
#include "rezaz/drivers/ois/ois_driver.h"
#include "rezaz/drivers/tof/tof_driver.h"

namespace rezaz {

class QmisClient;

std::unique_ptr<ActuatorDriver> MakeActuatorDriver(std::unique_ptr<QmisClient> client,
                                                   ActuatorStandbyKind standby_kind);
std::unique_ptr<OisDriver> MakeOisDriver(std::unique_ptr<QmisClient> client, const OisTraits& traits);
std::unique_ptr<AmberlynDriver> MakeApertureDriver(std::unique_ptr<QmisClient> client,
                                                   std::unique_ptr<DiscreteValueMapper> mapper);
std::unique_ptr<TofDriver> MakeTofDriver(std::unique_ptr<QmisClient> client);

}  // namespace rezaz

// Builds the device's scheduling configuration: the defaults, what chip and product want, and the debug properties.
#pragma once

#include <functional>

#include "rezaz/fabric/graph/scheduling_configuration.h"

namespace rezaz {

using SchedulingCustomizer = std::function<void(SchedulingConfiguration* configuration)>;

// `adjust` may be empty. The debug properties come after it, when "vendor.camera.debug.schedule.enable_tuning" is set
// on a build that is not for users.
SchedulingConfiguration MakeSchedulingConfiguration(const SchedulingCustomizer& adjust);

// The configuration with the overrides of "vendor.camera.debug.schedule.*". The override of a port group whose name is
// empty, has no colon or is taken is fatal.
SchedulingConfiguration MakeDebugScheduleConfiguration(SchedulingConfiguration base);

}  // namespace rezaz

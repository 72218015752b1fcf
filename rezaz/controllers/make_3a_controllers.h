// Chooses and makes the 3A controllers when a device is set up.
#pragma once

#include <memory>

#include "rezaz/api/status/status.h"

namespace rezaz {

class DeviceContext;
class ExternalActuatorInterface;
class Z3aParserController;
struct GenericDeviceContextOptions;

// Each of the four algorithms comes from the 3A library or, as options and properties say, is a built-in simple one.
// Returns what the library knows of lens positions, for the lens drivers; null when it has none.
StatusOr<std::shared_ptr<ExternalActuatorInterface>> Make3aControllers(const GenericDeviceContextOptions& options,
                                                                       std::shared_ptr<Z3aParserController> parser,
                                                                       DeviceContext& context);

}  // namespace rezaz

// Which lens actuators, stabilisers, aperture and ranging sensor the bench has. Between them they use every way in
// which such parts differ.
#pragma once

#include "rezaz/controllers/generic_device_context_options.h"

namespace rezaz::bench {

void AddLensEntries(GenericDeviceContextOptions& options);

}  // namespace rezaz::bench

// What the phase-detection processor can do: the sizes and inputs that it takes, and which core can serve whom.
// Everything that it refuses is InvalidArgument, unless said otherwise.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_registers.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_requirements.h"

namespace rezaz {

using PdpCoreRequirements = std::array<const PdpRequirements*, pdp::kNumCores>;  // null for a free core

Status CheckLicInputRequirement(const PdpRequirements& requirements);
Status CheckPdOutputLimits(const PdpCoreRequirements& cores, const PdpRequirements& requirements);

// ResourceExhausted when none of the cores that could serve the requirement is free.
StatusOr<int32_t> ChoosePdpChannel(const PdpCoreRequirements& cores, const PdpRequirements& requirements);

Status CheckRdmaImages(const FrontEndRoutingConfig& routing, const PdpFrameImages& images);

}  // namespace rezaz

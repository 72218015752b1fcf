// The register sequences of the phase-detection processor. They only append; the driver decides when they run.
#pragma once

#include <cstdint>

#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_rules.h"

namespace rezaz {

// The whole block.
void AppendCrashCleanup(IoEntryBuilder& io);  // also resets the pre-processor behind it
void AppendStart(IoEntryBuilder& io, ChipRevision chip_revision);
void ConfigureCorex(IoEntryBuilder& io, bool enabled);
void ConfigureLicDynamicAlloc(IoEntryBuilder& io, const PdpCoreRequirements& cores);

// One core, from its acquisition to its release. InvalidArgument for an output that is too small or too large.
Status ConfigureContextRegisters(IoEntryBuilder& io, int32_t core, const PdpRequirements& requirements,
                                 ChipRevision chip_revision);
void AppendCoreStop(IoEntryBuilder& io, int32_t core);

// One frame: the registers that differ from `saved`, and the addresses of its images, which are enrolled.
Status ApplyPdFrameConfiguration(IoEntryBuilder& io, int32_t core, const PdpFrameConfig& config,
                                 const PdpFrameConfig& saved);
Status ApplyDmaFrameConfiguration(IoEntryBuilder& io, int32_t core, const PdpFrameImages& images, QmisClient& client);

// For a core that the camera feeds: from the next frame on it reads this image, and then takes the camera's again.
Status AppendMemoryInput(IoEntryBuilder& io, int32_t core, const std::shared_ptr<Image>& image, QmisClient& client);
void AppendCameraInput(IoEntryBuilder& io, int32_t core);

}  // namespace rezaz

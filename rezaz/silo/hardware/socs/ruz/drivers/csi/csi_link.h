// Programs the hardware on one camera's path in front of the write DMAs: link, elastic buffer and multiplexers.
#pragma once

#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_routing.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_settings.h"

namespace rezaz {

// Those that are about the link do nothing for a routing without one.
Status EnableLinkInterrupts(QmisClient& client, const CsiRouting& routing, bool enable);
Status ConfigureLink(QmisClient& client, const CsiRouting& routing, const CsiSettings& settings);
Status SetLinkEnabled(QmisClient& client, const CsiRouting& routing, bool enable);            // whether frames pass
Status StopLink(QmisClient& client, const CsiRouting& routing, const CsiSettings& settings);  // counts from 0 again
void DumpLinkRegisters(QmisClient& client, const CsiRouting& routing);

Status ConfigureWdmaInput(QmisClient& client, const CsiRouting& routing);
Status DisconnectPdp(QmisClient& client, const CsiRouting& routing);
Status DumpPdpMuxStatus(QmisClient& client);

}  // namespace rezaz

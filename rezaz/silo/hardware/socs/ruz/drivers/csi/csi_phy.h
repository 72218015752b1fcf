// Programs the MIPI receiver PHY of one link, before the link is enabled.
#pragma once

#include <cstdint>

#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

// `lanes` are data lanes, or the trios of a C-PHY; `mipi_rate` is in bits per second and lane, and fatal when 0.
// InvalidArgument for a link that does not exist.
Status ConfigurePhy(QmisClient& client, int32_t link, int32_t lanes, uint64_t mipi_rate, bool is_cphy);

}  // namespace rezaz

// A frame's local tone mapping as a message and back, for the debug GUI and for dumps.
#pragma once

#include <memory>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"

namespace zeruzeve {
class LocalToneMappingDataV1;
}

namespace rezaz {

// Overwrites all of `proto`.
void LtmDataV1ToProto(const LocalToneMappingDataV1& data, zeruzeve::LocalToneMappingDataV1* proto);

// InvalidArgument when the message lacks a part or contradicts itself; Internal when its layout is not the one that
// data of its grid size has.
StatusOr<std::unique_ptr<LocalToneMappingDataV1>> LtmDataV1FromProto(const zeruzeve::LocalToneMappingDataV1& proto);

}  // namespace rezaz

#pragma once

#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"

namespace rezaz {

// Makes the grid's output an eighth, which leaves it room above white, and fits the global curve behind it to that.
// Fatal unless the grid has 16-bit entries.
void ScaleDownDezori(LocalToneMappingDataV1& ltm_data);

}  // namespace rezaz

// What the white-balance node makes of a result for those who study it afterwards.
#pragma once

#include <memory>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/core/data_types/three_a_payloads.h"

namespace rezaz {

// Gains and colour transform; with a debug blob also that and the main grids.
std::shared_ptr<CamDataDump> MakeAwbDump(const AwbControllerResult& result);

// Empty unless the result has frame data and grids.
std::shared_ptr<AwbBgStatsPack> MakeAwbBgStatsPack(const AwbControllerResult& result);

}  // namespace rezaz

// Marks what a scaler has added to a dump, so that its reader can tell which files and records belong together.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/fabric/node/node.h"

namespace rezaz {

// Gives the tuning records of one call of a context the identifier that its images have in their names.
void StampScalerDumpRecords(std::span<const std::shared_ptr<CamDataDumpMetadata>> records, int32_t dump_id,
                            const Node& node, const InputPort& image_input);

}  // namespace rezaz

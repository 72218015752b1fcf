// Keeps what a node of the capture-pipeline library was sent or gave, for the data dump.
#pragma once

#include <memory>
#include <span>

#include "rezaz/core/data_types/feature_dump_metadata.h"
#include "rezaz/murlane/mur_metadata_info.h"

namespace rezaz {

// Copies the values.
std::shared_ptr<const MurNodeDataMetadata> MakeMurNodeDataMetadata(bool is_input,
                                                                   std::span<const MurMetadataItem> items);

}  // namespace rezaz

// The part of the tuning debug record from which a block's translation can be repeated offline: the block's tuning and
// what else the translator was given.
#pragma once

#include <string_view>

#include "rezaz/api/metadata/opaque_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_metadata.h"

namespace rezaz {

// Several records of one block share a message. This is the name under which the record keeps it.
std::string_view GetTranslatorInputsKey(std::string_view record_name);

// `metadata` is what the driver recorded under that name, `holder` holds the message of its key. InvalidArgument when
// there is no record, or no tuning of the block; Unimplemented for a name that no driver uses.
Status FillTranslatorMetadata(std::string_view record_name, const OpaqueMetadata* metadata, TuningMetadata* holder);

}  // namespace rezaz

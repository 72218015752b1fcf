#include "rezaz/api/metadata/entry_checks.h"

#include <cstdlib>

#include "rezaz/api/log/log.h"

namespace rezaz {

void CheckTagHasType(uint32_t tag, int tag_type, int expected_type) {
  CHECK(tag_type != -1) << "Unknown tag " << tag << " (" << MetadataTagToStringSafe(tag) << ")";
  CHECK(tag_type == expected_type) << "Mismatched tag type: tag " << tag << " had type "
                                   << camera_metadata_type_names[tag_type] << ", expected "
                                   << camera_metadata_type_names[expected_type] << " (" << MetadataTagToStringSafe(tag)
                                   << ")";
}

void FailOnWriteAfterFinalize(const char* operation, uint32_t tag) {
  LOG(FATAL) << "Check failed: !finalized_ " << operation
             << " is called after the metadata is finalized, tag: " << MetadataTagToStringSafe(tag);
  std::abort();
}

}  // namespace rezaz

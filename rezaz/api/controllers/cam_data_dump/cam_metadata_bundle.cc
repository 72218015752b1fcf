#include "rezaz/api/controllers/cam_data_dump/cam_metadata_bundle.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

void CamMetadataBundle::AppendMetadata(const std::vector<std::shared_ptr<CamDataDumpMetadata>>& entries,
                                       std::string_view source_name) {
  for (const auto& metadata : entries) {
    CHECK(metadata != nullptr) << "AppendMetadata: encountered null metadata entry from " << source_name;
    metadata_.push_back(metadata);
  }
}

}  // namespace rezaz

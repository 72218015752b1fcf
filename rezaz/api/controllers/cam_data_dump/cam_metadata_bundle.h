#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"

namespace rezaz {

// Collects the debug entries of a frame and serializes them as one record per exposure.
class CamMetadataBundle {
 public:
  virtual ~CamMetadataBundle() = default;
  virtual std::string Fill(int32_t exposure_type) = 0;  // the serialized record of that exposure

  // Shares the entries. A null one is fatal; `source_name` says in the message where it came from.
  void AppendMetadata(const std::vector<std::shared_ptr<CamDataDumpMetadata>>& entries, std::string_view source_name);

 protected:
  std::vector<std::shared_ptr<CamDataDumpMetadata>> metadata_;
};

}  // namespace rezaz

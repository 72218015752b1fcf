// What the adaptive-stream nodes send: the decision for a frame, which becomes part of its results, and its log.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/controllers/adaptive_stream/adaptive_stream_records.h"

namespace rezaz {

class AdaptiveStreamResult : public MetadataSource {
 public:
  // With the output's log, if that is wanted in the results.
  AdaptiveStreamResult(const AdaptiveStreamOutput& output, bool attach_log);

  std::shared_ptr<const CameraMetadata> GetMetadata() const override;
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override;

 private:
  const AdaptiveStreamOutput output_;  // its log is empty where none is wanted
};

struct FusionDeblurLog {
  std::vector<uint8_t> bytes;
};

}  // namespace rezaz

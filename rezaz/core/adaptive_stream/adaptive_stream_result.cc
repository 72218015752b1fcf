/*
 * Turns a controller's decision into result metadata. The constructor copies the fields that are
 * published, and GetMetadata builds a new metadata object from them on each call, so the result
 * itself never changes.
 */
#include "rezaz/core/adaptive_stream/adaptive_stream_result.h"

#include <array>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {

namespace tags = rezaz_vendor_tags;

AdaptiveStreamResult::AdaptiveStreamResult(const AdaptiveStreamOutput& output, bool attach_log)
    : output_{.turn_on_aux = output.turn_on_aux,
              .turn_on_aux_is_one = output.turn_on_aux_is_one,
              .upload_primary_aux = output.upload_primary_aux,
              .face_deblur_triggered = output.face_deblur_triggered,
              .fusion_deblur_log = attach_log ? output.fusion_deblur_log : std::vector<uint8_t>()} {}

std::shared_ptr<const CameraMetadata> AdaptiveStreamResult::GetMetadata() const {
  const auto metadata = std::make_shared<CameraMetadataImplementation>(/*entry_capacity=*/3);
  // Readers go by position. For Decider's second decision in the tests, the first element is 1 and
  // the last is 2.
  const std::array<int32_t, 3> decision = {output_.turn_on_aux, output_.turn_on_aux_is_one,
                                           static_cast<int32_t>(output_.face_deblur_triggered)};
  UpdateMetadataOrDie(tags::kAdaptiveStreamDecision, decision, metadata.get());
  UpdateMetadataOrDie(tags::kAdaptiveStreamFlag, output_.upload_primary_aux, metadata.get());
  if (!output_.fusion_deblur_log.empty()) {
    UpdateMetadataOrDie(tags::kFusionDeblurLogs, output_.fusion_deblur_log, metadata.get());
  }
  return metadata;
}

absl::flat_hash_set<uint32_t> AdaptiveStreamResult::GetMetadataTags() const {
  // Names the log's tag even when GetMetadata leaves it out for an empty log: these are the tags
  // that may occur.
  return {tags::kAdaptiveStreamDecision, tags::kAdaptiveStreamFlag, tags::kFusionDeblurLogs};
}

}  // namespace rezaz

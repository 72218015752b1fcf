// What the focus nodes tell one another, and other nodes, about a frame.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/api/thread/fenced_optional.h"

namespace rezaz {

// The result of autofocus for one frame.
class AfFrameData : public MetadataSource {
 public:
  AfFrameData() = default;
  explicit AfFrameData(std::shared_ptr<const CameraMetadata> af_metadata) : metadata(std::move(af_metadata)) {}

  // The algorithm's own record of the frame, for nodes that hold only metadata, which may be null.
  static std::optional<std::vector<uint8_t>> FromMetadata(const CameraMetadata* metadata);

  float focus_distance() const;  // dioptres; 0 when it is not known

  std::shared_ptr<const CameraMetadata> GetMetadata() const override { return metadata; }
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override;

  std::shared_ptr<const CameraMetadata> metadata;  // may be null

  // As the algorithm gave them. Nobody reads the two values, whose meaning only the algorithm knows.
  std::optional<uint32_t> optional_value_1;
  std::optional<uint32_t> optional_value_2;
  std::optional<FaceDeblur> face_deblur;
  std::vector<MeteringRegion> metering_rois;
  bool state_flag = false;  // the state may be replaced by that of a later frame which has the flag too
};

struct AfDebugMetadata {
  std::shared_ptr<const CameraMetadata> metadata;
};

// Through which the lens is to go during a batch; empty: in even steps.
struct LensBracketPositions {
  std::vector<float> positions;
};

struct FocusType {
  uint32_t value = 0;
};

// Where the algorithm wants the lens in the end.
struct TargetPosition {
  float value = 0;
};

// Where the lens was last sent.
struct ActuatorTargetPosition {
  std::optional<float> value;
};

// What focus asks of the other cameras of a logical camera.
struct AuxCameraSignal {
  int32_t value = 0;
};

// The token by which the focus nodes of a logical camera take turns.
struct AfSyncSignal {};

using PdafStatsPayload = FencedPayload<rezaz_api::PdafStatsResults>;

}  // namespace rezaz

// Who is in a frame, as segmentation associates the faces, bodies and instances that were found.
#pragma once

#include <cstdint>
#include <optional>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/math/geometry.h"

namespace rezaz {

struct Subject {
  static constexpr int32_t kNoId = -1;
  enum class Class : uint8_t { kUnknown = 0, kHuman = 1, kNonHuman = 2 };
  enum class Part : uint8_t { kFace = 1, kBody = 2 };

  // Where a part is, in fractions of the active array.
  struct PartBox {
    PartBox(const RectF& box, float score = 0) : rect(box), score(score) {}

    RectF rect;
    float score;  // 0 to 1
  };

  int32_t id = kNoId;
  Class subject_class = Class::kUnknown;
  absl::flat_hash_map<Part, PartBox> parts;
  std::optional<int32_t> linked_id;  // of the subject that it belongs to
};

struct SubjectList {
  absl::flat_hash_map<int32_t, Subject> subjects;  // by the instance in the instance mask
  NormalizedCrop valid_region;                     // the part of the instance mask that carries data
};

class InstanceIdProbabilityMap {
 public:
  absl::flat_hash_map<int32_t, float> probability_by_instance;
};

class FaceInstanceIdMap {
 public:
  absl::flat_hash_map<int32_t, int32_t> instance_by_face;
};

// The detected body that each instance belongs to, by the number of its box.
class HumanPetFaceBodyIdMaps {
 public:
  absl::flat_hash_map<int32_t, uint8_t> human_body_by_instance;
  absl::flat_hash_map<int32_t, uint8_t> pet_body_by_instance;
};

// What one run of the association finds out.
struct SubjectAssociation {
  HumanPetFaceBodyIdMaps bodies;
  FaceInstanceIdMap faces;
  SubjectList subjects;
};

}  // namespace rezaz

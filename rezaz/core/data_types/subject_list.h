// Who is in a frame, as segmentation associates the faces, bodies and instances that were found.
#pragma once

#include <cstdint>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/math/geometry.h"

namespace rezaz {

struct Subject {
  static constexpr int32_t kNoId = -1;
  enum class Class : uint8_t { kUnknown = 0, kHuman = 1, kNonHuman = 2 };
  enum class Part : uint8_t { kFace = 1, kBody = 2 };

  int32_t id = kNoId;
  Class subject_class = Class::kUnknown;
  absl::flat_hash_map<Part, RectF> parts;
};

struct SubjectList {
  absl::flat_hash_map<int32_t, Subject> subjects;  // by the instance in the instance mask
  NormalizedCrop valid_region;
};

class InstanceIdProbabilityMap {
 public:
  absl::flat_hash_map<int32_t, float> probability_by_instance;
};

class FaceInstanceIdMap {
 public:
  absl::flat_hash_map<int32_t, int32_t> instance_by_face;
};

class HumanPetFaceBodyIdMaps {
 public:
  absl::flat_hash_map<int32_t, int32_t> human_body_by_face;
  absl::flat_hash_map<int32_t, int32_t> pet_body_by_face;
};

}  // namespace rezaz

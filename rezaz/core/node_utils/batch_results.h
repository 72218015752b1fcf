// What a 3A node and its controller exchange about the frames of one batch.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"

namespace rezaz {

// Empty result metadata for each frame, for the controller to fill.
class BatchMetadata {
 public:
  BatchMetadata(int32_t batch_size, size_t expected_entries) {
    for (int32_t index = 0; index < batch_size; ++index) {
      owned_.push_back(std::make_shared<CameraMetadataImplementation>(expected_entries));
      pointers_.push_back(owned_.back().get());
    }
  }

  std::span<CameraMetadata* const> pointers() const { return pointers_; }
  const std::shared_ptr<CameraMetadata>& operator[](int32_t index) const { return owned_[index]; }

 private:
  absl::InlinedVector<std::shared_ptr<CameraMetadata>, 1> owned_;
  absl::InlinedVector<CameraMetadata*, 1> pointers_;
};

// A controller gives one result for each frame, or one for all; anything else is fatal.
template <typename Result>
const Result& ResultOfFrame(const std::vector<Result>& results, int32_t index, int32_t batch_size) {
  CHECK(results.size() == 1 || results.size() == batch_size)
      << "Invalid results size " << results.size() << " for batch size " << batch_size;
  return results[std::min<size_t>(index, results.size() - 1)];
}

}  // namespace rezaz

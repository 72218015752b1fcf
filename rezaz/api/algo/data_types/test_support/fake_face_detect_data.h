#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/algo/data_types/face_detect_data.h"

namespace rezaz {

// Faces that a test lists by hand; done from the start, and without metadata.
class FakeFaceDetectData final : public rezaz_api::FaceDetectData {
 public:
  using Faces = std::vector<rezaz_api::DetectedFace>;
  // Public so that a test can compare against the exposure time that this fake reports.
  static constexpr int64_t kStartOfExposure = 123456;

  // Sets id, rectangle and a middling score; other fields keep their defaults.
  static rezaz_api::DetectedFace Face(int32_t id, RectF rectangle) {
    rezaz_api::DetectedFace face;
    face.id = id;
    face.rectangle = rectangle;
    face.score = 0.5f;
    return face;
  }

  Faces& face_data() override { return faces_; }
  Faces& head_data() override { return heads_; }
  Faces& cat_data() override { return cats_; }
  Faces& dog_data() override { return dogs_; }
  void SetResultFlag(bool result_flag) override { result_flag_ = result_flag; }
  bool GetResultFlag() const override { return result_flag_; }
  // The notification is dropped, so the getter returns null even after a set.
  void SetShutterNotification(std::shared_ptr<ShutterNotification>) override {}
  std::shared_ptr<ShutterNotification> GetShutterNotification() const override { return nullptr; }
  std::optional<int64_t> GetStartOfExposure() const override { return kStartOfExposure; }
  // Succeeds at once whatever the timeout, which fits the null fence: there is nothing to wait on.
  FenceState WaitForDone(Duration) const override { return OkStatus(); }
  Fence* GetFence() const override { return nullptr; }
  std::shared_ptr<const CameraMetadata> GetMetadata() const override { return nullptr; }
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override { return {}; }

 private:
  Faces faces_;
  Faces heads_;
  Faces cats_;
  Faces dogs_;
  bool result_flag_ = false;
};

}  // namespace rezaz

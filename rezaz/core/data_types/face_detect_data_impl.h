// What face detection found in a frame: as a plain record while the detector and the node work on it, and as the
// payload that the node sends before it has one.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/core/data_types/shutter_notification.h"

namespace rezaz {

struct FaceDetections {
  bool reused = false;  // they are those of an earlier image
  std::vector<rezaz_api::DetectedFace> faces;
  std::vector<rezaz_api::DetectedFace> heads;
  std::vector<rezaz_api::DetectedFace> cats;
  std::vector<rezaz_api::DetectedFace> dogs;
  std::shared_ptr<ShutterNotification> shutter_notification;  // of the frame that they were found in; may be null
  std::string detector_state;                                 // serialised, for the recordings of state trackers
};

class FaceDetectDataImpl final : public rezaz_api::FaceDetectData {
 public:
  // The mode of the request, ANDROID_STATISTICS_FACE_DETECT_MODE, decides which tags the result has.
  static constexpr uint8_t kExtendedMode = 128;  // all that is known of a face

  // Pending and empty. Heads, cats and dogs are published only with `pet_results_enabled`.
  explicit FaceDetectDataImpl(uint8_t face_detect_mode = 0, bool pet_results_enabled = false)
      : face_detect_mode_(face_detect_mode), pet_results_enabled_(pet_results_enabled) {}

  // Either ends the wait of the consumers. Once.
  void Complete(FaceDetections detections);
  void Fail(const Status& status) { fence_.Signal(status); }

  std::vector<rezaz_api::DetectedFace>& face_data() override { return detections_.faces; }
  std::vector<rezaz_api::DetectedFace>& head_data() override { return detections_.heads; }
  std::vector<rezaz_api::DetectedFace>& cat_data() override { return detections_.cats; }
  std::vector<rezaz_api::DetectedFace>& dog_data() override { return detections_.dogs; }
  void SetResultFlag(bool result_flag) override { detections_.reused = result_flag; }
  bool GetResultFlag() const override { return detections_.reused; }
  void SetShutterNotification(std::shared_ptr<ShutterNotification> notification) override;
  std::shared_ptr<ShutterNotification> GetShutterNotification() const override {
    return detections_.shutter_notification;
  }
  std::optional<int64_t> GetStartOfExposure() const override;
  FenceState WaitForDone(Duration timeout) const override { return fence_.WaitForDone(timeout); }
  Fence* GetFence() const override { return fence_.GetFence(); }

  // Empty for a mode that asks for nothing. In the extended mode it waits for the shutter notification.
  std::shared_ptr<const CameraMetadata> GetMetadata() const override;
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override { return GetTagsFromMetadata(*GetMetadata()); }

  // One line for each thing known, for the log.
  std::string DebugStr() const;

 private:
  const uint8_t face_detect_mode_;
  const bool pet_results_enabled_;
  FaceDetections detections_;  // written until the fence is signalled
  SoftwareFence fence_;
};

}  // namespace rezaz

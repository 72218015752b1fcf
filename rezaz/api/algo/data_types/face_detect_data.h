#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

class ShutterNotification;
}

namespace rezaz_api {

enum class FaceAttributeType : int32_t {
  kAge = 0,
  kNonHuman = 1,
};

// A face or head. It leaves the detector in pixels of the scaled image; the detection node converts it.
struct DetectedFace {
  int32_t id = 0;

  struct Landmark {
    float x = 0;
    float y = 0;
    float z = 0;
  };

  std::vector<Landmark> landmarks;  // 0 left eye, 1 right eye, 3 mouth
  rezaz::RectF rectangle;           // active-array pixels once published
  float score = 0;
  float tilt = 0;  // degrees
  float pan = 0;   // degrees
  float roll = 0;  // degrees

  struct Attribute {
    FaceAttributeType type{};
    float confidence = 0;
    float value = 0;
  };

  std::vector<Attribute> attributes;
  std::optional<rezaz::RectF> uncovered_rectangle;  // active-array pixels once published
};

// What face detection found in one frame. Read it only after the fence.
class FaceDetectData : public rezaz::MetadataSource {
 public:
  virtual void SetResultFlag(bool result_flag) = 0;
  virtual void SetShutterNotification(std::shared_ptr<rezaz::ShutterNotification> notification) = 0;
  virtual std::vector<DetectedFace>& face_data() = 0;
  virtual std::vector<DetectedFace>& head_data() = 0;
  virtual std::vector<DetectedFace>& cat_data() = 0;
  virtual std::vector<DetectedFace>& dog_data() = 0;
  virtual bool GetResultFlag() const = 0;
  virtual std::shared_ptr<rezaz::ShutterNotification> GetShutterNotification() const = 0;
  // Of the notification's first exposure, in ns; none without a notification, or before it is stamped.
  virtual std::optional<int64_t> GetStartOfExposure() const = 0;
  virtual rezaz::FenceState WaitForDone(rezaz::Duration timeout) const = 0;
  virtual rezaz::Fence* GetFence() const = 0;
  const std::vector<DetectedFace>& face_data() const { return const_cast<FaceDetectData*>(this)->face_data(); }
  const std::vector<DetectedFace>& head_data() const { return const_cast<FaceDetectData*>(this)->head_data(); }
  const std::vector<DetectedFace>& cat_data() const { return const_cast<FaceDetectData*>(this)->cat_data(); }
  const std::vector<DetectedFace>& dog_data() const { return const_cast<FaceDetectData*>(this)->dog_data(); }
};

}  // namespace rezaz_api

// Finds and follows faces that look roughly at the camera.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

namespace zova::face::driver {

struct DetectorStaticMetadata {
  static constexpr int32_t kFrontCamera = 0;
  static constexpr int32_t kRearCamera = 1;

  int32_t camera_position = kRearCamera;
  int32_t width = 1;  // of the picture that the images are taken from
  int32_t height = 1;
  float field_of_view = 77;  // degrees, along the diagonal
  float frame_rate_cap = 15;
  int32_t frames_to_dump = 0;
  int32_t cluster_id = 1;
  int32_t power_state = 1;
  uint32_t engine_cache_size = 0;
  bool velloid_detector = false;
  bool reads_descriptors = false;  // the images come as file descriptors
};

// A semi-planar picture, as planes or as a descriptor.
struct DetectorImage {
  int32_t width = 640;
  int32_t height = 480;
  const uint8_t* luma = nullptr;
  const uint8_t* chroma = nullptr;
  int32_t luma_stride = 0;
  int32_t chroma_stride = 0;
  int32_t descriptor = 0;
};

struct DetectorFrameInfo {
  std::vector<float> ae_values;  // how the frame was exposed; may be empty
};

struct FaceAttribute {
  int32_t type = 0;  // 0 age, 1 kind of pet, 2 non-human
  float confidence = 0;
  float value = 0;
};

struct Track {
  int32_t id = 0;
  float score = 0;  // up to 1000
  float x0 = 0;     // the box, in pixels of the image, with a third of the face around it on each side
  float y0 = 0;
  float x1 = 0;
  float y1 = 0;
  std::vector<float> landmarks;  // x, y and z of each
  float tilt = 0;                // degrees
  float pan = 0;
  float roll = 0;
  std::vector<FaceAttribute> attributes;
};

struct DetectorOutput {
  bool reused = false;  // the tracks of an earlier image
  std::vector<Track> faces;
  std::vector<Track> heads;
  std::vector<Track> uncovered;  // what is visible of each face
  std::vector<Track> pets;
};

// One call at a time.
class EnsembleDetector {
 public:
  static std::unique_ptr<EnsembleDetector> CreateEnsembleDetector();
  virtual ~EnsembleDetector() = default;

  // Once, after SetMode; the second returns when the detector is ready.
  virtual void SetMode(int32_t mode) = 0;
  virtual void InitializeAsync(const DetectorStaticMetadata& options) = 0;
  virtual void Initialize(const DetectorStaticMetadata& options) = 0;

  // For each session, and the first also within one. False: the detector cannot be used.
  virtual bool UpdateStaticMetadata(const DetectorStaticMetadata& metadata) = 0;
  virtual bool Reset() = 0;

  virtual DetectorOutput Detect(const DetectorImage& image, const DetectorFrameInfo& info) = 0;
  virtual void SetDebugLogging(bool enabled) = 0;
  virtual void ReportStatistics() = 0;

  // At the end of a session.
  virtual void ReleaseResources() = 0;
};

}  // namespace zova::face::driver

// Runs a detector of the face library, and turns its tracks into the records of this program.
#pragma once

#include <memory>
#include <vector>

#include "platform/algorithms/face/ensemble_detector.h"
#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/controllers/face_detection/face_detection_engine.h"

namespace rezaz {

// Not thread-safe.
class FaceDetectionEngineFaceSsd final : public FaceDetectionEngine {
 public:
  using Detector = zova::face::driver::EnsembleDetector;

  // The detector must outlive the engine, which leaves it ready for the next one. Null: detection is bypassed, and
  // every result is empty. InvalidArgument for a camera that the detector cannot work with.
  static StatusOr<std::unique_ptr<FaceDetectionEngineFaceSsd>> Create(const FaceDetectionSpecification& specification,
                                                                      Detector* detector);
  ~FaceDetectionEngineFaceSsd() override;

  StatusOr<FaceDetections> Process(const FaceDetectionContextInput& input) override;

 private:
  using StaticMetadata = zova::face::driver::DetectorStaticMetadata;

  FaceDetectionEngineFaceSsd(Detector* detector, const StaticMetadata& metadata);
  Status Start();

  Detector* const detector_;
  const float highest_frame_rate_;
  StaticMetadata metadata_;
  std::unique_ptr<CommonProfilerAdapter> profiler_;  // null unless its property is set
};

}  // namespace rezaz

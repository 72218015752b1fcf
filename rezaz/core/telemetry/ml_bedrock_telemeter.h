// Sums up over a session what the machine-learning detections saw: how many faces and subjects, how large, how they
// turn and move, and how well they are followed. For the telemetry node.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/profiling/ml_bedrock_session_atom.h"
#include "rezaz/core/data_types/subject_list.h"
#include "rezaz/core/telemetry/entity_tracker.h"

namespace rezaz {

// Either detection may be null.
struct MLBedrockFrameData {
  int64_t frame_number = 0;
  const rezaz_api::FaceDetectData* faces = nullptr;
  const SubjectList* subjects = nullptr;
};

// Not thread-safe.
class MLBedrockTelemeter {
 public:
  using SessionAtom = MLBedrockSessionAtom;

  explicit MLBedrockTelemeter(Size active_array_size);

  void RecordFrame(const MLBedrockFrameData& frame);

  // Of all frames so far.
  SessionAtom PullAtom() const;

 private:
  // How much the boxes of one frame cover one another, where they do.
  class Crowding {
   public:
    void Add(const std::vector<RectF>& boxes);
    float Mean() const { return pairs_ > 0 ? sum_ / pairs_ : 0; }

   private:
    float sum_ = 0;
    uint32_t pairs_ = 0;
  };

  void RecordFaces(int64_t frame_number, const rezaz_api::FaceDetectData& faces);
  void CountFaceSizes(const std::vector<rezaz_api::DetectedFace>& faces, std::array<uint32_t, 3>& sizes) const;
  void CountPose(const rezaz_api::DetectedFace& head);
  // `seconds` have passed since the last frame; none when this frame has no time.
  void CountMovement(int32_t id, const RectF& before, const RectF& now, std::optional<float> seconds);
  std::optional<float> AdvanceTime(std::optional<int64_t> start_of_exposure);

  void RecordSubjects(int64_t frame_number, const SubjectList& subjects);
  void CountParts(const RectF* face, const RectF* body);

  const Size active_array_size_;
  const bool logging_;
  SessionAtom atom_;  // without what the members below hold
  EntityTracker heads_;
  EntityTracker subjects_;
  Crowding head_crowding_;
  Crowding subject_crowding_;
  std::optional<int64_t> last_exposure_time_;  // ns
};

}  // namespace rezaz

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/algorithms/z3a/contrast_search.h"
#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/algo/three_a/af_state_machine.h"
#include "rezaz/api/algo/three_a/thin_lens.h"

namespace rezaz::z3a {

// The focus of one camera, by contrast around the touched point or the middle of the image. Where phase detection tells
// how far off the lens is, it goes there first and searches only nearby. The continuous modes search
// again when that point moves, or when the lens has been off for some frames. Phase detection tells that where it is
// sure, and elsewhere a change of the contrast. A trigger that the state does not allow has no effect.
class AutoFocus final : public AfInterface {
 public:
  std::string GetName() const override { return "Z3A AF"; }
  Status ConfigureForSession(const AfConfigData& config, const AfSessionInfo& info) override;
  StatusOr<std::vector<AutoFocusResult>> Process(AfInput& input, ResultMetadata metadata) override;
  std::shared_ptr<AfSessionInfo> ReleaseCamera(uint32_t camera_id, std::shared_ptr<AfSessionState> state) override;
  StatusOr<std::unique_ptr<AlgorithmTelemeter>> QueryAfInstance(uint32_t camera_id) override;

  // A search goes on with the frames after a flush, and there is no debug metadata.
  void Flush(uint32_t) override {}
  void CollectInstanceOutputs(ResultMetadata) override {}

 private:
  struct Session {
    Size image_size;
    std::optional<ThinLens> lens;  // none: fixed focus
    int settling_frames = 0;       // from a move of the lens or the grid until the statistics show it
    float codes_of_travel = 0;     // of the actuator, from infinity to the closest focus; 0: not known
    bool telemetry = false;
    float position = kInfinityLensPosition;
    PointF subject;  // the middle of the measured grid

    AfStateMachine states;
    std::optional<ContrastSearch> search;  // while the state is a scan
    int frames_to_settle = 0;
    int frames_moving = 0;
    int frames_without_contrast = 0;
    int jumps_left = 0;           // that a scan may make by phase detection
    bool phase_is_stale = false;  // its results come a frame later than the contrast

    // Since the last search.
    bool found_peak = false;
    double settled_contrast = 0;
    int frames_changed = 0;
    std::optional<float> settled_position;
    float phase_error = 0;  // what phase detection has said last
    float phase_bias = 0;   // what it says of a lens that is right
  };

  void FollowRequest(const AfInput& input);
  void FollowSubject(const AfInput& input);
  void MoveLens(float position);
  bool HasPhaseDetection(const AfInput& input) const;
  std::optional<float> MeasureLensError(const AfInput& input) const;
  bool GoWherePhaseSays(const AfInput& input);
  void Scan(std::optional<double> contrast);
  void FinishScan(bool found_peak, double contrast);
  void WatchScene(const AfInput& input, std::optional<double> contrast);
  bool SceneHasChanged() const;
  void WriteLens(ResultMetadata metadata) const;
  AutoFocusResult MakeResult() const;

  std::optional<Session> session_;
};

}  // namespace rezaz::z3a

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/algorithms/z3a/contrast_search.h"
#include "platform/algorithms/z3a/lead_lens.h"
#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/algo/three_a/af_state_machine.h"
#include "rezaz/api/algo/three_a/thin_lens.h"

namespace rezaz::z3a {

// The focus of one camera, on the touched point or the middle of the image:
// - Phase detection, where it is sure, tells to half a dioptre where the subject is, so the lens goes there first.
// - Contrast tells which of two places is sharper. The best is searched for as far as phase detection may err, or over
//   the whole way. Where there is no contrast, the lens stays where phase detection sent it, or where it was.
// - The continuous modes search again when, for some frames, phase detection sees the subject elsewhere or the contrast
//   is not what the last search found. Light alone changes neither.
// - A lens that takes over from another keeps its distance and state.
// A trigger that the state does not allow has no effect.
class AutoFocus final : public AfInterface {
 public:
  // What a lens that takes over keeps.
  struct Focus {
    float diopters = 0;
    AfStateMachine states;
    bool is_focused = false;
    bool lock_is_due = false;
    uint32_t camera_id = 0;
  };

  explicit AutoFocus(std::shared_ptr<LeadLens<Focus>> lead_lens) : lead_lens_(std::move(lead_lens)) {}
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
    bool lock_is_due = false;              // when that search has ended
    int frames_to_settle = 0;
    int frames_moving = 0;
    int frames_without_contrast = 0;
    double light = 0;             // when the contrast was measured last
    int jumps_left = 0;           // that a scan may make by phase detection
    bool phase_is_stale = false;  // its results come a frame later than the contrast
    bool is_too_near = false;     // the subject, for the lens, as phase detection tells

    // Since the last search.
    bool is_focused = false;
    bool trusts_phase = false;            // it was sure of the subject's place
    std::optional<double> best_contrast;  // none until a lens that has taken over measures it
    int frames_changed = 0;
  };

  void FollowRequest(const AfInput& input, bool has_adopted);
  void FollowSubject(const AfInput& input, bool has_adopted);
  void MoveLens(float position);
  std::optional<Focus> FindFocusToKeep(const std::optional<LensRoles>& roles) const;
  void Adopt(const Focus& focus);
  float TravelOf(float diopters) const;
  void Measure(const AfInput& input);
  std::optional<double> MeasureContrast(const AfInput& input);
  bool HasPhaseDetection(const AfInput& input) const;
  std::optional<float> FindSubjectByPhase(const AfInput& input) const;
  bool GoWherePhaseSays(const AfInput& input);
  void Scan(std::optional<double> contrast);
  void FinishScan();
  void WatchScene(const AfInput& input, std::optional<double> contrast);
  bool SceneHasChanged() const;
  void WriteLens(ResultMetadata metadata) const;
  AutoFocusResult MakeResult() const;

  const std::shared_ptr<LeadLens<Focus>> lead_lens_;
  std::optional<Session> session_;
};

}  // namespace rezaz::z3a

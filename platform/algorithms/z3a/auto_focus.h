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
// - Phase detection, where it is sure, tells to half a dioptre where the subject is, so the lens goes there first, and
//   again when that place changes. One that has aged is off by as much in each frame, which changes nothing.
// - Contrast tells which of two places is sharper. The best is searched for as far as phase detection may err, or over
//   the whole way. Where there is no contrast, the lens stays where phase detection sent it, goes where the laser
//   ranging sensor sees something, or stays where it was.
// - A search ends when it has seen the sharpest place and those beside it since the subject moved. An application that
//   waits for a lock or another region gets the best so far after some two seconds, and one before a subject that never
//   rests after three times as many.
// - The continuous modes search again when, for some frames, phase detection sees the subject elsewhere than it did
//   since the last search, or the contrast is another. Light alone changes neither.
// - What a search has found holds in every mode, so neither a trigger nor a cancel searches again for a subject that is
//   still sharp. A picture is focused as the preview was, whatever its own request says.
// - A lens that takes over from another keeps its distance and state.
// A trigger that the state does not allow has no effect.
class AutoFocus final : public AfInterface {
 public:
  // What a search has found out. It is true until the lens moves or the subject changes.
  struct Finding {
    bool is_sharp = false;
    std::optional<float> phase;      // where phase detection sees the subject from here, as a lens position
    std::optional<double> contrast;  // none where there was no detail, and until a lens that has taken over measures it
    std::optional<float> range;      // of the laser, in dioptres; none where the subject is seen without it
    int frames_changed = 0;          // for which the scene has looked different; below 0: with less contrast
  };

  // What a lens that takes over keeps.
  struct Focus {
    float diopters = 0;
    std::optional<Finding> finding;
    AfStateMachine states;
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
  struct Search {
    float start = 0;  // of the lens
    ContrastSearch climb;
    std::optional<float> phase;  // where phase detection saw the subject when the climb began beside it
    int jumps = 0;               // to where phase detection saw the subject
    bool is_awaited = false;     // by another region
    int frames = 0;
    int frames_awaited = 0;  // by that or a trigger
  };

  struct Session {
    Size image_size;
    std::optional<ThinLens> lens;  // none: fixed focus
    int settling_frames = 0;       // from a move of the lens or the grid until the statistics show it
    float codes_of_travel = 0;     // of the actuator, from infinity to the closest focus; 0: not known
    bool telemetry = false;

    float position = kInfinityLensPosition;
    int frames_since_move = 0;
    PointF subject;  // the middle of the measured grid
    int frames_since_touch = 0;
    double usual_light = 0;  // the subject's brightness per unit of exposure; 0: not known
    int frames_overexposed = 0;

    std::optional<Finding> finding;  // none: where the subject is must be searched for
    std::optional<Search> search;    // only while the state is a scan
    int needless_searches = 0;       // in a row, which ended where they began
    AfStateMachine states;           // what the application is told
    bool lock_is_due = false;        // when the scan has ended
    int stills_in_a_row = 0;
    int frames_to_hold = 0;  // the lens, for a picture
  };

  void FollowRequest(const AfInput& input, bool has_adopted);
  bool HoldForPicture(const CameraMetadata* settings);
  void FollowSubject(const AfInput& input, bool has_adopted, bool is_asked);
  float DistanceFrom(PointF point) const;
  void StartOrStopSearch();
  bool IsSharp() const;
  void MoveLens(float position);
  std::optional<Focus> FindFocusToKeep(const std::optional<LensRoles>& roles) const;
  void Adopt(const Focus& focus);
  float TravelOf(float diopters) const;
  int FramesOfThisView() const;
  void Measure(const AfInput& input);
  std::optional<double> MeasureContrast(const AfInput& input);
  bool HasPhaseDetection(const AfInput& input) const;
  bool IsPhaseFresh() const;
  std::optional<float> FindSubjectByPhase(const AfInput& input) const;
  float MeasureRangeOfSubject(const AfInput& input) const;
  bool GoWherePhaseSays(const AfInput& input);
  ContrastSearch ClimbFrom(float position, bool is_near) const;
  void Climb(const AfInput& input, double contrast);
  void FinishSearch(const AfInput& input);
  void FinishScan();
  void WatchScene(const AfInput& input, std::optional<double> contrast);
  void WriteLens(ResultMetadata metadata) const;
  AutoFocusResult MakeResult() const;

  const std::shared_ptr<LeadLens<Focus>> lead_lens_;
  std::optional<Session> session_;
};

}  // namespace rezaz::z3a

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
// - Phase detection, where it is sure, tells roughly where the subject is, so the lens goes there first, and again when
//   that place changes.
// - Contrast tells which of two places is sharper. The best is searched for as far as phase detection may err, or over
//   the whole way. Where there is no contrast, the lens stays where phase detection sent it, goes where the laser
//   ranging sensor sees something, or stays where it was.
// - A search ends when it has measured the sharpest place and those beside it since the subject last moved. Before one
//   that never rests it ends with the best place so far, after a number of measurements that take some frames each. An
//   application that waits for a lock or another region waits for a third of them: two seconds at 30 frames a second.
// - The continuous modes search again when, for some frames, phase detection or the laser sees the subject elsewhere,
//   or its contrast is one that it has not had since the lens came here. So leaves, water and screens soon cause few
//   searches: each has shown all its looks. But who has shown several poses and then steps back may be blurred into the
//   contrast of one of them, so the mean of two seconds must not fall either, or not for long where the lens was right
//   nevertheless. Light alone changes nothing.
// - Phase detection may be off everywhere, since it ages, and the laser may look past the subject. What they said when
//   the lens was right starts no search.
// - What a search has found holds in every mode, so neither a trigger nor a cancel searches again for a subject that is
//   still sharp. A picture is focused as the preview was, whatever its own request says.
// - A lens that takes over from another keeps its distance and state.
// A trigger that the state does not allow has no effect.
class AutoFocus final : public AfInterface {
 public:
  // What a search has found out. It is true until the lens moves or the subject changes.
  struct Finding {
    bool is_sharp = false;
    double contrast = 0;         // the highest mean of two seconds
    double recent_contrast = 0;  // that mean now
    int frames = 1;              // of so many; the first is the search's own
    int frames_faded = 0;        // so many in a row, that mean has been lower
    float phase = 0;             // where phase detection sees the subject from here, as a lens position; the mean
    int phase_frames = 0;        // of so many

    // For how many of its frames in a row each of them has seen a change; below 0: to the lower side.
    int frames_of_other_phase = 0;
    int frames_of_other_range = 0;
    int frames_of_other_contrast = 0;

    // Then a lens that takes over searches anew. What phase detection alone says is mostly noise.
    bool is_in_doubt() const { return frames_of_other_range != 0 || frames_of_other_contrast != 0; }
  };

  // What a lens that takes over keeps.
  struct Focus {
    float diopters = 0;
    float range_error = 0;  // as in Memory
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
  // Why a search begins, as the trace tells it.
  enum class Cause {
    kNothingKnown = 1,  // with this lens or since it was moved by hand
    kTrigger = 2,       // though the last search found nothing
    kOtherRegion = 3,
    kOtherContrast = 4,
    kOtherPhase = 5,
    kOtherRange = 6,  // of the laser
  };

  struct Search {
    Cause cause = Cause::kNothingKnown;
    float start = 0;  // of the lens
    ContrastSearch climb;
    std::optional<float> phase;  // where phase detection saw the subject when the climb began
    bool is_near = false;        // the climb, since the lens had not far to go there
    int jumps = 0;               // to where phase detection saw the subject
    bool is_awaited = false;     // by another region
    int frames = 0;
    int frames_awaited = 0;  // by that or a trigger
  };

  struct Look {
    double contrast = 0;  // the mean
    int frames = 30;      // of so many; the first counts as much, or the mean would follow a subject that walks away
  };

  // How the scene has looked since the lens is where it is.
  struct Memory {
    std::vector<Look> looks;
    float range_error = 0;  // dioptres from the lens to what the laser saw beside the subject
    int patience = 0;       // searches in vain for less contrast; each but the first lets it last two seconds longer
  };

  struct Session {
    Size image_size;
    std::optional<ThinLens> lens;  // none: fixed focus
    int batch_size = 1;            // frames that are answered at once
    int settling_frames = 0;       // from a move of the lens or the grid until the statistics show it
    float codes_of_travel = 0;     // of the actuator, from infinity to the closest focus; 0: not known
    bool telemetry = false;

    float position = kInfinityLensPosition;
    int frames_since_move = 0;
    PointF subject;  // the middle of the measured grid
    int frames_since_touch = 0;
    double usual_light = 0;  // the subject's brightness per unit of exposure; 0: not known
    int frames_overexposed = 0;

    std::optional<Finding> finding;      // none: where the subject is must be searched for
    Cause cause = Cause::kNothingKnown;  // why there is none
    std::optional<Search> search;        // only while the state is a scan
    Memory memory;
    float phase_error = 0;     // of phase detection after the search before, in lens positions
    AfStateMachine states;     // what the application is told
    bool lock_is_due = false;  // when the scan has ended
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
  void Forget(Cause cause);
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
  bool Recognize(double contrast);
  void Remember(double contrast);
  void CountChanges(const AfInput& input, std::optional<double> contrast, std::optional<float> subject,
                    std::optional<float> range_error);
  std::optional<Cause> FindCauseToSearch() const;
  bool HasFaded(const AfInput& input, double contrast);
  bool HasMissedSubject() const;
  void WatchScene(const AfInput& input, std::optional<double> contrast);
  void WriteLens(ResultMetadata metadata) const;
  void Trace(uint32_t camera_id) const;
  AutoFocusResult MakeResult() const;

  const std::shared_ptr<LeadLens<Focus>> lead_lens_;
  std::optional<Session> session_;
};

}  // namespace rezaz::z3a

// Gives the phone's auto-calibration library a pair of pictures every few hundred requests, and keeps the calibration
// that it finds, also beyond a restart. One instance of the library serves all cameras.
//
// Every request has a number, by which the controller decides when it is time again: not before request 90 of a
// session, not soon after a run, and not right after a request that one of the cameras did not serve.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/algorithms/autocal/autocal_core.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/autocal/autocal_controller.h"
#include "rezaz/murlane/multicam_rendezvous.h"

namespace rezaz {

class PrebuiltAutocalController final : public AutocalController {
 public:
  // The calibration starts from the one of the factory, which then gets a backup; otherwise from the latest own one.
  static constexpr uint32_t kSourcePersist = 1;

  explicit PrebuiltAutocalController(uint32_t calibration_source);
  ~PrebuiltAutocalController() override;

  std::string GetName() const override { return "PrebuiltAutocalController"; }
  StatusOr<std::unique_ptr<AutocalContext>> AcquireContext(const AutocalContextOptions& options) override;

 private:
  class Context;
  using Rendezvous = MulticamRendezvous<const Context*, AutocalInputData>;

  // Numbers of requests since the first context was acquired; 0: none yet.
  struct LastRequests {
    uint32_t single_camera = 0;
    uint32_t engine = 0;
    uint32_t dropped_input = 0;
    uint32_t sync_error = 0;
  };

  // The images stay mapped while the library looks at them.
  struct CaptureBundle {
    std::vector<std::unique_ptr<Image::MappedImage>> images;
    std::vector<CameraCapture> captures;
  };

  void ReleaseContext();
  void Process(const Context& context, const AutocalInputData& input, std::string* calibration);

  // These fail for a frame that is not used, which is nearly every one.
  Status TryCalibrating(const Context& context, const AutocalInputData& input, std::string* calibration);
  StatusOr<CaptureBundle> GatherCaptures(const Context& context, const AutocalInputData& input);
  StatusOr<std::shared_ptr<const Rendezvous::Meeting>> MeetOtherCamera(const Context& context,
                                                                       const AutocalInputData& input,
                                                                       const std::optional<MulticamState>& state);
  Status CheckEngineInterval(const AutocalInputData& input) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(request_mutex_);
  Status CheckPairIntervals(const AutocalInputData& input) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(request_mutex_);
  Status Refuse(const AutocalInputData& input, std::string_view reason) const;
  Status RefuseInterval(const AutocalInputData& input, std::string_view field, uint32_t last,
                        std::string_view moment) const;

  void RememberLensPosition(const AutocalInputData& input);
  Status AddCapture(const AutocalInputData& input, CaptureBundle& bundle);
  Status Dump(const CaptureBundle& bundle, uint32_t framework_request_id);
  Status Persist(const std::string& calibration, const std::string& context) const;

  const uint32_t calibration_source_;
  const bool bypassed_;
  const bool logs_;
  const bool dumps_data_;
  const uint32_t engine_interval_;

  Mutex contexts_mutex_;
  uint32_t active_contexts_ ABSL_GUARDED_BY(contexts_mutex_) = 0;

  Rendezvous rendezvous_;  // of the cameras whose frames do not come together

  Mutex request_mutex_;
  LastRequests last_ ABSL_GUARDED_BY(request_mutex_);

  Mutex lens_position_mutex_;
  std::map<uint32_t, uint32_t> last_lens_positions_ ABSL_GUARDED_BY(lens_position_mutex_);  // by camera

  Mutex library_mutex_;                                      // held for a run and for writing what it found
  void* library_ ABSL_GUARDED_BY(library_mutex_) = nullptr;  // null: bypassed
  uint32_t attempts_ ABSL_GUARDED_BY(library_mutex_) = 0;

  Mutex calibration_mutex_;  // may be taken while the library's is held
  std::string calibration_ ABSL_GUARDED_BY(calibration_mutex_);
};

}  // namespace rezaz

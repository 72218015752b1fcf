#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_bundle.h"
#include "rezaz/api/tuning/tuning_point.h"
#include "rezaz/api/tuning/use_case.h"
#include "rezaz/api/util/containers.h"

namespace zeruzeve {

enum SensorMode : int;
class TuningPoint;
class TuningUsecase;

}  // namespace zeruzeve

namespace rezaz {

struct TuningSensorState;  // rezaz_iq/tuning_sensor_state.h
struct TuningStreamInfo;   // the same header

// Turns the state of a frame into the tuning of each processing block. One per device; the per-frame operations may run
// on several threads at once.
// Nothing in this program calls CreateTuningBundlesAndInterpolate or GetSelectedTuningUsecase.
class TuningController : public Controller, public CaptureSessionObserver {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kTuning;

  // The bundle of an OK answer may be null.
  virtual StatusOr<std::shared_ptr<TuningBundle>> CreateTuningBundleAndInterpolate(
      std::shared_ptr<const TuningPoint> tuning_point, Span<const std::string_view> block_names) = 0;

  // One bundle per point, in order; the first error is returned instead of any.
  virtual StatusOr<std::vector<std::shared_ptr<TuningBundle>>> CreateTuningBundlesAndInterpolate(
      Span<const std::shared_ptr<const TuningPoint>> tuning_points, Span<const std::string_view> block_names);
  virtual std::shared_ptr<TuningPoint> CreateTuningPoint(const UseCase& use_case, const TuningSensorState& sensor_state,
                                                         const TuningCoordinates& coordinates,
                                                         const TuningStreamInfo& stream_info,
                                                         uint64_t frame_number) = 0;
  virtual StatusOr<bool> IsBlockEnabled(const TuningPoint& tuning_point, std::string_view block_name) = 0;
  virtual StatusOr<bool> NeedsTuningUpdate(const TuningPoint& tuning_point, const TuningPoint& previous) = 0;
  virtual StatusOr<zeruzeve::SensorMode> GetTuningSensorMode(const TuningPoint& tuning_point) = 0;

  // Has the point's fence signalled on the signalling thread. Does nothing while that is stopped.
  virtual Status EnqueueTuningPoint(std::shared_ptr<TuningPoint> tuning_point) = 0;
  virtual Status FillResponseMetadata(const TuningPoint& tuning_point, CameraMetadata* response_metadata) = 0;
  virtual TuningPointOpaqueMetadata CreateTuningPointOpaqueMetadata(
      std::shared_ptr<const TuningPoint> tuning_point) = 0;
  virtual void FillTuningPointDebugMetadata(const TuningPoint& tuning_point, zeruzeve::TuningPoint* debug_metadata) = 0;
  virtual std::shared_ptr<const zeruzeve::TuningUsecase> GetSelectedTuningUsecase(const TuningPoint* tuning_point) = 0;

  // Starts and stops are counted.
  virtual void StartSignallingThread() = 0;
  virtual void StopSignallingThread() = 0;
  void NotifyCaptureSessionOpen(const CameraId&, uint64_t) final { StartSignallingThread(); }
  void NotifyCaptureSessionClose(const CameraId&) final { StopSignallingThread(); }
};

}  // namespace rezaz

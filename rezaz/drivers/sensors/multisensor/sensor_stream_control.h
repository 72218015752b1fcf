// Starts and stops one camera's sensor when the front end and the other sensors allow it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "rezaz/drivers/sensors/multisensor/camera_sensor_drivers.h"
#include "rezaz/drivers/sensors/multisensor/multisensor_shared_state.h"
#include "rezaz/drivers/sensors/multisensor_context.h"

namespace rezaz {

// Not thread-safe.
class SensorStreamControl {
 public:
  SensorStreamControl(MultiSensorSharedState& shared, const CameraSensorDrivers& drivers, OpenSensor& state)
      : shared_(shared), drivers_(drivers), state_(state), name_(CameraIdToString(drivers.camera)) {}

  // Returns the driver's start fence, or null. When the front end calls the start off, that is no error, and the
  // shutters that wait are stamped; when it fails, they fail too.
  StatusOr<std::shared_ptr<QmisFence>> StartStreaming(uint32_t request_id);

  // The sensor keeps streaming when that fails, or when the front end calls it off.
  Status StopStreaming(const std::optional<uint32_t>& request_id, const std::optional<StandbyRequest>& stop_request);

  // The request that was to start the sensor has been dropped. The front end is up for it all the same, and then rests
  // when the camera does. A sensor that started for a later request before that would keep it from resting.
  void SkipStart();
  bool has_skipped_start() const { return skipped_starts_ > 0; }  // all since the camera woke

  // The sensor keeps running while this camera takes it over from its sibling, or leaves it. Its frames count from 1
  // again then, beginning with the one that `shutters` are for. `leaving_front_end` is held until the frame before
  // that.
  //
  // When the sibling has already lost the request with which it would take over, the sensor stops instead. Nobody would
  // switch it, and the front ends of both cameras would wait for that.
  //
  // Before a camera takes over, its own front end must have powered down for the last time that it has left; it would
  // take the sensor to stream for that on and on. That wait comes before the request's settings are written, since the
  // sensor is to switch with the same frame.
  void AwaitRestOfFrontEnd();
  Status TakeOver(std::shared_ptr<void> leaving_front_end, const ShutterNotifications& shutters);
  Status HandOver(uint32_t request_id, const std::optional<StandbyRequest>& stop_request);

  // Once the camera that has left the running sensor has its last frame. For when nobody takes it over.
  Status StopLeftSensor();

  // Gives back all that a started camera holds, without a word to the sensor.
  void MarkStopped();

 private:
  using StartToken = std::shared_ptr<PerCameraBarrierImpl::ExclusiveBlockerToken>;

  StatusOr<StartToken> PrepareAndWaitForFrontEnd();
  StatusOr<std::shared_ptr<QmisFence>> StreamOn(uint32_t request_id, const StartToken& token);
  Status WaitForLastFrame(const std::optional<uint32_t>& request_id, bool has_stop_request);
  void AwaitStartOfFrontEnd() const;
  void AwaitReturnOfFrontEnd();
  void MarkStarted();
  void KeepFrontEndUp();
  void ForgetSkippedStarts();

  MultiSensorSharedState& shared_;
  const CameraSensorDrivers& drivers_;
  OpenSensor& state_;
  const std::string name_;

  // Together with `state_.is_started` these say where the camera stands:
  //
  //                              is_started  streaming_blocker_  skipped_starts_  starts_before_standby_
  //   at rest                    false       null                0                0
  //   started                    true        held                0                0
  //   its start was skipped      false       held                > 0              0
  //   at rest after that, while  false       null                0                > 0
  //   the front end may be up
  //
  // From the last, the next start or takeover first waits for the front end to rest. A front end that has refused a
  // start leaves the camera at rest, with `was_refused_` until the next start, which waits for it to try again.
  std::shared_ptr<PerCameraBarrier::BlockerToken> streaming_blocker_;  // while the camera is started, or should be
  bool has_taken_over_ = false;
  bool was_refused_ = false;       // by the front end, which has not been seen to try again
  int skipped_starts_ = 0;         // since the camera woke
  int starts_before_standby_ = 0;  // that were skipped; the front end has not been seen to rest since
};

}  // namespace rezaz

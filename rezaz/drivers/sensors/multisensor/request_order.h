// Keeps the sensors of a logical camera in the order of the requests: it follows what each has taken, and holds back
// the camera that takes the lead until it can no longer overtake the old one. Thread-safe.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

class RequestOrder {
 public:
  using Shutter = std::shared_ptr<const ShutterNotification>;

  // The driver has just taken the request for that frame of its stream, whose start stamps the shutter. An older one
  // than the last is only reported.
  void NoteApplied(const CameraId& camera, uint32_t request_id, int64_t sensor_frame_count, const SensorDriver& driver,
                   Shutter shutter);

  // Instead, when the camera has nothing to do for the request; the second also for all until its next one.
  void NoteDropped(const CameraId& camera, uint32_t request_id);
  void NoteStandby(const CameraId& camera, uint32_t request_id);

  // The camera's session is over, and the next one counts its requests anew.
  void NoteStopped(const CameraId& camera);

  // For a sensor that does not stream yet: its first frame is not to come before the others' of that request would.
  void AlignStart(const CameraId& camera, uint32_t request_id, Duration exposure_time, SensorDriver& driver) const;

  // For a camera that leads from that request on, before it takes it: waits until the old lead has taken all before. If
  // this camera's frame would still come before theirs, it waits for these as well; a sensor that does not stream does
  // so in AwaitTurnToStart, when all else is ready.
  void AwaitOldLead(const CameraId& camera, uint32_t old_lead, uint32_t request_id, Duration exposure_time,
                    SensorDriver& driver);
  void AwaitTurnToStart(const CameraId& camera);

  // Again when the front end has let it start, which can take long: by then it is known when the others really began.
  void CorrectStart(const CameraId& camera, uint32_t request_id, SensorDriver& driver) const;

  // Forgets when frames were to start.
  void Reset();

 private:
  struct Request {
    CameraId camera;
    uint32_t id = 0;
    const SensorDriver* driver = nullptr;  // lives as long as the controller
    std::optional<Time> frame_time_reference;
    Duration frame_duration;
    bool opens_stream = false;  // the next frame of its sensor serves no request
    Time noted;
  };
  struct Camera {
    bool HasFrames() const;  // since it woke
    // Of older requests than that, whose frames have not begun.
    std::deque<Shutter> PendingBefore(uint32_t request_id) const;

    std::optional<Request> last;     // that it has taken
    std::optional<uint32_t> passed;  // the newest that it has taken or dropped
    uint32_t stops = 0;
    bool is_resting = true;
    uint32_t woke_with = 0;        // a request
    std::deque<Shutter> shutters;  // of its latest requests, with the last one whose frame has begun
    Shutter awaited;               // before its sensor starts
  };

  // Of the other cameras on the same side, if it is older than that request.
  const Request* FindNewestBefore(const CameraId& camera, uint32_t request_id) const
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  static void DelayStart(const Request& last, uint32_t request_id, Duration exposure_time, SensorDriver& driver);
  bool ComesAfter(const Camera& old, uint32_t request_id, Duration exposure_time, const SensorDriver& driver) const
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Camera& Find(const CameraId& camera) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    return cameras_[camera.GetVorivuCameraHalIdDeprecated()];
  }

  mutable Mutex mutex_;
  CondVar passed_;
  std::map<uint32_t, Camera> cameras_ ABSL_GUARDED_BY(mutex_);  // by number; they stay
};

}  // namespace rezaz

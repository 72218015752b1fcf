// An image sensor of BGGR pixels. Its camera module gives the array, the registers and the CSI link.
//
// Timing, window, exposure and test pattern all come from its registers. What is written between the starts of frames
// N and N + 1 shapes frame N + 2; what is written before the stream starts shapes frame 1. A frame lasts longer than
// its registers say where the next one's exposure does. Frames that the sensor leaves out are not counted, but take up
// settings like others.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/scene.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

class SensorModel : public DeviceModel {
 public:
  // What the registers say about one frame.
  struct FrameSettings {
    SensorWindow window;
    Exposure exposure;
    Nanoseconds frame_time{};     // stretched by the machine's speed
    Nanoseconds readout_time{};   // stretched by the machine's speed
    Nanoseconds exposure_time{};  // stretched by the machine's speed
    int frames_per_request = 1;   // the sensor leaves out the others, which take their time all the same
    uint32_t test_pattern = 0;
    std::array<uint16_t, 4> solid_color = {};  // B, Gb, Gr, R
    Optics optics;                             // of the surroundings when the frame starts
  };

  explicit SensorModel(DeviceHost& host);

  int link() const { return link_; }

  // The registers as they stand, from any thread. Nothing while clocks, sizes or gain make no frame possible; such a
  // sensor stays silent when it is started.
  std::optional<FrameSettings> ReadSettings() const;

  // For tests that act within one frame, however slow the machine: no later frame of a stream starts until the limit is
  // raised or taken away. From any thread.
  void HoldFramesAfter(std::optional<uint32_t> number);

  // Lets the stream run up to frame `number` and holds it there. Returns when that frame has ended and the process is
  // idle, or with false after a minute. A sensor that is off steps in its next stream. Not from a job.
  bool StepTo(uint32_t number);

  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Reset() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  bool streaming() const { return streaming_; }

 private:
  void Apply(uint32_t offset, uint32_t value) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void StartStreaming() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ScheduleFrame(uint64_t stream, Nanoseconds due);
  void LeaveOutFrames(uint64_t stream, const FrameSettings& settings, Nanoseconds start);
  bool MayStartFrame(uint64_t stream) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void StartFrame(uint64_t stream, Nanoseconds due);
  FrameSettings TakeNextFrame() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void EndFrame(uint64_t stream, uint32_t number);
  RawFramePtr Capture(const FrameSettings& settings, uint32_t number, Nanoseconds start);

  const CameraModule& module_;
  const int link_;
  std::optional<Scene> scene_;  // of the frame that passes the link; made anew for the first frame that shows another

  bool holding_ ABSL_GUARDED_BY(mutex_) = false;
  std::vector<std::pair<uint32_t, uint32_t>> held_writes_ ABSL_GUARDED_BY(mutex_);
  std::atomic<bool> streaming_ = false;
  uint64_t stream_ ABSL_GUARDED_BY(mutex_) = 0;  // tells the jobs of an ended stream from those of the next
  uint32_t frame_count_ ABSL_GUARDED_BY(mutex_) = 0;
  std::optional<uint32_t> last_allowed_frame_ ABSL_GUARDED_BY(mutex_);
  bool start_withheld_ ABSL_GUARDED_BY(mutex_) = false;               // the next frame waits for that limit to rise
  bool has_frame_in_work_ ABSL_GUARDED_BY(mutex_) = false;            // perhaps the last stream's
  std::optional<Nanoseconds> overdue_start_ ABSL_GUARDED_BY(mutex_);  // of the next frame, which waits for that one
  uint32_t last_ended_frame_ ABSL_GUARDED_BY(mutex_) = 0;
  platform::CondVar frame_ended_;
  Nanoseconds readout_end_ ABSL_GUARDED_BY(mutex_){};  // of the latest frame, in paced time
  FrameSettings next_frame_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace imaging_driver

// Starts and stops a sensor's stream in step with the front end, and pauses it while that is reset.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/drivers/sensors/common/sensor_context.h"
#include "rezaz/drivers/sensors/common/sensor_event_loop.h"
#include "rezaz/drivers/sensors/common/sensor_frame_writer.h"

namespace rezaz {

// Needs the driver's I/O lock. SensorDriver says what the operations do.
class SensorStream {
 public:
  SensorStream(SensorContext& context, SensorFrameWriter& writer)
      : context_(context), setup_(context.setup), bus_(context.bus), writer_(writer), event_loop_(context) {}

  Status SetFrameEvents(std::optional<EventId> sof_event, std::optional<EventId> eof_event, bool enable,
                        std::optional<uint32_t> device_id);

  Status PrepareStart(bool virtual_mode);
  StatusOr<std::shared_ptr<QmisFence>> StreamOn(uint32_t request_id, std::shared_ptr<QmisFence> ispfe_fence,
                                                Time power_up_time);
  void CheckStreamOnTransactionResult();
  Status StreamOff(const std::optional<StandbyRequest>& stop_info);

  // Ends what the driver does for a stream, without a word to the sensor: that has stopped, or is losing its power.
  // The first keeps the last settings, for a resume. The README lists what each event makes the driver forget.
  void Interrupt();
  void Abandon();

  Status Pause(bool use_virtual_mode);
  Status Resume(std::shared_ptr<QmisFence>* resume_fence);
  void SetAbortOnPause(bool abort) { abort_on_pause_ = abort; }  // from any thread
  void ResetSyncCounter(bool resume);

 private:
  void AppendStartDelay(Time power_up_time, SensorProgram& program);
  // Null unless the driver synchronises with the front end in the kernel.
  StatusOr<std::shared_ptr<QmisFence>> CreateStartFence() const;
  // Returns how long the stop may take.
  Duration AwaitLastFrame(const StandbyRequest& stop_info, SensorProgram& program) const;
  void WaitUntilIdle();
  Status SetStreamingState(bool resume, std::shared_ptr<QmisFence>* resume_fence);  // waits for a stop, not for a start
  Status EnableFrameEvents();
  Status DisableFrameEvents();
  void RestartCounting();
  void ReportLinkRates(bool streaming) const;

  SensorContext& context_;
  const SensorSetup& setup_;
  SensorBus& bus_;
  SensorFrameWriter& writer_;
  SensorEventLoop event_loop_;

  bool is_ready_to_start_ = false;
  bool starts_in_virtual_mode_ = false;
  std::shared_ptr<QmisFence> stream_on_completion_fence_;
  std::atomic<bool> abort_on_pause_ = false;
};

}  // namespace rezaz

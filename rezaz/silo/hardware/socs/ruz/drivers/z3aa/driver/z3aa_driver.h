// The one driver of the statistics engine, for the front-end controller of every camera:
//
//   ASSIGN_OR_RETURN(Z3aaContext* context, driver.AcquireProcessingContext(requirements));
//   Z3aaStatisticsOutputs outputs;  // for every frame; each output has a fence
//   ASSIGN_OR_RETURN(int64_t number, driver.Process(context, true, allocator, frame, &outputs, sensor_frame, 1));
//   RETURN_IF_ERROR(driver.ReleaseProcessingContext(context));
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/qmis/qmis_event_history.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/hang_notifier.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_buffer_allocator.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_frame.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_requirements.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_statistics_outputs.h"

namespace rezaz {

class DpmBandwidthControllerV1;
class EventThreadHandle;
class QmisClientWithEventThread;
class Z3aaEngine;
struct Z3aaContext;
struct Z3aaDmaInputConfig;

// Thread-safe; frames of different contexts are processed side by side. The engine is powered while a context is held.
class Z3aaDriver {
 public:
  // `input_dma_requested`: the engine is fed from memory instead of by the phase-detection processor.
  static StatusOr<std::unique_ptr<Z3aaDriver>> Create(std::unique_ptr<QmisClientWithEventThread> qmis_z3aa,
                                                      std::shared_ptr<DpmBandwidthControllerV1> dpm,
                                                      bool input_dma_requested);
  Z3aaDriver(std::unique_ptr<QmisClientWithEventThread> qmis_z3aa, std::shared_ptr<DpmBandwidthControllerV1> dpm,
             bool input_dma_requested);
  ~Z3aaDriver();  // fatal while a context is held

  std::string GetName() const { return "ruz-z3aa"; }

  // The context stays the driver's. Unless the engine is programmed for such a stream already, the camera's sensor is
  // blocked until the first frame is configured or an incomplete request is reported.
  StatusOr<Z3aaContext*> AcquireProcessingContext(const Z3aaRequirements& requirements);
  Status ReleaseProcessingContext(Z3aaContext* processing_context);

  // Programs one frame, or one batch, and fills the empty `outputs`; answers the engine's number of that frame.
  // `target_frame` counts the sensor's frames from 1; without one the next free frame is taken. NotFound: that frame
  // has begun, and the outputs carry the error. Unless `async`, it waits for the outputs.
  StatusOr<int64_t> Process(Z3aaContext* processing_context, bool async, Allocator* allocator,
                            const Z3aaFrame& frame_config, Z3aaStatisticsOutputs* outputs,
                            std::optional<int64_t> target_frame, int32_t batch_size,
                            Z3aaInternalBuffers* internal_buffers_out = nullptr, std::ostream* register_dump = nullptr);

  // Standby waits for the frames in flight, with a negative `frame_number` only for those that have begun.
  // `incomplete_request`: the stream's first frame will not be configured, so defaults are programmed in its place and
  // the sensor is freed.
  Status UpdatePowerMode(Z3aaContext* context, PowerMode mode, int64_t frame_number, bool incomplete_request);
  bool IsIdle(const Z3aaContext& context) const;  // a standby would cost no frame its statistics
  Status Flush(Z3aaContext* context);
  Status NotifyGraphStop(Z3aaContext* context);
  // Lets go of the buffers that the hardware may still use from contexts which this camera has released. For when their
  // allocator is about to go.
  void ForgetFrames(const CameraId& camera);

  // Hang recovery. Between the two, frames, flushes and power modes are refused with FailedPrecondition; afterwards the
  // first two batches have defaults.
  Status ResetHw();
  Status ReconfigHw();

  // The latest events and the state of every pipeline.
  void DumpState(std::ostream& out) const;

 private:
  Status CheckNotRecovering(std::string_view operation) const;
  // With either lock.
  Status CheckProcessingContext(const Z3aaContext* processing_context) const;
  int CountActiveContexts() const;
  void LogActiveContexts() const;

  Status CheckContextIsFree(const Z3aaRequirements& requirements) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  static Status WakePipelines(const Z3aaContext& context);
  Status StartContext(Z3aaContext& context) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status EndContext(Z3aaContext& context) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status PowerDown() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status ConfigureContextDefaults(Z3aaContext& context) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  StatusOr<Z3aaDmaInputConfig> MapImageToDmaAddress(const std::shared_ptr<Image>& image) const;
  StatusOr<std::vector<Z3aaInternalBuffers>> AllocateBufferSets(Allocator* allocator,
                                                                const Z3aaBufferDescriptor& descriptor,
                                                                int32_t batch_size) const;

  // On the event thread, without a lock of the driver.
  Status HandleEvent(const QmisEvent& event);
  Status HandleHangTimeout(const EventId& event) const;

  const std::unique_ptr<QmisClientWithEventThread> qmis_z3aa_;
  const bool input_dma_requested_;
  const bool log_events_;
  const bool flush_contexts_;
  const Z3aaBufferAllocator buffer_allocator_;
  const std::unique_ptr<Z3aaEngine> engine_;
  QmisEventHistory event_history_;
  HangNotifier hang_notifier_;
  std::atomic<bool> recovering_ = false;

  // Lock order: mutex_, contexts_mutex_, then the engine's or a pipeline's.
  Mutex mutex_;  // everything but Process takes it
  // Shared by Process. What that reads of the lists and the contexts changes under both locks.
  mutable SharedMutex contexts_mutex_;
  std::vector<std::unique_ptr<Z3aaContext>> contexts_;  // the hardware's; the list is constant
  std::vector<std::unique_ptr<Z3aaContext>> power_up_only_contexts_;
  std::unique_ptr<EventThreadHandle> event_thread_ ABSL_GUARDED_BY(mutex_);  // while a context is held
};

}  // namespace rezaz

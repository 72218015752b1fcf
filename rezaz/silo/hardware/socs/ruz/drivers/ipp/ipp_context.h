// One context of the pre-processor while a camera has it: its batches, and the moments at which its sensor may start
// and stop. Private to the pre-processor's driver. Thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/frame_event.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/miscount_detector.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/processing_barrier.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/recent_frame_durations.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/sensor_blocker.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_pyramid_queue.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_raw_blocks.h"

namespace rezaz {

struct FencedText;

class RuzIppProcessingContext {
 public:
  // `on_hang` hears of a frame that does not start.
  RuzIppProcessingContext(QmisClientWithEventThread* client, int32_t index, ChipRevision chip_revision,
                          WatchdogHandler on_hang);

  int32_t index() const { return core_.index(); }
  void EnableGp(bool enable) { enabled_gp_ = enable; }
  bool IsGpEnabled() const { return enabled_gp_; }

  Status Start(const IppRequirements& requirements);
  Status Stop();  // also after a failed start; cancels what is left, and frees the sensor
  Status ResetHw();
  Status ReconfigHw(PerCameraBarrier& recovery_barrier);
  bool HasRecoveryBlocker() const;

  StatusOr<int64_t> ProcessRaw(std::optional<int64_t> target_frame, const Image& raw_image, const IppRawConfig& config,
                               int32_t batch_size, IppRawOutput& output);
  StatusOr<int64_t> ProcessGp(std::optional<int64_t> target_frame, int32_t batch_size, const IppGpInput& input,
                              const TnrAlignData& outputs, CamDataDump* dump_data);
  Status ReleaseSensorStartBlocker();  // once the first batches are programmed
  void Flush();

  // Lets the sensor stop, at the latest when the nominal `limit` is over. That is no error during a hang.
  Status WaitForProcessingDone(Duration limit, const std::atomic<bool>& front_end_hang);
  void WaitForStandby() const { barrier_.WaitForWaiter(); }
  void ReleaseRecoveryBlockerInStandby();
  void HandleIncompleteRequest(int64_t frame_number);
  void SetWatching(bool watching);  // a sensor that is about to stop is not watched

  // Whether fewer batches have been counted than the link has begun, by the link's latest start. Where one has lost
  // both its interrupts nothing else tells.
  bool IsBehind(const FrameEvent& link_start);

  // True when a lost interrupt has put this context's count out of step with the frames.
  bool HandleInterrupt(const QmisEvent& event, const DriverEventInfo& info);
  Status HandleAnswer(const QmisEvent& event, const DriverEventInfo& info);

 private:
  // What is read of the requirements.
  struct Owner {
    uint32_t source_id = 0;
    std::optional<CameraId> camera_id;
    IppCore::Geometry input;
    bool fro_enabled = false;
    std::shared_ptr<PerCameraBarrier> start_barrier;
    std::shared_ptr<PerCameraBarrier> stop_barrier;
  };

  Owner GetOwner() const;
  Status StartContext() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status PassFrames();
  Status EnableWithoutBatch() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status CheckNotRunning(std::optional<int64_t> batches_before) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SubmitRaw(TransactionBuilder& transaction, bool exact, int64_t& batches_before)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void CancelWork(std::string_view reason);
  Status Block(SensorBlocker& blocker, PerCameraBarrier* barrier, std::string_view step);
  bool IsGpReady() const { return !enabled_gp_ || pyramids_.gp_counter() != 0; }
  std::string DescribeReadiness() const;
  bool HasSeenFrame() const;
  bool IsCurrent(const QmisEvent& event) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void HandleFrameStart(const QmisEvent& event);
  bool HandleFrameEnd(const QmisEvent& event);

  QmisClientWithEventThread& client_;
  const ChipRevision chip_revision_;
  const WatchdogHandler on_hang_;
  const bool hang_detection_;
  const bool dumps_registers_;
  const IppCore core_;
  const std::string prefix_;  // "IPP(0)"

  IppPyramidQueue pyramids_;
  ProcessingBarrier barrier_;
  // The sensor's steps that wait for this context:
  //   start     from Start until the raw path has a batch, and the pyramids, too, if they are enabled; or until
  //             a request is incomplete, after which frames merely pass
  //   recovery  from a reset of the hardware until the same, or a standby
  //   stop      from then on, until a standby needs no further frame
  SensorBlocker start_blocker_;
  SensorBlocker stop_blocker_;
  SensorBlocker recovery_blocker_;
  std::atomic<bool> enabled_gp_ = false;
  std::atomic<int64_t> raw_counter_ = 0;  // the latest batch's number

  mutable Mutex mutex_;  // taken before that of the pyramids
  Owner owner_ ABSL_GUARDED_BY(mutex_);
  bool started_ ABSL_GUARDED_BY(mutex_) = false;
  int64_t start_ns_ ABSL_GUARDED_BY(mutex_) = 0;  // the latest; boot clock
  bool enabled_ ABSL_GUARDED_BY(mutex_) = false;  // frames pass
  bool watching_ ABSL_GUARDED_BY(mutex_) = false;
  IppRawBlocks blocks_ ABSL_GUARDED_BY(mutex_);
  std::optional<IppCore::Geometry> last_raw_input_ ABSL_GUARDED_BY(mutex_);
  std::vector<int64_t> pending_raw_transactions_ ABSL_GUARDED_BY(mutex_);
  std::map<int64_t, std::shared_ptr<FencedText>> register_dump_requests_ ABSL_GUARDED_BY(mutex_);  // by batch
  FrameEvent last_start_ ABSL_GUARDED_BY(mutex_);
  MiscountDetector miscounts_ ABSL_GUARDED_BY(mutex_);
  RecentFrameDurations frame_durations_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz

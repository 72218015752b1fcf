// One binding's part of the receiver: its link, its write DMAs with the batches in flight, and the moments at which its
// sensor may start and stop. Private to the CSI driver, whose locks each group of functions names.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/processing_barrier.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_frame_tracker.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_sensor_blockers.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_wdma.h"

namespace rezaz {

class CsiContext {
 public:
  using Wdmas = absl::InlinedVector<CsiWdmaDriver*, 3>;

  // A context that only keeps the receiver powered has no binding.
  CsiContext(std::optional<uint32_t> binding_id, CsiDevice* device, CsiSensorBlockers* blockers,
             DpmBandwidthController* dpm, WatchdogHandler on_hang);

  std::optional<uint32_t> binding_id() const { return binding_id_; }
  const CsiRouting& routing() const { return routing_; }
  Wdmas wdmas() const;
  bool started() const { return started_; }  // the link is set up: from the first batch on
  PowerMode power_mode() const { return power_mode_; }
  FrameEvent GetLatestStart() const { return frames_.GetLatestStart(); }
  int64_t GetSofCount() const { return frames_.GetSofCount(); }

  // With the processing lock.
  Status PassFrames();  // also without a batch: they are counted from the first
  StatusOr<int64_t> ProcessCsisWdma(int64_t num_frames, int64_t target_frame, Duration target_frame_time,
                                    const CsiOutputImages& outputs);
  StatusOr<int64_t> ProcessZslWdma(int64_t num_frames, int64_t target_frame, Duration target_frame_time,
                                   const CsiOutputImages::Images& images);
  Status Flush(bool long_exposure);
  bool HasRecoveryBlocker() const;
  void SetSecureSession(SecureSession session) { secure_session_ = std::move(session); }
  bool IsSecure() const { return static_cast<bool>(secure_session_); }

  // With no lock, since they wait for frames.
  Status SetPowerMode(PowerMode mode, int64_t frame_number, bool incomplete_request);
  Status Drain();  // before Release
  void WaitForStandby() const { barrier_.WaitForWaiter(); }

  // With the processing lock and the event lock.
  void SetRouting(CsiRouting routing);
  Status Release();
  Status ResetHw();
  Status ReconfigHw(PerCameraBarrier& recovery_barrier);

  // With the event lock.
  Status HandleFrameStart(const QmisEvent& event);
  bool HandleFrameEnd(const QmisEvent& event);  // as CsiFrameTracker
  Status HandleWdmaFrameEvent(CsiWdmaDriver& wdma, const QmisEvent& event);
  void HandleTransactionError(int64_t transaction_id, const Status& error);
  void FlushMonitor();
  void SignalIfIdle() { barrier_.OpenIfIdle(); }
  void AbortOnTimeout() { abort_on_timeout_ = true; }  // after an overflow a DMA may look active for ever

 private:
  Status StartHw();
  Status StopHw(const Status& abort);
  StatusOr<std::vector<CsiDmaBatch>> MakeBatches(const CsiOutputImages& outputs) const;
  Status OnProgrammed(std::atomic<bool>& is_first_buffer_programmed);
  Status ReleaseSensorStartBlocker();
  void ReleaseRecoveryBlocker(bool force);
  bool AreFirstBuffersProgrammed() const;
  void FailFramesOutOfStep();
  bool IsContextIdle() const;
  Status WaitUntilInflightRequestDone();
  Status AbortAfterTimeout(Duration limit);
  Duration GetDrainLimit() const;
  std::string PendingBuffersToString() const;
  std::string LogPrefix() const;
  void TickFrameRate(std::string_view point);

  const std::optional<uint32_t> binding_id_;
  CsiDevice& device_;
  CsiSensorBlockers& blockers_;
  DpmBandwidthController& dpm_;
  const std::unique_ptr<CommonProfilerAdapter> profiler_;  // may be null

  // These change under both locks.
  CsiRouting routing_;
  std::unique_ptr<CsiWdmaDriver> csis_wdma_;
  std::unique_ptr<CsiWdmaDriver> pdp_wdma_;
  std::unique_ptr<CsiWdmaDriver> zsl_wdma_;

  CsiFrameTracker frames_;
  ProcessingBarrier barrier_;
  SensorBlocker recovery_blocker_;
  SecureSession secure_session_;

  std::atomic<PowerMode> power_mode_ = PowerMode::kUndefined;
  std::atomic<bool> started_ = false;
  bool passes_frames_ = false;  // with the processing lock
  std::atomic<bool> start_blocker_released_ = false;
  std::atomic<bool> is_first_csi_dma_buffer_programmed_ = false;
  std::atomic<bool> is_first_zsl_dma_buffer_programmed_ = false;
  std::atomic<bool> abort_on_timeout_ = false;
  std::atomic<int64_t> flush_deadline_ns_ = 0;  // boot clock; 0 unless batches have outlasted a flush
};

}  // namespace rezaz

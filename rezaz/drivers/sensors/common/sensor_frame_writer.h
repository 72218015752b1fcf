// Writes the settings of each frame at the frame start from which they reach exactly that frame, and says what the
// frame will be like. It also switches a running sensor between its two outputs.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <optional>

#include "rezaz/drivers/sensors/common/sensor_context.h"
#include "rezaz/drivers/sensors/common/sensor_side_settings.h"

namespace rezaz {

// Needs the driver's I/O lock.
class SensorFrameWriter {
 public:
  explicit SensorFrameWriter(SensorContext& context)
      : context_(context), setup_(context.setup), side_settings_(context.setup) {}

  StatusOr<SensorFrameResult> ApplyPerFrameSettings(const SensorFrameRequest& request,
                                                    rezaz_api::SensorPerFrameSettings& settings);
  Status TransitDuringStreaming(bool transit_to_virtual, bool transit, bool immediately, std::shared_ptr<void> kept);

  // Of the virtual camera's mode or the sensor's own.
  Status AppendDefaultExposure(bool use_virtual_mode, SensorProgram& program) const;
  const SensorProperties& sensor_properties() const { return sensor_properties_; }
  bool HasAppliedSettings() const { return sensor_properties_.exposure_set.has_value(); }

  // After a resume: what was written for the first frame, and the output that was chosen.
  Status RestoreSettings();

  // `start` begins a paused stream again. A sensor that starts takes its next frame from the registers as they stand,
  // and these may hold the settings of the one after it.
  void AppendRestart(const SensorRegisterSetting& start, SensorProgram& program) const;

  void SetBaseIso(float iso);
  void SetFlushRequestId(uint32_t request_id) { flushed_request_id_ = request_id; }  // from any thread
  void LogDropRate() const;

  // Until EndHangRecovery, requests are answered with the last properties and nothing is written.
  void BeginHangRecovery() { is_recovering_ = true; }
  void EndHangRecovery() {  // from any thread
    if (is_recovering_.exchange(false)) is_warming_up_ = true;
  }

  // Each forgets one thing. The README lists which event calls for which.
  void RestartCounting();     // where the stream stands; the next frame start is the first
  void ForgetLastSettings();  // the last properties, and what RestoreSettings would write for the first frame
  void ForgetWrites();        // what the registers hold: transactions were cancelled, or the sensor has lost them

  // All three, the frame times, the chosen output and a recovery that never ended.
  void ResetPerFrameState();

 private:
  enum class DropKind : uint32_t { kKernelDelay = 1, kSync = 2, kLateRequest = 3 };

  // How software synchronisation pushes this frame back.
  struct SyncStep {
    int32_t dropped_frames = 0;
    Duration lengthening;
  };

  // Settings that were submitted, by the frame events at which they are written and from which they count.
  struct Written {
    int64_t trigger = 0;
    int64_t effective = 0;
    IoEntryVec entries;
  };

  struct Stream {
    int64_t dropped_frames = 0;
    int64_t frames_dropped_for_sync = 0;
    int64_t last_sync_frame_count = 0;
    int64_t last_trigger_count = 0;         // of the event: a frame, or a batch
    Duration time_till_trigger_frame_ends;  // when the last settings were submitted
    Duration required_margin;               // when the last settings were submitted
    bool was_multiframe_hdr = false;
    std::optional<int64_t> last_default_transaction_id;
    std::deque<Written> written;  // in the order of their triggers, from the one that the next frame has
  };

  void NoteRequest(const SensorFrameRequest& request, const rezaz_api::SensorPerFrameSettings& settings);
  void LimitSettings(const ActiveSensorMode& mode, const rezaz_api::SensorModeInfo& info,
                     rezaz_api::SensorPerFrameSettings& settings) const;
  SyncStep TakeSyncStep(const SensorFrameRequest& request, const rezaz_api::SensorPerFrameSettings& settings);
  void Describe(const rezaz_api::SensorModeInfo& info, const rezaz_api::SensorPerFrameSettings& settings,
                const SensorExposureSet& exposure);
  void DescribeSubmittedFrame(const rezaz_api::SensorModeInfo& info, const rezaz_api::SensorPerFrameSettings& settings);
  Status WriteFrame(const SensorFrameRequest& request, const ActiveSensorMode& mode,
                    const rezaz_api::SensorModeInfo& info, const rezaz_api::SensorPerFrameSettings& settings,
                    const SyncStep& sync, Duration frame_time);
  Status SubmitFirstFrame(SensorProgram& program, Duration frame_time);
  Status SubmitNextFrame(const SensorFrameRequest& request, int32_t latency, const SyncStep& sync, Duration frame_time,
                         SensorProgram& program);
  void ReportDrop(const SensorFrameRequest& request, const FrameTimeline& before, int64_t trigger, int64_t effective,
                  DropKind kind);
  Status SubmitDefaultTransaction(int64_t trigger_count, int32_t retry_step, bool use_virtual_mode);
  void CancelDefaultTransaction();
  TransactionSubmitResult SubmitAtFrame(SensorTransaction kind, SensorProgram& program, int64_t trigger_count,
                                        int32_t retry_step = 1);
  void Remember(Written written);
  int64_t GetCurrentEvent() const;
  int32_t FramesPerEvent(int32_t batch_size) const;

  SensorContext& context_;
  const SensorSetup& setup_;
  SensorSideSettings side_settings_;
  SensorProperties sensor_properties_;
  Stream stream_;
  std::optional<IoEntryVec> first_frame_settings_;
  std::optional<bool> transited_to_virtual_;
  std::atomic<int64_t> flushed_request_id_ = -1;  // until the next request
  std::atomic<bool> is_recovering_ = false;
  std::atomic<bool> is_warming_up_ = false;
};

}  // namespace rezaz

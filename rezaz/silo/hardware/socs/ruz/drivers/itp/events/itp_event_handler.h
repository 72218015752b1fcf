// Receives the events of the image pipe, and turns the few that pace it into calls of the driver. It also holds back a
// frame whose output goes over a link until the merge block, which reads it, has started.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/events/itp_events.h"

namespace rezaz {

// All run on the event thread, without the handler's lock.
struct ItpEventCallbacks {
  struct PendingFrame {
    bool votf_output_enabled = false;
    int64_t copy_shadow_transaction_id = 0;
  };

  std::function<void()> on_corex_initialized;
  std::function<void()> on_frame_start;
  std::function<void()> on_frame_developed;  // of the newer chip, before the end
  std::function<Status()> on_frame_end;
  std::function<Status()> on_submit_one_shot;                         // the pipe is ready for the oldest pending frame
  std::function<std::optional<PendingFrame>()> oldest_pending_frame;  // of those that have not started
};

class ItpEventHandler {
 public:
  // Without a merge block, frames do not wait for one.
  ItpEventHandler(ChipRevision chip_revision, QmisClientWithEventThread* client,
                  std::optional<uint32_t> ztnr_merge_device_id, ItpEventCallbacks callbacks, bool log_frame_times);
  ~ItpEventHandler();  // waits for a running callback

  // One thread at a time. The interrupts count from 0 after every enabling; disabling cancels the transactions that
  // wait for them.
  Status EnableEvents();
  Status DisableEvents();

  // The rest is thread-safe.
  void SetProfiler(std::shared_ptr<CommonProfilerAdapter> profiler);  // may be null
  Status WatchFrameEvents(Duration to_start, Duration start_to_end, WatchdogHandler on_missed);
  Status UnwatchFrameEvents();
  bool IsFrameEndEvent(const EventId& id) const { return id == pacing_.watched_frame_end; }
  // True if the oldest frame is held back for the merge block: now the caller has to start or drop it.
  bool TakeHeldFrame();

  Status HandleEvent(const QmisEvent& event);

 private:
  // What has come of the conditions for a start.
  struct State {
    int64_t enabled_ns = 0;  // boot clock
    bool itp_corex_initialized = false;
    bool dns_corex_initialized = false;
    int64_t itp_corex_ends = 0;
    int64_t dns_corex_ends = 0;
    bool waits_for_merge = false;  // the pipe itself is ready
    bool ztnr_merge_frame_started = false;
  };

  Status SetEventsEnabled(bool enabled);
  void LogEvent(const QmisEvent& event, bool of_merge_block) const;
  Status OnMergeEvent(const EventId& id);
  Status OnInterrupt(const QmisEvent& event);
  Status OnTransactionEvent(const QmisEvent& event);
  void OnFrameStart(int32_t cookie);
  Status OnFrameEnd(int32_t cookie);
  Status OnCorexEnd(const QmisEvent& event);
  Status OnReadyForNextFrame(bool output_is_linked);
  std::shared_ptr<CommonProfilerAdapter> profiler();

  const ChipRevision chip_revision_;
  const bool is_pro_;
  const itp::PacingEvents& pacing_;
  QmisClientWithEventThread* const client_;
  const std::optional<uint32_t> ztnr_merge_device_id_;
  const ItpEventCallbacks callbacks_;
  const bool log_all_events_;
  const bool log_frame_times_;
  const bool trace_frames_;
  const bool watches_frames_;
  const Duration frame_end_extra_delay_;

  bool may_be_enabled_ = false;

  Mutex mutex_;
  State state_ ABSL_GUARDED_BY(mutex_);
  std::shared_ptr<CommonProfilerAdapter> profiler_ ABSL_GUARDED_BY(mutex_);

  std::unique_ptr<EventThreadHandle> registration_;
};

}  // namespace rezaz

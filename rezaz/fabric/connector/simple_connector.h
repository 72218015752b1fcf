// The ordinary edge of a graph, from one output port to one input port.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "absl/container/inlined_vector.h"
#include "absl/functional/function_ref.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/fabric/connector/connector.h"
#include "rezaz/fabric/connector/frame_rate_history.h"
#include "rezaz/fabric/ports/window_params.h"

namespace rezaz {

class RequestOverrideTracker;

// Every frame that it accepts takes the next position, its relative frame number, counted from 0; drops fill the
// positions before that which the first windows need. A window is a range of positions, laid out by the WindowParams of
// the input. Frames stay queued until the window has moved past them. Made with std::make_shared.
class SimpleConnector : public Connector, public std::enable_shared_from_this<SimpleConnector> {
 public:
  // The graph keeps the tracker, which may be null.
  SimpleConnector(OutputPort* output_port, InputPort* input_port, RequestOverrideTracker* request_override_tracker);

  // Right after it was made. Throw it away when this fails.
  Status Connect();

  Status Start() override;
  std::optional<AwaitedFrame> PushFrame(const std::shared_ptr<Frame>& frame, bool done) override;
  bool IsInputReady() override;
  StatusOr<RelFrameBundle> GetInput() override;
  void Flush(const FlushMark& mark, bool skip_abort) override;
  void OnStandby(int64_t frame_number) override;
  void UpdateFrameRate(int32_t decimation_factor, int64_t first_frame_number) override;
  void Reset() override;

  void SetObserver(ConnectorObserver* observer) override;
  OutputPort* GetOutputPort() const override { return output_port_; }
  InputPort* GetInputPort() const override { return input_port_; }
  const FrameTypePattern* GetProducerFrameTypePattern() const override;
  bool IsDownstreamMutable() const override;
  int64_t GetLastFrameNumber() const override { return last_frame_number_.load(std::memory_order_relaxed); }
  bool IsWaitingForFrameDone() const override { return waiting_frame_done_count_ > 0; }
  ConnectorDebugState GetDebugState() override;
  std::string DebugStr() const override;

 private:
  class Lock;

  struct Entry {
    int64_t position;
    std::shared_ptr<Frame> frame;
    bool done;  // the input need not wait for it; always so when that is asynchronous
  };

  // What a pushed frame is queued as.
  struct Admission {
    int64_t frame_number;
    bool as_drop;
  };

  // The frame is done.
  friend AwaitedFrame;
  void SignalObserverIfInputReady(const AwaitedFrame& frame);

  // The request with the settings that the input asked for.
  RelFrame ReprocessRequestPayloadRelFrame(const RelFrame& rel_frame) const;

  void CheckDecimationFactor(int32_t decimation_factor) const;

  StatusOr<RelFrameBundle> TakeWindow();

  // Empty: the frame is ignored.
  std::optional<Admission> CheckSequence(const Frame& frame, int32_t offset) const
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  // False: the frame lies before the window and is ignored.
  bool Enqueue(const std::shared_ptr<Frame>& frame, const Admission& admission, int32_t offset, bool done)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  // For positions that no producer fills.
  void PushDropFrames(int64_t count) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  // With an `abort_reason` the frame is signalled once the lock is released.
  void ReplaceByDrop(Entry& entry, const Status* abort_reason) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void LimitNonDrops() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void StopAwaiting(absl::FunctionRef<bool(int64_t position)> is_over) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  int64_t GetBaseFrameNumber() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) { return window_.skip * windows_consumed_; }
  int32_t GetCurrentOffset() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void UpdateWindow() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void DiscardPassedFrames() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  int64_t PlaceWindowWithSlack(int64_t nominal_start) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  std::optional<int64_t> FindDoneWindow(int64_t nominal_start) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void UpdateIsReady() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void NotifyIfNewlyReady() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void NotifyOfChange() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status CheckWindowAvailable() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void DropUnfinishedFramesOfWindow() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  // The position must be queued.
  Entry& At(int64_t position) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    return queue_[position - queue_.front().position];
  }
  const Entry& At(int64_t position) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    return queue_[position - queue_.front().position];
  }

  OutputPort* const output_port_;
  InputPort* const input_port_;
  const WindowParams window_;  // the input's
  const int32_t nominal_offset_;
  RequestOverrideTracker* const request_override_tracker_;
  const bool reprocess_request_payloads_;
  ConnectorObserver* observer_ = nullptr;

  // What every push and hand-out touches comes first, since the memory of a connector is cold each time.

  // last_frame_number_ is written under it and read without. Taken before the observer's locks.
  Mutex mutex_;
  bool started_ ABSL_GUARDED_BY(mutex_) = false;
  bool has_full_window_ ABSL_GUARDED_BY(mutex_) = false;  // the queue reaches the end of the window
  bool is_ready_ ABSL_GUARDED_BY(mutex_) = false;
  bool observer_ready_ ABSL_GUARDED_BY(mutex_) = false;  // what the observer was told last
  bool abort_dropped_frames_ ABSL_GUARDED_BY(mutex_) = true;
  bool starts_consumer_ ABSL_GUARDED_BY(mutex_) = false;  // left for Lock to do after unlocking
  std::vector<Entry> queue_ ABSL_GUARDED_BY(mutex_);      // consecutive positions
  int64_t next_rel_frame_number_ ABSL_GUARDED_BY(mutex_) = 0;
  std::atomic<int64_t> last_frame_number_ = -1;  // absolute
  // Of the producer's last frame. Drops that complete windows ahead of a flush or a standby are counted above only.
  int64_t last_pushed_frame_number_ ABSL_GUARDED_BY(mutex_) = -1;
  int64_t windows_consumed_ ABSL_GUARDED_BY(mutex_) = 0;
  int64_t window_start_ ABSL_GUARDED_BY(mutex_) = -1;
  int64_t window_end_ ABSL_GUARDED_BY(mutex_) = -1;      // inclusive
  int64_t discard_before_ ABSL_GUARDED_BY(mutex_) = -1;  // no window will need the positions before it
  int64_t slack_used_ ABSL_GUARDED_BY(mutex_) = -1;
  std::atomic<int32_t> waiting_frame_done_count_ = 0;
  int32_t settled_count_ ABSL_GUARDED_BY(mutex_) = 0;  // no longer awaited, but still in waiting_frame_done_count_
  // Frames that left the queue. Signalling and releasing them runs foreign code, so that too is left for Lock.
  struct Retired {
    std::shared_ptr<Frame> frame;
    const Status* abort_reason;  // null: only released
  };
  absl::InlinedVector<Retired, 2> retired_ ABSL_GUARDED_BY(mutex_);
  std::optional<int64_t> flush_frame_number_ ABSL_GUARDED_BY(mutex_);  // absolute
  int64_t standby_frame_number_ ABSL_GUARDED_BY(mutex_) = -1;          // absolute

  uint32_t run_ ABSL_GUARDED_BY(mutex_) = 0;  // counts resets, after which old listeners mean other frames
  // Of the frames that waiting_frame_done_count_ counts.
  absl::InlinedVector<int64_t, 8> awaited_positions_ ABSL_GUARDED_BY(mutex_);
  FrameRateHistory frame_rate_history_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz

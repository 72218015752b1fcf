/*
 * Queues the frames of an output and hands them to an input as windows of consecutive positions.
 * Start fills the positions before frame 0 with placeholders, PushFrame appends, and GetInput
 * takes the window and moves it on, which discards frames that are no longer needed. After a
 * change UpdateIsReady works out whether the window is complete, and the observer hears of it
 * under the lock. What must wait for the unlocking, such as starting the consumer or signalling
 * dropped frames, is collected in fields that Lock empties. Reset begins a new run, and signals of
 * frames from the old one are ignored.
 */
#include "rezaz/fabric/connector/simple_connector.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/fabric/frame/payload_frame.h"
#include "rezaz/fabric/graph/request_override_tracker.h"
#include "rezaz/fabric/ports/input_port.h"
#include "rezaz/fabric/ports/output_port.h"
#include "rezaz/metadata/metadata_view.h"

namespace rezaz {
namespace {

const Status* DroppedInConnector() {
  static const Status kStatus = AbortedError("dropped in connector");
  return &kStatus;
}

const Status* GraphFlush() {
  static const Status kStatus = AbortedError("graph flush");
  return &kStatus;
}

// How many positions before frame 0 the first windows need.
int32_t GetLeadCount(const WindowParams& window) {
  const int32_t offset = window.offset.GetValue();
  // With size 2, offset -1 and no slack the window of frame 0 covers -1 and 0, so one placeholder
  // is needed. With size 2 and offset -5 it covers -5 and -4, but later windows go on through -3
  // to -1, hence all five.
  const int32_t reach = window.acceptable_slack - offset;
  if (reach < 0) return 0;
  return std::min(reach, window.size + offset > 0 ? window.size : -offset);
}

}  // namespace

// Holds the connector's mutex, and afterwards does what had to wait for that: it starts the consumer, then signals and
// releases the frames that left the queue.
class ABSL_SCOPED_LOCKABLE SimpleConnector::Lock {
 public:
  explicit Lock(SimpleConnector& connector) ABSL_EXCLUSIVE_LOCK_FUNCTION(connector.mutex_) : connector_(connector) {
    connector_.mutex_.lock();
  }

  ~Lock() ABSL_UNLOCK_FUNCTION() {
    // Taken out while the mutex is still held, because another thread may fill these fields again
    // as soon as it is released.
    const auto retired = std::move(connector_.retired_);
    connector_.retired_.clear();
    const bool starts_consumer = std::exchange(connector_.starts_consumer_, false);
    const int32_t settled_count = std::exchange(connector_.settled_count_, 0);
    connector_.mutex_.unlock();
    // Comes after the unlocking, since the consumer may come straight back with IsInputReady or
    // GetInput, which take the same mutex.
    if (starts_consumer) connector_.observer_->OnAllInputsReady(&connector_);
    // Then, so that whoever waits for the graph to be idle sees either these frames or the work that they released.
    if (settled_count > 0) connector_.waiting_frame_done_count_ -= settled_count;
    // Signal may run listeners that want this mutex too. Frames without a reason are just
    // released, together with the local copy of the list.
    for (const auto& [frame, abort_reason] : retired) {
      if (abort_reason != nullptr) frame->Signal(*abort_reason);
    }
  }

 private:
  SimpleConnector& connector_;
};

SimpleConnector::SimpleConnector(OutputPort* output_port, InputPort* input_port,
                                 RequestOverrideTracker* request_override_tracker)
    : output_port_(output_port),
      input_port_(input_port),
      window_(input_port->window_params()),
      nominal_offset_(window_.offset.GetValue()),
      request_override_tracker_(request_override_tracker),
      reprocess_request_payloads_(output_port->frame_type_pattern() == FrameTypePattern::For<RequestPayload>() &&
                                  !input_port->SkipsRequestReprocessing()),
      frame_rate_history_(window_.offset) {}

Status SimpleConnector::Connect() {
  RETURN_IF_ERROR(ConnectPorts(shared_from_this(), input_port_->frame_type_pattern()));
  if (output_port_->is_dpm_port()) {
    CHECK(input_port_->window_params().offset.IsFixed())
        << "DPM input port must have a fixed offset in Connector: " << *this;
    CHECK_EQ(input_port_->window_params().offset.GetValue(), 0)
        << "DPM input port  must have 0 window offset in Connector: " << *this;
  }
  return OkStatus();
}

void SimpleConnector::SetObserver(ConnectorObserver* observer) {
  CHECK(observer != nullptr) << "Attempting to set null observer in SimpleConnector: " << *this;
  observer_ = observer;
}

const FrameTypePattern* SimpleConnector::GetProducerFrameTypePattern() const {
  return &output_port_->frame_type_pattern();
}

bool SimpleConnector::IsDownstreamMutable() const { return input_port_->mutable_payload_access(); }

Status SimpleConnector::Start() {
  Lock lock(*this);
  if (std::exchange(started_, true)) return OkStatus();
  const int32_t lead_count = GetLeadCount(window_);
  // For a lead of 1 the next position is -1 and the last number -2. The placeholder then gets -1
  // for both, and the first real frame gets position 0.
  next_rel_frame_number_ = discard_before_ = -lead_count;
  last_frame_number_ = -lead_count - 1;
  // If the first window is ignored, drops stand in for its frames as well, and PushFrame skips the
  // real ones with those numbers.
  PushDropFrames(lead_count + (window_.ignore_first_window ? window_.size : 0));
  last_pushed_frame_number_ = last_frame_number_;
  UpdateWindow();
  NotifyIfNewlyReady();
  return OkStatus();
}

void SimpleConnector::Reset() {
  Lock lock(*this);
  for (Entry& entry : queue_) retired_.push_back({std::move(entry.frame), nullptr});
  queue_.clear();
  // The observer is not told that readiness is gone; whoever resets has to clear what the observer
  // remembers.
  started_ = has_full_window_ = is_ready_ = observer_ready_ = false;
  next_rel_frame_number_ = windows_consumed_ = 0;
  window_start_ = window_end_ = discard_before_ = standby_frame_number_ = -1;
  last_frame_number_ = -1;
  StopAwaiting([](int64_t) { return true; });
  // The next run asks for low frame numbers again, which GetOffset would refuse as going back.
  frame_rate_history_.Reset();
  flush_frame_number_.reset();
  abort_dropped_frames_ = true;
  // Positions start over with each run, so the run number is what tells a late signal of an old
  // frame from one of the new run.
  ++run_;
}

std::optional<AwaitedFrame> SimpleConnector::PushFrame(const std::shared_ptr<Frame>& frame, bool done) {
  const int64_t absolute_frame_number = frame->GetAbsoluteFrameNumber();
  CHECK_GE(absolute_frame_number, 0) << "Negative frame number is consumed in: " << *this;
  // An asynchronous input gets frames while they are still in work, so its entries count as done
  // at once.
  const bool must_wait = !window_.asynchronous && !done;
  std::optional<AwaitedFrame> awaited;
  {
    Lock lock(*this);
    if (!started_ || (window_.ignore_first_window && absolute_frame_number < window_.size)) return {};
    const int32_t offset = GetCurrentOffset();
    const std::optional<Admission> admission = CheckSequence(*frame, offset);
    // Set for refused frames too, because Flush uses it to see how far the producer has got.
    last_pushed_frame_number_ = absolute_frame_number;
    const int64_t position = next_rel_frame_number_;
    if (!admission.has_value() || !Enqueue(frame, *admission, offset, /*done=*/!must_wait)) return {};
    if (must_wait) {
      awaited = {weak_from_this(), position, run_};
      awaited_positions_.push_back(position);
      ++waiting_frame_done_count_;
    }
    UpdateIsReady();
    NotifyIfNewlyReady();
  }

  if (output_port_->is_dpm_port() && GetPowerModeFromFrame(*frame) == PowerMode::kStandby && observer_ != nullptr) {
    observer_->OnStandby(absolute_frame_number);
  }
  return awaited;
}

std::optional<SimpleConnector::Admission> SimpleConnector::CheckSequence(const Frame& frame, int32_t offset) const {
  const int64_t absolute_frame_number = frame.GetAbsoluteFrameNumber();
  const int64_t expected_frame_number = last_frame_number_ + 1;
  const bool is_first = expected_frame_number <= 0;
  // As long as no number from 0 on has been queued, any number may begin the run, since positions
  // count on their own.
  if (is_first || absolute_frame_number == expected_frame_number) return Admission{absolute_frame_number, false};

  if (offset < 1) {
    // Without lookahead no drops are queued ahead of the producer, so a number that differs means
    // a lost or repeated frame.
    CHECK_EQ(absolute_frame_number, expected_frame_number)
        << "Consecutive frames (drops or non-drops) must have increasing frame numbers with no gaps, inconsistency "
        << "detected: absolute_frame_number(" << absolute_frame_number << ") must be equal to expected_frame_number("
        << expected_frame_number << ") for non-positive offset input port, in " << *this;
  }
  CHECK_LE(absolute_frame_number, expected_frame_number)
      << "Consecutive frames (drops or non-drops) must have increasing frame numbers with no gaps, inconsistency "
      << "detected in: " << *this;

  // A flush or a standby has filled this frame's place. While frames keep failing, the drops stay that far ahead.
  const bool flushed = absolute_frame_number <= flush_frame_number_.value_or(-1);
  // With offset 2, a flush at 5 after frame 3 queues drops 4 and 5. Frames 4 and 5 then become
  // drops 6 and 7, usable frames 6 and 7 find their places taken and are refused, and frame 8 is
  // queued as itself.
  if (flushed || !frame.IsUsable()) return Admission{expected_frame_number, true};
  return std::nullopt;
}

bool SimpleConnector::Enqueue(const std::shared_ptr<Frame>& frame, const Admission& admission, int32_t offset,
                              bool done) {
  // Counted even for a frame that no window needs, so that the positions keep in step with the
  // producer.
  const int64_t position = next_rel_frame_number_++;
  last_frame_number_ = admission.frame_number;
  const bool is_needed = position >= discard_before_;
  if (is_needed) {
    // Frames that arrive after their flush are dropped as well. A negative offset spares those
    // that windows after the flush still look back to, just as in Flush.
    const bool flushed = flush_frame_number_.has_value() && admission.frame_number <= *flush_frame_number_ + offset;
    if (admission.as_drop || flushed) {
      queue_.push_back({position, frame->MakeDropFrame(admission.frame_number), true});
      // The frame never enters the queue, so its work is aborted from here, unless the last flush
      // asked to skip that.
      if (abort_dropped_frames_) retired_.push_back({frame, DroppedInConnector()});
    } else {
      queue_.push_back({position, frame, done});
    }
  }
  const bool precedes_standby = offset >= 1 && admission.frame_number == standby_frame_number_;
  // OnStandby came before this frame, so the positions after it that its window looks ahead to are
  // filled now.
  if (precedes_standby) PushDropFrames(offset);
  return is_needed || precedes_standby;
}

void SimpleConnector::PushDropFrames(int64_t count) {
  for (int64_t i = 0; i < count; ++i) {
    const int64_t position = next_rel_frame_number_++;
    const int64_t number = ++last_frame_number_;
    if (position < discard_before_) continue;
    auto drop = std::make_shared<InlinePayloadFrame<PlaceholderPayload>>(
        input_port_->GetTimeDomain(), /*is_frame_drop=*/true, number, number, PlaceholderPayload());
    queue_.push_back({position, std::move(drop), true});
  }
}

void AwaitedFrame::OnDone() const {
  if (const auto alive = connector.lock()) alive->SignalObserverIfInputReady(*this);
}

void SimpleConnector::SignalObserverIfInputReady(const AwaitedFrame& frame) {
  Lock lock(*this);
  // Reset has settled the count already, and the position may belong to another frame by now.
  if (frame.run != run_) return;
  // The entry may have left the queue before its signal, for instance when a flush turned it into
  // a drop and the window was consumed.
  if (!queue_.empty() && frame.position >= queue_.front().position) At(frame.position).done = true;
  UpdateIsReady();
  NotifyIfNewlyReady();
  StopAwaiting([&](int64_t position) { return position == frame.position; });
}

void SimpleConnector::StopAwaiting(absl::FunctionRef<bool(int64_t position)> is_over) {
  const auto settled = std::remove_if(awaited_positions_.begin(), awaited_positions_.end(), is_over);
  // Only noted here; Lock takes it off waiting_frame_done_count_ after it has started the
  // consumer.
  settled_count_ += static_cast<int32_t>(awaited_positions_.end() - settled);
  awaited_positions_.erase(settled, awaited_positions_.end());
}

void SimpleConnector::ReplaceByDrop(Entry& entry, const Status* abort_reason) {
  std::shared_ptr<Frame> drop = entry.frame->MakeDropFrame();
  retired_.push_back({std::exchange(entry.frame, std::move(drop)), abort_reason});
  entry.done = true;
}

// Frames in work count for an asynchronous input, which would get them; a synchronous one cannot use them yet.
void SimpleConnector::LimitNonDrops() {
  int32_t count = 0;
  // Goes from the newest back, so the oldest lose: with a maximum of 2 and frames 3, 4 and 5
  // finished, 3 becomes a drop.
  for (auto entry = queue_.rbegin(); entry != queue_.rend(); ++entry) {
    if (!entry->done || !entry->frame->IsUsable()) continue;
    if (++count <= *window_.maximum_non_drops) continue;
    // The frame of an asynchronous input may still be in work and is told to stop; that of a
    // synchronous one has finished, so there is nothing to abort.
    ReplaceByDrop(*entry, window_.asynchronous ? DroppedInConnector() : nullptr);
  }
}

int32_t SimpleConnector::GetCurrentOffset() {
  return window_.offset.IsFixed() ? nominal_offset_ : frame_rate_history_.GetOffset(GetBaseFrameNumber());
}

void SimpleConnector::UpdateWindow() {
  if (!started_) return;
  const int32_t offset = GetCurrentOffset();
  // At base 10 with offset -2 and nominal offset -5, the window starts at 8 if there is no slack,
  // but frames from 5 on are kept.
  const int64_t nominal_start = GetBaseFrameNumber() + offset;
  window_start_ = window_.acceptable_slack < 1 ? nominal_start : PlaceWindowWithSlack(nominal_start);
  window_end_ = window_start_ + window_.size - 1;
  slack_used_ = nominal_start - window_start_;
  // Keeps what the window would need if the decimation ended.
  discard_before_ = window_start_ - (offset - nominal_offset_);
  DiscardPassedFrames();
  UpdateIsReady();
}

void SimpleConnector::DiscardPassedFrames() {
  if (queue_.empty() || queue_.front().position >= discard_before_) return;
  // Positions in the queue have no gaps, so a distance in positions is an index. It is capped, as
  // the window may begin beyond the last frame.
  const auto first_needed =
      queue_.begin() + std::min<int64_t>(discard_before_ - queue_.front().position, std::ssize(queue_));
  for (auto passed = queue_.begin(); passed != first_needed; ++passed) {
    retired_.push_back({std::move(passed->frame), nullptr});
  }
  queue_.erase(queue_.begin(), first_needed);
}

int64_t SimpleConnector::PlaceWindowWithSlack(int64_t nominal_start) const {
  const int64_t min_start = nominal_start - window_.acceptable_slack;
  if (queue_.empty()) return min_start;
  if (window_.asynchronous) {
    // The latest window that the queue can fill. With nominal start 10, slack 3, size 2 and frames
    // 5 to 9 queued it starts at 8, which uses 2 of the slack.
    const int64_t newest_start = std::min(nominal_start, queue_.back().position - window_.size + 1);
    return std::max({newest_start, queue_.front().position, min_start});
  }
  if (const std::optional<int64_t> start = FindDoneWindow(nominal_start)) return *start;
  // Waits for real frames, but never for later ones than the window would have without slack.
  return std::min(std::max<int64_t>(min_start, 0), nominal_start);
}

// The newest run of finished frames, unless one within the lookback has more payloads.
std::optional<int64_t> SimpleConnector::FindDoneWindow(int64_t nominal_start) const {
  const int64_t nominal_end = nominal_start + window_.size - 1;
  const int64_t oldest = std::max(nominal_start - window_.acceptable_slack, queue_.front().position);
  // Payloads from before the lookback count as nothing, so they cannot outweigh newer drops.
  const auto payloads_at = [&](int64_t position) -> int32_t {
    mutex_.AssertHeld();
    return position >= nominal_end - window_.drop_lookback && At(position).frame->IsUsable();
  };

  std::optional<int64_t> best_start;
  int32_t best_payloads = -1;
  int32_t run = 0;
  int32_t payloads = 0;
  // Take size 1, nominal start 10, slack 3 and lookback 2. If 10 is in work, 9 is a finished drop
  // and 8 a finished payload, then 9 is the best at first and 8 replaces it. With lookback 0 the
  // search would end with 9.
  for (int64_t position = std::min(nominal_end, queue_.back().position); position >= oldest; --position) {
    if (best_start.has_value() && nominal_start - position > window_.drop_lookback) break;
    if (!At(position).done) {
      run = payloads = 0;
      continue;
    }
    payloads += payloads_at(position);
    if (run < window_.size) {
      ++run;
    } else {
      // The window slides down by one, so the frame that was its last leaves the sum.
      payloads -= payloads_at(position + window_.size);
    }
    // Only more payloads win, so among equal windows the newer one stays.
    if (run < window_.size || payloads <= best_payloads) continue;
    best_start = position;
    best_payloads = payloads;
    if (payloads == window_.size) break;
  }
  return best_start;
}

void SimpleConnector::UpdateIsReady() {
  if (window_.maximum_non_drops.has_value()) LimitNonDrops();
  has_full_window_ = started_ && !queue_.empty() && queue_.back().position >= window_end_;
  is_ready_ = has_full_window_;
  // The end of the window is enough here, as frames in work are passed on. CheckWindowAvailable
  // looks at its start.
  if (window_.asynchronous) return;
  for (int64_t position = window_start_; is_ready_ && position <= window_end_; ++position) {
    is_ready_ = position >= queue_.front().position && At(position).done;
  }
}

void SimpleConnector::NotifyIfNewlyReady() {
  // Tells only of a gain. A window that was reported stays reported until TakeWindow has handed
  // one out.
  if (is_ready_ && !observer_ready_) NotifyOfChange();
}

void SimpleConnector::NotifyOfChange() {
  if (observer_ == nullptr) return;
  observer_ready_ = is_ready_;
  // Called under the lock, so the observer must not call back into the connector. If it returns
  // true, Lock starts the consumer after unlocking.
  starts_consumer_ = observer_->OnInputReadyChanged(this, is_ready_);
}

bool SimpleConnector::IsInputReady() {
  MutexLock lock(mutex_);
  return is_ready_;
}

StatusOr<RelFrameBundle> SimpleConnector::GetInput() {
  StatusOr<RelFrameBundle> bundle = TakeWindow();
  // TakeWindow has released the lock, so producers need not wait for the metadata. Only the bundle
  // gets the new frames; the queue keeps the originals.
  if (bundle.ok() && reprocess_request_payloads_) {
    for (RelFrame& rel_frame : *bundle) rel_frame = ReprocessRequestPayloadRelFrame(rel_frame);
  }
  return bundle;
}

StatusOr<RelFrameBundle> SimpleConnector::TakeWindow() {
  Lock lock(*this);
  if (window_.acceptable_slack >= 1 && started_) {
    // With slack the best place depends on what has finished in the meantime, so the window is
    // placed anew just before it is taken, and the input learns how far back it lies.
    UpdateWindow();
    input_port_->SetSlack(static_cast<int32_t>(slack_used_));
  }
  RETURN_IF_ERROR(CheckWindowAvailable());

  StatusOr<RelFrameBundle> bundle = RelFrameBundle();
  bundle->reserve(window_.size);
  for (int64_t position = window_start_; position <= window_end_; ++position) {
    bundle->emplace_back(position, At(position).frame);
  }

  ++windows_consumed_;
  // With kAlwaysReady the window stays put, and so stays ready, until the next call.
  if (window_.acceptable_slack != WindowParams::kAlwaysReady) UpdateWindow();
  // Reports a loss as well as a gain. If the next window is ready too, nothing is said, so the
  // consumer has to ask again.
  if (is_ready_ != observer_ready_) NotifyOfChange();
  return bundle;
}

Status SimpleConnector::CheckWindowAvailable() const {
  if (!has_full_window_) {
    return FailedPreconditionErrorBuilder()
           << "Input frames not yet available. Expected up to frame with rel_frame_number: " << window_end_
           << " but max rel frame available is: "
           << (queue_.empty() ? "no frame available" : StrCat(queue_.back().position)) << " for: " << *this;
  }
  if (!is_ready_) {
    return FailedPreconditionErrorBuilder() << "Input frames not yet ready for synchronous connector: " << *this;
  }
  // Only an asynchronous window can get here without its start; for a synchronous one
  // UpdateIsReady has covered that.
  if (queue_.front().position > window_start_) {
    return FailedPreconditionErrorBuilder()
           << "Frames missing from front of queue. Expected frame with rel_frame_number: " << window_start_
           << " but got: " << queue_.front().position << " for: " << *this;
  }
  return OkStatus();
}

RelFrame SimpleConnector::ReprocessRequestPayloadRelFrame(const RelFrame& rel_frame) const {
  const Frame& frame = *rel_frame.frame();
  if (!frame.IsUsable()) return rel_frame;
  CHECK(rel_frame.frame()->GetPayloadTypeId() == PayloadFrame<RequestPayload>::payload_type_id())
      << "ReprocessRequestPayloadRelFrame on non-RequestPayload frames is not allowed. SimpleConnector: " << *this;
  const StatusOr<const RequestPayload*> request_payload = frame.GetPayload<RequestPayload>();
  CHECK(request_payload.ok()) << "Failed to retrieve request payload: " << request_payload.status()
                              << "; SimpleConnector: " << *this;
  const RequestPayload& request = **request_payload;
  if (request.request_metadata() == nullptr) return rel_frame;

  const std::shared_ptr<const MetadataAccessList>& tags = input_port_->GetMetadataTags();
  // A new payload is made instead of changing the shared one, so other holders of the frame keep
  // their metadata.
  RequestPayload payload(
      request, request_override_tracker_ != nullptr
                   ? request_override_tracker_->GetOverriddenMetadata(request.request_id(), request.camera_id(), tags)
                   : std::make_shared<MetadataView>(request.request_metadata(), tags));

  using RequestFrame = InlinePayloadFrame<RequestPayload>;
  const auto& [time_domain, absolute_number, original_number] = frame.stamp();
  // The replacement keeps position, stamp and routing; without the routing a frame of several
  // cameras would lose its role.
  if (const StatusOr<const MulticamRoutingInfo*> routing_info = frame.GetMulticamRoutingInfo(); routing_info.ok()) {
    return {rel_frame.relative_frame_number(),
            std::make_shared<MulticamRoutableFrame<RequestFrame>>(**routing_info, time_domain, false, absolute_number,
                                                                  original_number, std::move(payload))};
  }
  return {rel_frame.relative_frame_number(),
          std::make_shared<RequestFrame>(time_domain, false, absolute_number, original_number, std::move(payload))};
}

void SimpleConnector::Flush(const FlushMark& mark, bool skip_abort) {
  CHECK(mark.time_domain == output_port_->GetTimeDomain())
      << "TimeDomain of flush mark does not match output port of connector: " << *this;
  const bool looks_ahead = nominal_offset_ >= 1;
  Lock lock(*this);
  if (!started_ || (mark.frame_number < 0 && !looks_ahead)) return;

  const int32_t offset = GetCurrentOffset();
  for (Entry& entry : queue_) {
    // With offset -1 and a mark at 4, frames up to 3 become drops and 4 stays, because the window
    // of frame 5 begins with it.
    if (entry.frame->GetAbsoluteFrameNumber() > mark.frame_number + offset) break;
    if (entry.frame->IsUsable()) ReplaceByDrop(entry, skip_abort ? nullptr : GraphFlush());
  }
  flush_frame_number_ = mark.frame_number;
  abort_dropped_frames_ = !skip_abort;

  if (looks_ahead) {
    // A standby or another flush may have filled them already; more would take the place of frames to come.
    PushDropFrames(last_pushed_frame_number_ + offset - last_frame_number_);
    UpdateWindow();
  } else {
    UpdateIsReady();
  }
  NotifyIfNewlyReady();
  // Dropped frames may never be signalled. Those that the flush has spared still release a window.
  StopAwaiting([this](int64_t position) {
    mutex_.AssertHeld();
    return queue_.empty() || position < queue_.front().position || At(position).done;
  });
}

void SimpleConnector::OnStandby(int64_t frame_number) {
  Lock lock(*this);
  if (!started_) return;
  standby_frame_number_ = frame_number;
  const int32_t offset = GetCurrentOffset();
  if (offset < 1 || frame_number > last_frame_number_) return;  // in the second case Enqueue pads
  // For a standby at 6 with offset 2, drops 7 and 8 follow frame 6, so that the window of frame 6,
  // which starts at 8, gets its first frame.
  PushDropFrames(frame_number + offset - last_frame_number_);
  UpdateIsReady();
  NotifyIfNewlyReady();
}

void SimpleConnector::UpdateFrameRate(int32_t decimation_factor, int64_t first_frame_number) {
  if (window_.offset.IsFixed()) return;
  if (decimation_factor != 1) CheckDecimationFactor(decimation_factor);

  Lock lock(*this);
  frame_rate_history_.AddEntry({decimation_factor, first_frame_number});
  // A change for a later frame waits in the history until GetCurrentOffset gets there.
  if (first_frame_number != GetBaseFrameNumber()) return;
  UpdateWindow();
  NotifyIfNewlyReady();
  // Moving the window can undo readiness that was already reported, for instance when the offset
  // goes back from -2 to -5 and older frames are still in work.
  if (is_ready_ || !observer_ready_) return;

  // The consumer may be on its way already, so the window that it finds has to be ready.
  DropUnfinishedFramesOfWindow();
  UpdateIsReady();
  CHECK(is_ready_) << "Something went wrong in dropping unsignaled frames in SimpleConnector::UpdateFrameRate(). "
                   << "Connector: " << *this;
}

void SimpleConnector::DropUnfinishedFramesOfWindow() {
  for (Entry& entry : queue_) {
    if (entry.done || entry.position < window_start_ || entry.position > window_end_) continue;
    entry.done = entry.frame->IsDone();  // its listener may be waiting for the lock
    if (!entry.done) ReplaceByDrop(entry, nullptr);
  }
}

void SimpleConnector::CheckDecimationFactor(int32_t decimation_factor) const {
  const int32_t offset = window_.offset.GetValue(decimation_factor);
  const auto details = [&] {
    return StrCat("Offset: ", offset, " Nominal offset: ", nominal_offset_,
                  " New decimation factor: ", decimation_factor, " Connector: ", DebugStr());
  };
  CHECK_GE(offset, nominal_offset_) << "New offset is less than nominal offset. " << details();
  CHECK_LE(offset, 0) << "New offset is positive. Positive dynamic offsets are not supported. " << details();
  CHECK(window_.skip == 1 || window_.size == 1)
      << "Handling of variable offsets is not supported when size > 1 and skip > 1. Connector: " << *this;
}

ConnectorDebugState SimpleConnector::GetDebugState() {
  MutexLock lock(mutex_);
  ConnectorDebugState state;
  state.queued_frame_count = static_cast<uint32_t>(queue_.size());
  state.is_ready = is_ready_;
  state.has_full_window = has_full_window_;
  state.waiting_for_frame_done = IsWaitingForFrameDone();
  state.waiting_for_rel_frame = window_end_;
  if (queue_.empty()) return state;

  const Entry& first = queue_.front();
  const Entry& last = queue_.back();
  state.rel_frame_range = {first.position, last.position};
  state.absolute_frame_range = {first.frame->GetAbsoluteFrameNumber(), last.frame->GetAbsoluteFrameNumber()};
  for (const Entry& entry : queue_) {
    if (!entry.frame->IsUsable()) ++state.drop_count;
    // Asks the frame and not entry.done, which is true from the start for an asynchronous input.
    if (!entry.frame->IsDone()) state.unsignalled_rel_frames.push_back(entry.position);
  }
  return state;
}

std::string SimpleConnector::DebugStr() const {
  // Reads only fields set in the constructor and takes no lock, so it can go into error messages
  // that are built while the lock is held.
  return BuildRezazDebugStr(
      "SimpleConnector",
      {{"reprocess_request_payloads", reprocess_request_payloads_ ? "yes" : "no"},
       {"request_override_tracker", request_override_tracker_ != nullptr ? request_override_tracker_->name() : "NULL"},
       {"output_port", output_port_->DebugStr()},
       {"input_port", input_port_->DebugStr()}});
}

}  // namespace rezaz

/*
 * Gives frames their number, shadow set and trigger, and follows them until their buffers may be
 * released. AssignNextFrame() copies the next slot from state_, and OnSubmitted() or
 * OnSubmitFailed() then moves that slot on. Submitted frames wait in pending_requests_ while
 * TakeInterrupt() clears their bits; OnSofSync() compares each start of frame with the plan and
 * corrects both queues and counters. Frames that failed but may still be written to rest in
 * dropped_frames_, from where they can be revived. BeginSession() must come first, as it creates
 * the logger that submissions use.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/z3aa_frame_synchronizer.h"

#include <algorithm>
#include <limits>
#include <sstream>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/format.h"

namespace rezaz {
namespace {

constexpr int kManyFrames = 10;  // skipped at once, or dropped since the last summary
constexpr std::string_view kDroppedByHardware = "HW dropped the frame";
constexpr std::string_view kStale = "SW is dropping this frame because it's stale.";

// The queue keeps ownership; null means that no frame in it has that number.
Z3aaFrameRecord* Find(const Z3aaFrameQueue& frames, int64_t frame_number) {
  const auto found = std::ranges::find(frames, frame_number, &Z3aaFrameRecord::frame_number);
  return found != frames.end() ? found->get() : nullptr;
}

// Removes those for which `matches` holds, and gives them in their order.
Z3aaFrameQueue Extract(Z3aaFrameQueue& frames, auto matches) {
  Z3aaFrameQueue taken;
  // `matches` runs once per frame, oldest first, so it may have side effects, as it does in
  // CatchUpWithBatch().
  for (std::unique_ptr<Z3aaFrameRecord>& frame : frames) {
    if (matches(*frame)) taken.push_back(std::move(frame));
  }
  // The frames moved out have left null pointers behind, and no code after this expects any in a
  // queue.
  std::erase(frames, nullptr);
  return taken;
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const SofSyncState& state) {
  return out << fmt::format(
             "next_shadow_set={}, next_frame_number={}, last_sw_process_call={}, next_trigger_count={}, "
             "last_hw_frame_num={}, last_sw_sof_event_count={}, last_valid_frame[0]={}, last_valid_frame[1]={}, "
             "last_batch_recovery={}, num_frames_dropped={}, session_first_frame_number={}, last_sof_sync=[{}]",
             state.next_shadow_set, state.next_frame_number, state.last_sw_process_call, state.next_trigger_count,
             state.last_hw_frame_num, state.last_sw_sof_event_count, state.last_valid_frame[0],
             state.last_valid_frame[1], state.last_batch_recovery, state.num_frames_dropped,
             state.session_first_frame_number, state.last_sof_sync);
}

std::string FormatFrameNumbers(const Z3aaFrameQueue& frames) {
  std::string text;
  for (const auto& frame : frames) text += fmt::format("{}{}", text.empty() ? "" : " ", frame->frame_number);
  return "[" + text + "]";
}

Z3aaFrameSynchronizer::Z3aaFrameSynchronizer(std::string name, Z3aaInterrupt start_of_frame, Z3aaInterrupt end_of_frame,
                                             Pipeline& pipeline)
    : name_(std::move(name)),
      start_of_frame_(ToMask(start_of_frame)),
      end_of_frame_(ToMask(end_of_frame)),
      pipeline_(pipeline) {}

// Carries the numbering over from the last session and corrects it where frames were numbered but
// never ran. The answer is `may_drop_first_frame`, turned to false if a shadow set has to be
// overwritten.
bool Z3aaFrameSynchronizer::BeginSession(int32_t batch_size, bool from_memory, bool may_drop_first_frame) {
  // What is left over was submitted with the last session's batch size.
  const SofSyncRecord& last = state_.last_sof_sync;
  // A valid start covers its whole batch, a dropped one a single frame: after frame 9 with a batch
  // of 4 comes 13, or 10 if 9 was not valid. With no start so far the result is 1.
  const int64_t next_hw_frame = std::max<int64_t>(last.hw_frame_number, 0) + (last.valid ? last.batch_size : 1);
  int64_t& next = state_.next_frame_number;
  // The flag is cleared whatever the other conditions say. With single frames, last hardware frame
  // 9 and next 11, frame 10 was programmed but has not run, so its number, shadow set and trigger
  // are taken back for reuse.
  if (std::exchange(stale_programming_, false) && !from_memory_ && next - batch_size_ >= next_hw_frame) {
    LOG(INFO) << fmt::format(
        "[{}] A previously programmed shadow-set is stuck on stale programming. Overwriting shadow-set {} and "
        "rewinding next_frame_number from {} to {} to resolve this. Z3AA can NOT gracefully drop the first frame "
        "because of this.",
        name_, 1 - state_.next_shadow_set, next, next - batch_size_);
    next -= batch_size_;
    state_.next_shadow_set ^= 1;
    --state_.next_trigger_count;
    may_drop_first_frame = false;
  }
  if (!from_memory && next > next_hw_frame) {
    const int64_t trigger_count = std::max<int64_t>(state_.last_sw_sof_event_count, 0);
    LOG(INFO) << fmt::format(
        "[{}] Detect skipped frame config from previous session: next_frame_number: {}, last_hw_frame_num: {}, update "
        "sw_sync for first frame, new_next_frame_number: {}, new_next_trigger_count: {}",
        name_, next, state_.last_hw_frame_num, next_hw_frame, trigger_count);
    next = next_hw_frame;
    // A trigger no later than the last counted start means that the first frame need not wait, see
    // MustWaitForTrigger().
    state_.next_trigger_count = trigger_count;
  }

  // Set only now, because the rewinding above depends on the previous session's batch size and
  // input.
  batch_size_ = batch_size;
  from_memory_ = from_memory;
  may_drop_first_frame_ = may_drop_first_frame;
  state_.session_first_frame_number = next;
  logger_ = std::make_unique<Z3aaEventLogger>(next, batch_size, name_);
  summarized_up_to_ = 0;
  return may_drop_first_frame;
}

// Moves the next slot forward to the frame that a request is meant for. Targets count from 1
// within the session: with a first frame of 21, target 3 is frame 23. Without a target the next
// slot is used as it is. A frame whose slot has already been given away fails with NotFound, and
// the counters stay.
Status Z3aaFrameSynchronizer::AlignWithTarget(std::optional<int64_t> target_frame) {
  // Before `next` is read, since this may move it back to the first frame.
  if (target_frame == 1) WithdrawUnusedDefaults();
  const int64_t next = state_.next_frame_number;
  const int64_t frame = target_frame ? state_.session_first_frame_number + *target_frame - 1 : next;
  // Recorded even if the frame is then rejected, as it was asked for; LogFrameDropRate() reports
  // no further than this.
  state_.last_sw_process_call = frame;
  if (frame == next) return OkStatus();
  if (frame < next) {
    const std::string text = fmt::format(
        "[{}][Frame {}] rejecting configuration since next valid frame number should be at least {}. "
        "session_first_frame_number={}. target_frame={}",
        name_, frame, next, state_.session_first_frame_number, *target_frame);
    logger_->LogSubmission(frame, SubmissionStatus::kLate, text);
    return NotFoundError(text);
  }

  for (int64_t skipped = next; skipped < frame; ++skipped)
    logger_->LogSubmission(skipped, SubmissionStatus::kSkipped, "Skipped by Real-time Device Sync");
  if (frame - next > kManyFrames) {  // as after a pause between requests
    LOG(INFO) << fmt::format("[{}] Z3AA driver is being asked to drop a large number of frames({})", name_,
                             frame - next);
  }
  // Every frame that is not programmed has a start of its own, also between batches.
  const int64_t trigger_count = std::max(state_.last_sw_sof_event_count, state_.next_trigger_count) + frame - next;
  // The sensor decides which frame a request gets, and reports those that are lost. Others belong to no request: the
  // second of a stream, those of a pause, and those by which two sensors fall into step.
  LOG(INFO) << fmt::format(
      "[{}][Frame {}] Skipping configuration of frames {}-{}. Last received HW Frame {} at SOF {}. Next trigger count "
      "updated from {} to {}. Queue: {}.",
      name_, frame, next, frame - 1, state_.last_hw_frame_num, state_.last_sw_sof_event_count,
      state_.next_trigger_count, trigger_count, FormatFrameNumbers(pending_requests_));
  // If the last start was 5, the next trigger 6 and frames 7 and 8 are skipped to reach 9, the
  // trigger becomes 6 + 2 = 8.
  state_.next_trigger_count = trigger_count;
  state_.next_frame_number = frame;
  return OkStatus();
}

// The defaults that stand for a lost first request make room for the next one, which finds the sensor still off.
void Z3aaFrameSynchronizer::WithdrawUnusedDefaults() {
  // Applies only while the defaults are the sole pending frame and the hardware has not reached
  // the session's first frame.
  if (from_memory_ || pending_requests_.size() != 1 || !pending_requests_.front()->is_dummy ||
      state_.last_hw_frame_num >= state_.session_first_frame_number) {
    return;
  }
  std::unique_ptr<Z3aaFrameRecord> defaults = std::move(pending_requests_.front());
  pending_requests_.clear();
  const bool canceled = pipeline_.CancelTransaction(*defaults);
  Abandon(*defaults, "A request has come for the sensor's first frame");
  // The new request takes over the very slot of the defaults, including the shadow set, so that it
  // overwrites them if they are already programmed.
  state_.next_frame_number = defaults->frame_number;
  state_.next_shadow_set = defaults->shadow_set;
  state_.next_trigger_count = defaults->trigger_count;
  // If the transaction could not be withdrawn, the hardware may yet use these buffers, so the
  // record must live on.
  if (!canceled) dropped_frames_.push_back(std::move(defaults));
}

// Leaves state_ alone, so a frame has to be reported as submitted or failed before the next one is
// assigned; otherwise both get the same slot.
void Z3aaFrameSynchronizer::AssignNextFrame(Z3aaFrameRecord& frame) const {
  frame.frame_number = state_.next_frame_number;
  frame.trigger_count = state_.next_trigger_count;
  frame.shadow_set = state_.next_shadow_set;
  // Frames read from memory have no sensor start to wait for, so they count as synchronised from
  // the outset.
  frame.received_sof_sync = from_memory_;
}

bool Z3aaFrameSynchronizer::MustWaitForTrigger(const Z3aaFrameRecord& frame) const {
  // The count is raised to at least 0, so a trigger of 0 passes before any start has been seen.
  return !from_memory_ && frame.trigger_count > std::max<int64_t>(state_.last_sw_sof_event_count, 0);
}

// Takes ownership and moves on by one slot: with a batch of 4, frame 9 at trigger 3 is followed by
// frame 13 at trigger 4, in the other shadow set.
void Z3aaFrameSynchronizer::OnSubmitted(std::unique_ptr<Z3aaFrameRecord> frame) {
  logger_->LogSubmission(frame->frame_number, SubmissionStatus::kOnTime);
  pending_requests_.push_back(std::move(frame));
  state_.next_shadow_set ^= 1;
  state_.next_frame_number += batch_size_;
  ++state_.next_trigger_count;
}

void Z3aaFrameSynchronizer::OnSubmitFailed(const Status& status, int64_t kernel_sof_count) {
  // The shadow set is not switched, because nothing was written to it; the next frame uses it
  // instead.
  logger_->LogSubmission(state_.next_frame_number, SubmissionStatus::kLate, status.ToString());
  // The kernel may have seen starts that are not yet handled here. The count is only ever raised,
  // so an older value does no harm.
  if (kernel_sof_count > 0) state_.last_sw_sof_event_count = std::max(state_.last_sw_sof_event_count, kernel_sof_count);
  state_.next_frame_number += batch_size_;
  // A batch that is programmed has one start for all its frames; without, each has its own.
  state_.next_trigger_count += batch_size_;
}

// Finds the pending frame that an interrupt belongs to, and marks it as received there. Null means
// that no pending frame can claim it.
Z3aaFrameRecord* Z3aaFrameSynchronizer::TakeInterrupt(Z3aaInterrupt interrupt, int64_t event_count) {
  const Z3aaInterruptMask bit = ToMask(interrupt);
  // The interrupt comes before the synchronisation event of the same start, and the two may be counted differently.
  const int64_t trigger_count = event_count + state_.last_sof_sync.sof_count - state_.last_hw_sof_event_count - 1;
  // Stored after the conversion above, which needs the previous count. If interrupt 40 was
  // followed by synchronisation event 7, interrupt 41 converts to 41 + 7 - 40 - 1 = 7 and so
  // starts the frame with trigger 7.
  if (bit == start_of_frame_) state_.last_hw_sof_event_count = event_count;

  // Oldest first: if two frames wait for the same interrupt, it belongs to the earlier one.
  for (size_t i = 0; i < pending_requests_.size(); ++i) {
    Z3aaFrameRecord& frame = *pending_requests_[i];
    if ((frame.pending_interrupts & bit) == 0) continue;
    // A sensor's start must match the trigger exactly. Other interrupts go to the first frame that
    // has been triggered and that the hardware has not left behind.
    if (bit == start_of_frame_ && !from_memory_ ? frame.trigger_count != trigger_count
                                                : MustWaitForTrigger(frame) || IsOver(i)) {
      continue;
    }
    frame.pending_interrupts &= ~bit;
    return &frame;
  }
  return nullptr;
}

// Whether the hardware has plainly gone on to a later frame. What this one still waits for is lost then, and it must
// not take the interrupts of its successors, which would leave each of them waiting for the next.
bool Z3aaFrameSynchronizer::IsOver(size_t position) const {
  const bool has_ended = (pending_requests_[position]->pending_interrupts & end_of_frame_) == 0;
  return std::any_of(pending_requests_.begin() + position + 1, pending_requests_.end(), [&](const auto& later) {
    const Z3aaInterruptMask received = later->expected_interrupts & ~later->pending_interrupts;
    // A later frame's start proves nothing while this one's end is outstanding; any other
    // interrupt of a later frame does.
    return (received & ~start_of_frame_) != 0 || (has_ended && received != 0);
  });
}

// Releases from the front only, so a finished frame waits behind an unfinished older one and the
// order is kept.
void Z3aaFrameSynchronizer::ReturnCompletedRequests() {
  while (!pending_requests_.empty() && pending_requests_.front()->pending_interrupts == 0) {
    Z3aaFrameRecord& frame = *pending_requests_.front();
    if (const Status status = pipeline_.CheckOutputsSignalled(frame); !status.ok()) {
      LOG(ERROR) << fmt::format(
          "[{}] Error! A frame which has unsignalled fences is returning to the pool. Forcing all its fences "
          "signalled: {}",
          name_, status.ToString());
      LOG(INFO) << fmt::format("[{}] Pending Queue: {}", name_, FormatFrameNumbers(pending_requests_));
      Abandon(frame, "SW is dropping this frame because the internal book keeping is not correct");
    }
    if (!frame.received_sof_sync) {
      LOG(ERROR) << fmt::format(
          "[{}] Error! Frame {} which did not receive SOF sync is returning to the pool. Queue: [{}]. Last SOF sync: "
          "{}",
          name_, frame.frame_number, FormatFrameNumbers(pending_requests_), state_.last_sof_sync);
    }
    // Without a valid start the record moves to dropped_frames_, since a later start may still
    // name it. Otherwise pop_front() destroys it; after the move it just removes the empty slot.
    if (!frame.received_sof_sync || !frame.sof_sync.valid)
      dropped_frames_.push_back(std::move(pending_requests_.front()));
    pending_requests_.pop_front();
  }
}

// Brings the queues and counters into line with one start of frame. The order matters: the checks
// and HandleLostStarts() compare with the previous start, so last_sof_sync is replaced after them,
// and completed frames are released last, when all corrections are made.
void Z3aaFrameSynchronizer::OnSofSync(const SofSyncRecord& sync, const PipelineState& pipeline) {
  if (LogAnomalies(sync, pipeline)) LOG(ERROR) << fmt::format("[{}]{}", name_, sync);
  // A frame already marked invalid keeps that mark, or it would later pass as completed.
  if (Z3aaFrameRecord* frame = Find(pending_requests_, sync.hw_frame_number); frame && frame->sof_sync.valid) {
    frame->sof_sync = sync;
    frame->received_sof_sync = true;
    frame->pending_interrupts &= ~start_of_frame_;
  }
  if (batch_size_ == 1) HandleLostStarts(sync);
  HandleHwAheadOfSw(sync, pipeline);
  state_.last_sof_sync = sync;

  // Frames that pass while the pipeline is disabled were not asked for, so they are no drops.
  const bool is_drop = !sync.valid || (sync.stale && batch_size_ == 1);
  if (pipeline.enabled || !is_drop) {
    state_.num_frames_dropped += is_drop;
    if (logger_ != nullptr) logger_->LogSof(sync);
  }
  batch_size_ == 1 ? ReconcileFrame(sync) : ReconcileBatch(sync);
  AbandonOverdueRequests(sync);
  ReturnCompletedRequests();
}

// Changes nothing and only reports. It has to see state_ as the previous start left it, for
// instance to notice that the frame number has not moved.
bool Z3aaFrameSynchronizer::LogAnomalies(const SofSyncRecord& sync, const PipelineState& pipeline) const {
  const int64_t hw = sync.hw_frame_number;
  bool found = false;
  const auto report = [&](std::string_view text, bool with_record = true) {
    LOG(ERROR) << "[" << name_ << "]" << (with_record ? fmt::format("{}", sync) : "") << " " << text;
    found = true;
  };
  if (hw == 0) report("Z3AA HW frame counter stayed at 0. This should have been 1 for the first frame.");
  if (hw > 1 && hw == sync.counter_at_last_switch)
    report(fmt::format("Error! Frame counter stayed at {} since the last switch!", hw), false);
  if (hw > 1 && hw == state_.last_hw_frame_num)
    report(fmt::format("Error! Frame counter stayed at {} since the SOF interrupt!", hw), false);
  // The hardware claims to run its own frame's programming, yet that number has not been given
  // out.
  if (sync.valid && hw == sync.sw_frame_number && state_.next_frame_number <= hw) {
    report(fmt::format(
        "HW indicates that frame was valid without any SW programming (last SW programmed frame was {}). This is "
        "likely because of lost interrupts. Queue: {} Stale: {}",
        state_.next_frame_number - 1, FormatFrameNumbers(pending_requests_), FormatFrameNumbers(dropped_frames_)));
  }
  if (sync.valid && pending_requests_.empty() && dropped_frames_.empty())
    report("HW latched onto a SW frame whose buffers are no longer held by SW. This is a bug in the SW driver.");
  if (pipeline.enabled && !may_drop_first_frame_ && !sync.valid && hw <= state_.session_first_frame_number) {
    report(start_of_frame_ == ToMask(Z3aaInterrupt::kBayerStartOfFrame)
               ? "Z3AA missed the first frame. This can result in undefined HW behavior!"
               : "Z3AA missed the first frame. This should only happen if an SOF from previous session did not get "
                 "handled before context is released");
  }
  // In batches, software ahead of hardware is an expected case, which CatchUpWithBatch() handles.
  if (batch_size_ == 1 && sync.valid && hw < sync.sw_frame_number) {
    report(
        "HW generated a frame using future SW programming. This likely is a result of SW programming on the wrong "
        "shadow-set");
  }
  return found;
}

// A start that the kernel has not counted makes every waiting transaction run one frame late.
void Z3aaFrameSynchronizer::HandleLostStarts(const SofSyncRecord& sync) {
  const SofSyncRecord& last = state_.last_sof_sync;
  if (last.hw_frame_number < 0 && pending_requests_.empty()) return;  // the first start that anybody waits for
  const int64_t frames = sync.hw_frame_number - std::max<int64_t>(last.hw_frame_number, 0);
  // The usual step from one start to the next. The last one may stem from a session with larger
  // batches, hence its own batch size.
  if (frames <= (last.valid ? last.batch_size : 1)) return;

  const int64_t counted = sync.sof_count - std::max<int64_t>(last.sof_count, 0);
  // If the frame number went from 10 to 13 and the count from 10 to 12, three frames passed, two
  // were counted and one was not. Numbers given out from now on must be one higher to match the
  // hardware.
  const int64_t uncounted = frames - counted;
  LOG(ERROR) << fmt::format(
      "[{}]{}. HW frame number changed from {} to {}, while QMIS SOF counter changed by {}. There were dropped/lost "
      "interrupts (SOF): {} in userspace, {} in kernelspace. Queue: {}. Adjusted next_frame_number: {} --> {}",
      name_, sync, last.hw_frame_number, sync.hw_frame_number, counted, frames - 1, uncounted,
      FormatFrameNumbers(pending_requests_), state_.next_frame_number, state_.next_frame_number + uncounted);
  LOG(ERROR) << fmt::format("[{}]{} [Previously received SOF sync data]", name_, last);
  state_.next_frame_number += uncounted;
  // Those starts have gone by, and a frame still waiting for one would never complete.
  for (const auto& frame : pending_requests_) frame->pending_interrupts &= ~start_of_frame_;
  // If the kernel counted every start, the triggers are still right and the pending frames can
  // stay.
  if (uncounted <= 0 || pending_requests_.empty()) return;

  // The pending transactions would run on the wrong frames, so they are dropped, and as many
  // numbers and triggers are passed over while the hardware works them off.
  state_.next_frame_number += pending_requests_.size();
  state_.next_trigger_count += pending_requests_.size();
  LOG(INFO) << fmt::format(
      "[{}] After detecting lost interrupts (SOF) intentionally drop {} extra frames to clear the pending frames' HW "
      "interrupts. Adjusted next_frame_number: {}",
      name_, pending_requests_.size(), state_.next_frame_number);
  ClearPendingRequests("Detected lost interrupts (SOF)");
}

void Z3aaFrameSynchronizer::HandleHwAheadOfSw(const SofSyncRecord& sync, const PipelineState& pipeline) {
  const int64_t hw = sync.hw_frame_number;
  state_.last_sw_sof_event_count = std::max(state_.last_sw_sof_event_count, sync.sof_count);
  state_.last_hw_frame_num = hw;
  // Numbers are still ahead of the hardware, so there is nothing to catch up with.
  if (hw < state_.next_frame_number) return;

  // A valid batch of 4 at frame 12 leads to 16; a frame without programming stands alone and leads
  // to 13.
  const int64_t next = hw + (sync.valid ? batch_size_ : 1);
  const auto describe = [&] {
    return fmt::format(
        "[{0}][Frame {1}] HW is ahead of SW. Last received HW Frame {2}. Dropping Frames {1}-{2} and submitting next "
        "request as frame {3} instead",
        name_, state_.next_frame_number, hw, next);
  };
  if (pending_requests_.empty()) {  // as at the end of every stream
    LOG_EVERY_N_SEC(INFO, 3) << describe();
  } else {
    LOG_EVERY_N_SEC(WARNING, 3) << describe();
  }
  state_.next_frame_number = next;
  state_.next_trigger_count = state_.last_sw_sof_event_count;
  if (!pipeline.blocks_sensor || state_.session_first_frame_number > hw) return;

  // Targets count from the session's first frame, so it has to move past starts that came before
  // this session's sensor was let go.
  state_.session_first_frame_number = next;
  LOG(INFO) << fmt::format(
      "[{}] Received previous SOF before sensor stram on. Update session_first_frame_number to {} to catch up. Base on "
      "last_hw_frame_num: {}, batch size: {}",
      name_, next, hw, batch_size_);
}

// Settles one start when frames are programmed singly. The hardware either ran nothing, ran
// another frame's programming or ran the right one, and only the last case proves that older
// programming has been overwritten.
void Z3aaFrameSynchronizer::ReconcileFrame(const SofSyncRecord& sync) {
  const int64_t hw = sync.hw_frame_number;
  const int64_t sw = sync.sw_frame_number;
  if (!sync.valid) return HandleHwDroppedFrame(hw, /*abandon=*/true);

  if (sync.stale && Find(pending_requests_, sw) != nullptr) {
    LOG(WARNING) << fmt::format(
        "[{}][Frame {}] Stale frame using SW frame number {} was in pending frames. This is likely result of a lost "
        "interrupt",
        name_, hw, sw);
  }
  // Needed for a stale frame too: the hardware raises interrupts for the programming that it took,
  // whatever the frame's number.
  Z3aaFrameRecord* const programmed = ReviveProgrammedFrame(sync);
  if (sw != hw) {
    // Another frame's pixels go into its buffers, so it only takes the interrupts.
    if (programmed != nullptr) {
      // Sends the record back to dropped_frames_ once its interrupts are in, instead of completing
      // it.
      programmed->sof_sync.valid = false;
      Abandon(*programmed, kDroppedByHardware);
    }
    // The frame with the hardware's own number did not get its programming used either.
    return HandleHwDroppedFrame(hw, /*abandon=*/true);
  }
  if (hw < state_.session_first_frame_number) {
    LOG(WARNING) << fmt::format("[{}][Frame {}] Belongs to the previous session{}", name_, hw,
                                programmed != nullptr ? "" : " and it was not found in the dropped frame list");
  }
  RecycleStaleFrames(sync);
}

// The same for batches, where the hardware may start in the middle of the planned window and part
// of the result remains usable.
void Z3aaFrameSynchronizer::ReconcileBatch(const SofSyncRecord& sync) {
  for (const auto& frame : dropped_frames_) {
    // With a batch of 4, frames 5-8 are given up once the hardware reaches 9. The records stay
    // queued, as their shadow set may still be in use.
    if (frame->frame_number + batch_size_ > sync.hw_frame_number) continue;
    Abandon(*frame, kStale);
    LOG(VERBOSE) << fmt::format(
        "[{}][Frame {}] is abandoned since a later frame {} is processed. Pending interrupts: {:#X}", name_,
        frame->frame_number, sync.hw_frame_number, frame->pending_interrupts);
  }
  if (!sync.valid) {
    HandleHwDroppedFrame(sync.hw_frame_number, /*abandon=*/false);  // a late start may still overlap it
    return RetireStaleRequests(sync);
  }

  Z3aaFrameRecord* const programmed = ReviveProgrammedFrame(sync);
  if (programmed != nullptr) programmed->sof_sync = sync;
  switch (sync.alignment) {
    case BatchWindowAlignment::kAligned: return RecycleStaleFrames(sync);
    // The batch runs late but shares frames with its plan, so its record waits for the interrupts
    // as usual.
    case BatchWindowAlignment::kOverlappedHwAhead: return;
    case BatchWindowAlignment::kNoOverlapHwAhead:
      if (programmed != nullptr) Abandon(*programmed, "Frame is dropped by hardware.");
      return HandleHwDroppedFrame(sync.hw_frame_number, /*abandon=*/true);
    // Batches that have passed are retired first, so that CatchUpWithBatch() does not count them
    // among the pending ones.
    case BatchWindowAlignment::kNoOverlapSwAhead: RetireStaleRequests(sync); [[fallthrough]];
    case BatchWindowAlignment::kOverlappedSwAhead: return CatchUpWithBatch(sync);
  }
}

// The batch has started too early: the triggers of the next ones are moved so that the hardware idles in between.
void Z3aaFrameSynchronizer::CatchUpWithBatch(const SofSyncRecord& sync) {
  const bool overlaps = sync.alignment == BatchWindowAlignment::kOverlappedSwAhead;
  // The batches queued at the last correction still run with the old triggers and will look
  // misaligned too; correcting again for them would shift the triggers twice.
  if (state_.last_batch_recovery >= sync.sw_frame_number) {
    LOG(VERBOSE) << fmt::format(
        "[{}] SW is handling a {} frame {} but an earlier frame is still under recovery until after frame {}.", name_,
        overlaps ? "OverlapSwAhead" : "NoOverlapSwAhead", sync.sw_frame_number, state_.last_batch_recovery);
    return;
  }
  const Z3aaFrameQueue canceled = Extract(pending_requests_, [&](Z3aaFrameRecord& frame) {
    // With an overlap nothing is withdrawn, and only batches submitted later are moved.
    if (overlaps) return false;
    const bool done = pipeline_.CancelTransaction(frame);
    LOG(VERBOSE) << fmt::format("[{}][Frame {}] Canceling with TriggerAt {} --> [{}]", name_, frame.frame_number,
                                frame.trigger_count, done ? "OK" : "FAILED");
    if (done) Abandon(frame, "SW is dropping this batch to catch up with alignment");
    return done;
  });
  // Every submission switched the shadow set, so an odd number of withdrawals leaves it on the
  // wrong one.
  if (canceled.size() % 2 != 0) state_.next_shadow_set ^= 1;
  state_.last_batch_recovery =
      pending_requests_.empty() ? sync.sw_frame_number : pending_requests_.back()->frame_number;
  const int64_t trigger_count = state_.last_sw_sof_event_count + (sync.sw_frame_number - sync.hw_frame_number - 1) +
                                std::ssize(pending_requests_) + batch_size_ * std::ssize(canceled);
  LOG(INFO) << fmt::format("[{}] next_trigger_count {} --> {}, next_frame_number {}", name_, state_.next_trigger_count,
                           trigger_count, state_.next_frame_number);
  // Numbers of withdrawn batches are not reused, so each of their frames passes as a start of its
  // own. For batches of 4, hardware frame 9, software frame 11, one pending batch and start 20,
  // the trigger is 20 + 1 + 1 = 22: frames 13 and 14 pass idle and 15 begins in step.
  state_.next_trigger_count = trigger_count;
}

// The frame whose programming the hardware has taken. Its interrupts are about to come, so one that was dropped is
// pending again, as the oldest.
Z3aaFrameRecord* Z3aaFrameSynchronizer::ReviveProgrammedFrame(const SofSyncRecord& sync) {
  Z3aaFrameRecord* frame = Find(pending_requests_, sync.sw_frame_number);
  if (frame == nullptr) {
    const auto dropped = std::ranges::find(dropped_frames_, sync.sw_frame_number, &Z3aaFrameRecord::frame_number);
    if (dropped == dropped_frames_.end()) {
      if (sync.stale) {
        LOG(ERROR) << fmt::format(
            "[{}][Frame {}] HW reported a frame drop using stale data from frame {}, but this frame is no longer held "
            "by SW.",
            name_, sync.hw_frame_number, sync.sw_frame_number);
      }
      return nullptr;
    }
    // To the front, because TakeInterrupt() serves the oldest frame first and this one's
    // interrupts are next.
    frame = pending_requests_.emplace_front(std::move(*dropped)).get();
    dropped_frames_.erase(dropped);
  }
  // Starts over even if some had arrived before, as the hardware now goes through this programming
  // again. The start itself is what is being handled.
  frame->pending_interrupts = frame->expected_interrupts & ~start_of_frame_;
  frame->received_sof_sync = true;
  return frame;
}

void Z3aaFrameSynchronizer::HandleHwDroppedFrame(int64_t frame_number, bool abandon) {
  // Does nothing if the frame is not pending. The record is kept, since its programming remains in
  // the shadow set and a later start may take it.
  for (auto& frame : Extract(pending_requests_, [&](const auto& f) { return f.frame_number == frame_number; })) {
    if (abandon) Abandon(*frame, kDroppedByHardware);
    dropped_frames_.push_back(std::move(frame));
  }
}

// A frame has until the start of the next but one to complete.
void Z3aaFrameSynchronizer::AbandonOverdueRequests(const SofSyncRecord& sync) {
  const auto is_overdue = [&](const Z3aaFrameRecord& frame) {
    // Finished frames are left to ReturnCompletedRequests(), and the one that the hardware is
    // running now is not late.
    if (frame.pending_interrupts == 0 || (sync.valid && frame.frame_number == sync.sw_frame_number)) return false;
    // A single frame 5 is overdue at hardware frame 7. A batch that ran later than planned counts
    // from where it really started.
    return std::max(frame.frame_number, frame.sof_sync.hw_frame_number) + 2 * batch_size_ <= sync.hw_frame_number;
  };
  for (auto& frame : Extract(pending_requests_, is_overdue)) {
    Abandon(*frame, "SW is dropping this frame; likely some interrupts were lost");
    if (frame->sof_sync.valid) {
      LOG(WARNING) << fmt::format(
          "[{0}][Frame {1}] Abandoned with pending interrupts: {2:#X} because HW is now on frame {3} and frame {1} "
          "should "
          "have been done by now. This is likely a result of lost interrupts due to high system load",
          name_, frame->frame_number, frame->pending_interrupts, sync.hw_frame_number);
    }
    dropped_frames_.push_back(std::move(frame));
  }
}

void Z3aaFrameSynchronizer::RetireStaleRequests(const SofSyncRecord& sync) {
  const int64_t latest = std::max(sync.sw_frame_number, sync.hw_frame_number);
  const auto has_passed = [&](const Z3aaFrameRecord& frame) {
    // Batch 5-8 has passed when either side reaches 9. One marked stale is exempt, because the
    // hardware ran it late and its interrupts are still due.
    return frame.frame_number + batch_size_ <= latest && !frame.sof_sync.stale;
  };
  for (auto& frame : Extract(pending_requests_, has_passed)) {
    Abandon(*frame, kStale);
    LOG(VERBOSE) << fmt::format(
        "[{}][Frame {}] moved to stale queue since a later frame {} is processed. Pending interrupts: {:#X}", name_,
        frame->frame_number, latest, frame->pending_interrupts);
    dropped_frames_.push_back(std::move(frame));
  }
}

// A later valid frame has overwritten their shadow set.
void Z3aaFrameSynchronizer::RecycleStaleFrames(const SofSyncRecord& sync) {
  // Example with single frames: dropped frame 5 sits in set 1. Valid frame 6 in set 0 leaves it
  // alone; valid frame 7 in set 1 shows that its programming is gone, so the record can be
  // destroyed.
  state_.last_valid_frame[sync.hw_shadow_set] = sync.hw_frame_number;
  std::erase_if(dropped_frames_, [&](const std::unique_ptr<Z3aaFrameRecord>& frame) {
    const int64_t last_valid = state_.last_valid_frame[frame->shadow_set];
    if (last_valid < frame->frame_number + batch_size_) return false;
    LOG(VERBOSE) << fmt::format(
        "[{}][Frame {}] Stale frame is being recycled from shadow {}. Latest valid frame in this shadow is {}", name_,
        frame->frame_number, frame->shadow_set, last_valid);
    Abandon(*frame, "Stale frame is being recycled");
    return true;
  });
}

// Withdraws what the hardware has not yet taken. All pending frames fail towards their users, but
// those that could not be withdrawn stay in the queue, because their interrupts and writes may
// still come.
void Z3aaFrameSynchronizer::CancelPendingTransactions() {
  LOG(INFO) << fmt::format("[{}] There are {} pending transactions to cancel for frames: {}", name_,
                           pending_requests_.size(), FormatFrameNumbers(pending_requests_));
  constexpr std::string_view kReason = "SW is dropping this frame because pending transactions are being canceled";
  // The newest first: a frame must not be programmed after the one before it was withdrawn.
  for (size_t i = pending_requests_.size(); i-- > 0;) {
    Z3aaFrameRecord& frame = *pending_requests_[i];
    const bool canceled = pipeline_.CancelTransaction(frame);
    LOG(INFO) << fmt::format("[{}][Frame {}{}] Canceling transaction id {} for shadow {}: [{}]", name_,
                             frame.frame_number, frame.is_dummy ? "D" : "", frame.transaction_id, frame.shadow_set,
                             canceled ? "OK" : "FAILED");
    Abandon(frame, kReason);
    if (!canceled) continue;
    logger_->LogSubmission(frame.frame_number, SubmissionStatus::kCanceled, kReason);
    // Going backwards, this ends at the oldest withdrawn slot: with 7, 8 and 9 pending and 7
    // already taken, the next frame is 8 again, in its old shadow set.
    state_.next_frame_number = frame.frame_number;
    state_.next_shadow_set = frame.shadow_set;
    state_.next_trigger_count = frame.trigger_count;
    pending_requests_.erase(pending_requests_.begin() + i);
  }
}

void Z3aaFrameSynchronizer::FailUnstartedFrames() {
  // Only the outputs fail. The frames stay pending, and once the hardware has reached the
  // session's first frame this does nothing.
  if (from_memory_ || state_.last_hw_frame_num >= state_.session_first_frame_number) return;
  for (const auto& frame : pending_requests_) Abandon(*frame, "It was flushed before the sensor has started");
}

void Z3aaFrameSynchronizer::ClearPendingRequests(std::string_view reason) {
  if (pending_requests_.empty()) return;
  LOG(WARNING) << fmt::format("[{}] Clearing pending requests for frames: {}", name_,
                              FormatFrameNumbers(pending_requests_));
  DropPendingRequests(reason);
}

void Z3aaFrameSynchronizer::DropPendingRequests(std::string_view reason) {
  // The queue is emptied before the loop, so nothing called from it finds half-moved entries
  // there.
  for (auto& frame : std::exchange(pending_requests_, {})) {
    frame->sof_sync.valid = false;
    Abandon(*frame, fmt::format("SW is dropping this frame because pending requests are being cleared: {}", reason));
    dropped_frames_.push_back(std::move(frame));
  }
}

// Ends a session with no frame left pending. `rest_never_comes` says that the sensor has stopped,
// which makes leftovers normal and spares the error and warning logs.
void Z3aaFrameSynchronizer::FinishDrain(bool rest_never_comes) {
  // Must be read before the queue is emptied. BeginSession() uses it to find programming that
  // never ran.
  stale_programming_ |= !pending_requests_.empty();
  if (rest_never_comes && !pending_requests_.empty()) {
    LOG(INFO) << fmt::format("[{}] The sensor stops before frames: {}", name_, FormatFrameNumbers(pending_requests_));
    DropPendingRequests("The sensor has stopped");
  }
  for (const auto& frame : pending_requests_) {
    LOG(ERROR) << fmt::format("[{}][Frame {}{}] Pending interrupt mask: {:#X}", name_, frame->frame_number,
                              frame->is_dummy ? "D" : "", frame->pending_interrupts);
  }
  ClearPendingRequests("Draining the pipeline");
  // Users stop waiting, but the records remain for a late start to find.
  for (const auto& frame : dropped_frames_) Abandon(*frame, "SW is dropping this batch during Drain()");
}

// Destroys the records of both queues, so the hardware must no longer be able to write to their
// buffers.
void Z3aaFrameSynchronizer::ForgetFrames() {
  for (Z3aaFrameQueue* frames : {&pending_requests_, &dropped_frames_}) {
    for (const auto& frame : std::exchange(*frames, {}))
      Abandon(*frame, "SW is dropping this frame because dropped frames are being cleared");
  }
}

bool Z3aaFrameSynchronizer::ForgetDroppedFrames(const CameraId& camera) {
  // A frame without a camera never matches and stays. Pending frames are not touched.
  const Z3aaFrameQueue forgotten =
      Extract(dropped_frames_, [&](const Z3aaFrameRecord& frame) { return frame.camera_id == camera; });
  for (const auto& frame : forgotten) Abandon(*frame, "SW is dropping this frame because its camera closes");
  return !forgotten.empty();
}

void Z3aaFrameSynchronizer::OnPowerDown() {
  if (!dropped_frames_.empty()) {
    LOG(WARNING) << fmt::format("[{}] Clearing dropped frame queue for frames: {}", name_,
                                FormatFrameNumbers(dropped_frames_));
  }
  ForgetFrames();
  // Numbering starts afresh, as the hardware's counter does not carry over. The logger is kept, so
  // the last session can still be dumped.
  state_ = {};
  stale_programming_ = false;
}

void Z3aaFrameSynchronizer::LogFrameDropRate(int64_t up_to_frame) {
  // The sensor runs on beyond the last frame that was asked for.
  up_to_frame = std::min(up_to_frame, state_.last_sw_process_call);
  if (logger_ == nullptr || up_to_frame <= summarized_up_to_) return;
  std::ostringstream text;
  // Each frame is summarised once: after a summary up to 100, one up to 160 covers 101-160. The
  // range counts as done even if nothing in it was dropped.
  const int64_t first_frame = std::exchange(summarized_up_to_, up_to_frame) + 1;
  if (logger_->Dump(text, /*full=*/false, first_frame, up_to_frame) == 0) return;
  // The rate covers all frames since the counters were last reset, not only the listed range.
  text << fmt::format("Frame drop rate: {:.2f}%",
                      100.0 * state_.num_frames_dropped / (std::max<int64_t>(state_.next_frame_number, 0) + 1));
  if (logger_->CountLostSubmissions(first_frame, up_to_frame) <= kManyFrames) {
    LOG(INFO) << text.str();
  } else {
    LOG(WARNING) << text.str();
  }
}

void Z3aaFrameSynchronizer::DumpEvents(std::ostream& out) const {
  if (logger_ == nullptr) return;
  if (logger_->Dump(out, /*full=*/false, 0, state_.last_hw_frame_num) > 0) out << "\n";
  logger_->Dump(out, /*full=*/true, 0, std::numeric_limits<int64_t>::max());
}

void Z3aaFrameSynchronizer::Abandon(Z3aaFrameRecord& frame, std::string_view reason) {
  // The record stays wherever it is queued. A frame can come through here several times, as when
  // it is dropped and later recycled, so the pipeline has to accept repeated calls.
  pipeline_.Abandon(frame, DeadlineExceededError(reason));
}

}  // namespace rezaz

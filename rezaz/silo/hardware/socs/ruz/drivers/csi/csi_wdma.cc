#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_wdma.h"

#include <algorithm>
#include <utility>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

using namespace csi;

constexpr int32_t kMaxSubmissions = 5;

constexpr std::string_view kWdmaNames[] = {"CsisZsl0",  "CsisZsl1", "CsisZsl2", "CsisStrp0", "CsisStrp1",
                                           "CsisStrp2", "CsisDma0", "CsisDma1", "CsisDma2",  "CsisDma3"};

Status FlushError() { return InternalError("Fence aborted due to driver flush"); }

// A trigger that is reached already counts as passed: the registers of the next frame may be latched any moment.
void SetTrigger(TransactionBuilder& transaction, int32_t link, int64_t frame) {
  transaction.SetTriggerEventId(FrameStartEvent(link)).SetTriggerEventCounter(frame).SetLevelTriggered(false);
}

}  // namespace

CsiWdmaDriver::CsiWdmaDriver(CsiDevice* device, const CsiRouting* routing, const std::optional<CsiWdmaRoute>* route)
    : device_(*device),
      routing_(*routing),
      route_(route),
      id_((*route)->id),
      name_(kWdmaNames[static_cast<size_t>(id_)]),
      registers_(&device->client(), id_) {}

std::string CsiWdmaDriver::LogPrefix() const {
  return fmt::format("Camera ID({}) WDMA({}) ", routing_.GetCameraText(), name_);
}

Status CsiWdmaDriver::EnableDmaEvents(bool enable) {
  return device_.client().UpdateEventControls(kCsiDeviceId, GetEnabledWdmaEvents(id_),
                                              enable ? kEventIrqEnable | kEventQueueEnable : 0);
}

Status CsiWdmaDriver::InitializeDma() {
  RETURN_IF_ERROR(registers_.InitializeDma(route(), routing_)) << name_ << " register write failed";
  return OkStatus();
}

Status CsiWdmaDriver::ConfigureDmaBwLimiter(int64_t clock_hz) {
  const CsiSettings& settings = device_.settings();
  if (!settings.bw_limiter_enable || clock_hz < 1) return OkStatus();
  const auto cycles_per_us = static_cast<uint32_t>(clock_hz / 1'000'000 + 1);
  const MutexLock lock(mutex_);
  if (settings.debug_logging) {
    LOG(INFO) << "ConfigureDmaBwLimiter(" << name_ << "), clock (" << clock_hz << " Hz), wdma_bw (" << route().bandwidth
              << " byte), current cycle_per_us (" << limiter_cycles_per_us_ << "), target cycle_per_us ("
              << cycles_per_us << "), headroom (" << settings.bw_limiter_headroom << ")";
  }
  if (cycles_per_us == limiter_cycles_per_us_) return OkStatus();
  TransactionBuilder transaction(&device_.client());
  transaction.SetEmitSuccessEventId(kConfigSuccessEvent).SetEmitErrorEventId(kConfigErrorEvent);
  registers_.AppendBwLimiter(transaction, route().bandwidth, cycles_per_us, settings.bw_limiter_headroom);
  RETURN_IF_ERROR(device_.transactions().Submit(transaction).status);
  limiter_cycles_per_us_ = cycles_per_us;
  return OkStatus();
}

void CsiWdmaDriver::DisableChannels() {
  TransactionBuilder transaction(&device_.client());
  transaction.SetEmitSuccessEventId(kDisableDmaSuccessEvent).SetEmitErrorEventId(kDisableDmaErrorEvent);
  for (int32_t channel = 0; channel < kNumLogicalChannels; ++channel)
    registers_.AppendDisableEntry(transaction, channel);
  if (const Status status = device_.transactions().Submit(transaction).status; !status.ok())
    LOG(DEBUG) << "Failed to disable wdma: " << static_cast<int>(id_) << ": " << status;
}

void CsiWdmaDriver::Disable(const Status& abort) {
  AbortPendingBuffers(abort);
  const MutexLock lock(mutex_);
  awaits_earlier_end_ = {};
  frame_count_ = 0;
  limiter_cycles_per_us_ = 0;
}

// Nothing may be left that arms the DMA for memory which its owner has back.
void CsiWdmaDriver::AbortPendingBuffers(const Status& abort) {
  ForEachBatch([&](const CsiDmaBatch& batch) {
    if (batch.transaction_id) device_.client().TransactionCancel(*batch.transaction_id).IgnoreError();
  });
  DisableChannels();
  Complete(abort, [](CsiDmaBatch&) { return true; });
}

Status CsiWdmaDriver::CheckNotEnqueued(const std::vector<CsiDmaBatch>& batches) const {
  absl::InlinedVector<uint64_t, 64> addresses;
  ForEachBatch([&](const CsiDmaBatch& batch) {
    for (const CsiDmaBuffer& buffer : batch.buffers) addresses.push_back(buffer.address);
  });
  for (const CsiDmaBatch& batch : batches) {
    for (const auto& [image, address, header_address] : batch.buffers) {
      if (image != nullptr && std::ranges::count(addresses, address) != 0)
        return AlreadyExistsError(
            fmt::format("Already enqueued dma_addr 0x{:x}for buffer &{}", address, image->DebugStr()));
      addresses.push_back(address);
    }
  }
  return OkStatus();
}

StatusOr<int64_t> CsiWdmaDriver::ConfigureDma(std::vector<CsiDmaBatch> batches, int64_t num_frames,
                                              int64_t target_frame, Duration target_frame_time) {
  const MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(const uint32_t active, registers_.ReadActiveControl(0));
  if (kDmaEnable.Get(active) != 0 && inflight_[0].empty())
    LOG(WARNING) << "WARNING! CSI WDMA(" << name_ << ") is turned on but num inflight = 0, risk of buffer overwritten";

  TransactionBuilder transaction(&device_.client());
  transaction.SetEmitSuccessEventId(kConfigDmaBufSuccessEvent).SetEmitErrorEventId(kConfigDmaBufErrorEvent);
  RETURN_IF_ERROR(registers_.AppendBatches(transaction, batches, /*upper_half=*/configurations_ % 2 == 1, route(),
                                           device_.settings().chip_revision));
  ASSIGN_OR_RETURN(const Schedule schedule, Submit(transaction, num_frames, target_frame));
  target_frame = schedule.target_frame;

  // The hardware would go on writing these buffers. A first batch is written before the link runs, and is given time.
  if (!routing_.IsImmediate())
    ScheduleDisable(batches, target_frame > 1 || num_frames > 1 ? target_frame : target_frame + 2);

  const bool log = device_.settings().debug_logging;
  if (const int64_t size = batches.front().size(); log && target_frame - frame_count_ >= 2 * size) {
    LOG(INFO) << LogPrefix() << "drops(" << target_frame - frame_count_ - size << ") frames!! last frame("
              << frame_count_ << ") next frame(" << target_frame << "), batch size =  " << size;
  }
  for (CsiDmaBatch& batch : batches) {
    if (log) {
      LOG(INFO) << "[CSI DMA] " << LogPrefix()
                << fmt::format("logical channel({}) transaction ID ({}), target SOF({}), dma_addr: 0x{:x}",
                               batch.channel, schedule.transaction_id.value_or(-1), target_frame,
                               batch.first_address());
    }
    batch.target_frame = target_frame;
    batch.target_frame_time = target_frame_time;
    batch.transaction_id = schedule.transaction_id;
    ++batches_in_flight_;
    inflight_[batch.channel].push_back(std::move(batch));
  }
  ++configurations_;
  return frame_count_ = target_frame;
}

// The DMA takes the next frame that begins. Between two commands one can, so this one itself makes sure that none has.
StatusOr<bool> CsiWdmaDriver::SubmitBeforeFirstFrame(TransactionBuilder& transaction) const {
  const int32_t link = routing_.csis_link;
  const IoEntryVec entries = transaction.Take();
  IoEntryBuilder io(&device_.client());
  if (routing_.HasLink()) io.ReadAssert(link, kFrameCount, 0, UINT32_MAX);
  const Status status = io.Append(entries).Submit().status();
  if (status.ok()) return true;
  const bool has_begun = routing_.HasLink() && device_.client().RegisterRead(link, kFrameCount).value_or(0) > 0;
  if (!has_begun) return StatusBuilder(status) << "1st frame DMA config failed";
  transaction.Append(entries);
  return false;
}

StatusOr<CsiWdmaDriver::Schedule> CsiWdmaDriver::Submit(TransactionBuilder& transaction, int64_t num_frames,
                                                        int64_t target_frame) {
  if (routing_.IsImmediate()) {
    const TransactionSubmitResult result = device_.transactions().Submit(transaction);
    RETURN_IF_ERROR(result.status) << "Error submitting transaction";
    return Schedule{target_frame, result.transaction_id};
  }

  const bool exact = device_.settings().process_frame_number;
  if (exact && target_frame <= frame_count_ && target_frame >= 2) {
    return NotFoundErrorBuilder() << "output and target frame mismatch. Frames have dropped last frame " << frame_count_
                                  << " target frame " << target_frame;
  }
  const int64_t trigger = target_frame <= frame_count_ ? frame_count_ : std::max<int64_t>(target_frame - num_frames, 0);
  if (trigger == 0) {
    ASSIGN_OR_RETURN(const bool in_time, SubmitBeforeFirstFrame(transaction));
    if (in_time) return Schedule{std::max<int64_t>(target_frame, 1)};
  }
  if (!routing_.HasLink()) return FailedPreconditionError("Unknown CSIS link.");

  SetTrigger(transaction, routing_.csis_link, trigger);
  const TransactionSubmitResult result = device_.transactions().Submit(transaction, exact ? 1 : kMaxSubmissions);
  RETURN_IF_ERROR(result.status) << (exact ? "CSI SubmitSafe failed" : "CSI SubmitWithRetry failed")
                                 << ", current trigger event counter: " << result.event_count
                                 << " trigger event counter: " << result.trigger_event_counter;
  return Schedule{result.trigger_event_counter + num_frames, result.transaction_id};
}

void CsiWdmaDriver::ScheduleDisable(const std::vector<CsiDmaBatch>& batches, int64_t frame) {
  if (!routing_.HasLink()) return;
  TransactionBuilder transaction(&device_.client());
  transaction.SetEmitSuccessEventId(kDisableDmaSuccessEvent).SetEmitErrorEventId(kDisableDmaErrorEvent);
  for (const CsiDmaBatch& batch : batches) registers_.AppendDisableEntry(transaction, batch.channel);
  SetTrigger(transaction, routing_.csis_link, frame);
  if (const Status status = device_.transactions().Submit(transaction, kMaxSubmissions).status; !status.ok())
    LOG(INFO) << "Disable DMA fail with frame count(" << frame << "): " << status;
}

// Events that are handled late find the link further on. The batches that it has left behind are written by then. The
// end of the latest of them may still come, and must not pass for that of the batch that is being written.
Status CsiWdmaDriver::HandleFrameStart(int32_t channel, std::optional<int64_t> link_frame) {
  bool is_end_missing = false;
  if (link_frame) {
    Complete(OkStatus(), [&](CsiDmaBatch& batch) {
      if (batch.channel != channel || *link_frame < batch.target_frame + batch.size()) return false;
      const PerfTrace trace(0, "CsiWdmaDriver-obsoleted-frame-detected");
      is_end_missing = true;
      return true;
    });
  }
  int64_t batch_size = 0;
  {
    const MutexLock lock(mutex_);
    awaits_earlier_end_[channel] |= is_end_missing;
    if (inflight_[channel].empty()) return OkStatus();
    CsiDmaBatch& oldest = inflight_[channel].front();
    oldest.started = oldest.target_frame <= link_frame.value_or(oldest.target_frame);
    batch_size = oldest.size();
    if (device_.settings().debug_logging && inflight_[channel].size() >= 3)
      LOG(DEBUG) << "frame drop needed: ERROR! raw frame drop! number of inflight output = "
                 << inflight_[channel].size();
  }
  return CheckScheduleDelay(channel, batch_size);
}

void CsiWdmaDriver::HandleFrameEnd(int32_t channel, std::optional<int64_t> seen_frame, int64_t ended_frame) {
  bool may_be_earlier = false;
  {
    const MutexLock lock(mutex_);
    may_be_earlier = std::exchange(awaits_earlier_end_[channel], false);
  }
  bool is_oldest = true;
  Complete(OkStatus(), [&](CsiDmaBatch& batch) {
    if (batch.channel != channel || !std::exchange(is_oldest, false)) return false;
    if (may_be_earlier && batch.started && ended_frame < batch.target_frame + batch.size() - 1) {
      batch.took_earlier_end = true;
      return false;
    }
    if (!seen_frame || (batch.started && *seen_frame >= batch.target_frame)) return true;
    LOG(INFO) << "[CSI DMA] " << LogPrefix() << "logical channel(" << channel
              << ") Dequeue dma buffer too early => target frame count:" << batch.target_frame
              << ", frame seq count:" << *seen_frame;
    return false;
  });
}

// A batch's end has come by the end of the next frame, or is lost; no later batch need be there to show it. One that
// took an earlier end is over with its own last frame. Where the ends are late, not lost, the missing one is still to
// come, and the next batch must take it.
void CsiWdmaDriver::HandleLinkFrameEnd(int64_t frame) {
  absl::InlinedVector<int32_t, kNumLogicalChannels> channels;
  Complete(OkStatus(), [&](CsiDmaBatch& batch) {
    const int64_t last_frame = batch.target_frame + batch.size() - 1;
    if (batch.took_earlier_end ? frame < last_frame : !batch.started || frame <= last_frame) return false;
    channels.push_back(batch.channel);
    return true;
  });
  if (channels.empty()) return;
  const MutexLock lock(mutex_);
  for (const int32_t channel : channels) awaits_earlier_end_[channel] = true;
}

void CsiWdmaDriver::HandleTransactionError(int64_t transaction_id, const Status& error) {
  Complete(error, [&](CsiDmaBatch& batch) { return batch.transaction_id == transaction_id; });
}

// The DMA may also have run, and only the interrupt of its start be lost. That shows when the whole batch is over.
void CsiWdmaDriver::CheckEnabledAtSof(int64_t ended_frame) {
  Complete(InternalError("The write DMA did not run at its target frame"), [&](CsiDmaBatch& batch) {
    const int64_t last_frame = batch.target_frame + batch.size() - 1;
    if (last_frame != ended_frame || batch.started || IsDmaActive(batch.channel)) return false;
    LOG(WARNING) << LogPrefix()
                 << fmt::format("logical channel({}) was not enabled as expected at SOF#{}, dma_addr: 0x{:x}",
                                batch.channel, ended_frame, batch.first_address());
    return true;
  });
}

void CsiWdmaDriver::Flush(const Status& outcome) {
  std::vector<int64_t> cancelled;  // one transaction serves several channels
  std::vector<CsiDmaBatch> first_batches;
  Complete(FlushError(), [&](CsiDmaBatch& batch) {
    if (batch.transaction_id) {
      const int64_t id = *batch.transaction_id;
      if (std::ranges::count(cancelled, id) != 0) return true;
      const Status status = device_.client().TransactionCancel(id);
      if (status.ok()) {
        cancelled.push_back(id);
        return true;
      }
      LOG(INFO) << LogPrefix() << "Failed to cancel transaction ID: " << id << ": " << status;
    } else if (!batch.signalled) {
      // Its sensor may never start. The batch stays, and keeps its memory, in case that it does.
      first_batches.push_back(batch);
      batch.signalled = true;
    }
    batch.flushed = true;
    if (!outcome.ok()) batch.outcome = outcome;
    return false;
  });
  for (CsiDmaBatch& batch : first_batches) {
    LOG(INFO) << "[CSI DMA] " << LogPrefix()
              << fmt::format("first frame dma_addr: 0x{:x} is signaled due to flush", batch.first_address());
    batch.Signal(FlushError());
  }
}

bool CsiWdmaDriver::HasFlushedBatches() const {
  bool found = false;
  ForEachBatch([&](const CsiDmaBatch& batch) { found |= batch.flushed; });
  return found;
}

void CsiWdmaDriver::SignalOnFlushTimeout() {
  Complete(InternalError("Fence aborted due to driver flush timeout"), [&](CsiDmaBatch& batch) {
    if (!batch.flushed) return false;
    LOG(WARNING) << fmt::format("#### WDMA({}) Channel({}): Signal buffer 0x{:x} due to flush timeout ####", name_,
                                batch.channel, batch.first_address());
    return true;
  });
}

void CsiWdmaDriver::DropFailedFirstBatch() {
  bool all_failed = true;
  ForEachBatch([&](const CsiDmaBatch& batch) { all_failed &= batch.signalled; });
  if (IsIdle() || !all_failed) return;
  DisableChannels();
  Complete(FlushError(), [&](CsiDmaBatch& batch) { return batch.signalled && !IsDmaActive(batch.channel); });
}

// A batch of several frames needs them all, though it has started.
bool CsiWdmaDriver::IsLastInflightBatchStarted() const {
  bool started = true;
  ForEachBatch([&](const CsiDmaBatch& batch) { started &= batch.started && batch.size() == 1; });
  return started;
}

void CsiWdmaDriver::ForEachBatch(absl::FunctionRef<void(const CsiDmaBatch&)> visit) const {
  const MutexLock lock(mutex_);
  for (const auto& queue : inflight_) std::ranges::for_each(queue, visit);
}

void CsiWdmaDriver::Complete(const Status& status, absl::FunctionRef<bool(CsiDmaBatch&)> end_batch) {
  absl::InlinedVector<CsiDmaBatch, 1> completed;
  {
    const MutexLock lock(mutex_);
    for (std::deque<CsiDmaBatch>& queue : inflight_) {
      for (auto batch = queue.begin(); batch != queue.end();) {
        if (end_batch(*batch)) {
          completed.push_back(std::move(*batch));
          batch = queue.erase(batch);
        } else {
          ++batch;
        }
      }
    }
  }
  for (CsiDmaBatch& batch : completed) {
    batch.Signal(status);
    const uint32_t count = frames_signalled_ += batch.size();
    if (device_.settings().log_received_frames || device_.settings().debug_logging) {
      LOG(INFO) << "[CSI DMA] " << LogPrefix()
                << fmt::format("dma_addr: 0x{:x} frames signaled: {} status: {}", batch.first_address(), count,
                               status.ok() ? batch.outcome : status);
    }
    batch.buffers.clear();
    --batches_in_flight_;
  }
}

// A channel that cannot be asked is taken to run.
bool CsiWdmaDriver::IsDmaActive(int32_t channel) const {
  const StatusOr<uint32_t> active = registers_.ReadActiveControl(channel);
  if (active.ok()) return kDmaEnable.Get(*active) != 0;
  LOG(ERROR) << " failed to read ACT_CTRL for " << name_ << ", logical channel " << channel << ": " << active.status();
  return true;
}

std::optional<int32_t> CsiWdmaDriver::FindActiveChannel() const {
  std::optional<int32_t> found;
  ForEachBatch([&](const CsiDmaBatch& batch) {
    if (!found && IsDmaActive(batch.channel)) found = batch.channel;
  });
  return found;
}

Status CsiWdmaDriver::CheckScheduleDelay(int32_t channel, int64_t batch_size) const {
  ASSIGN_OR_RETURN(const uint32_t active, registers_.ReadActiveControl(channel));
  const uint32_t slot = kDmaFirstSlot.Get(active);
  const bool has_halves = batch_size > 1;
  if (slot == 0 || (has_halves && slot == kNumDmaSlots / 2)) return OkStatus();
  LOG(ERROR) << "WARNING! Detected long schedule delay on: wdma: " << static_cast<int>(id_)
             << " logical channel: " << channel << ", active framePtr: expected = 0" << (has_halves ? " or 16" : "")
             << ", actual = " << slot << ", active skipPtr: expected = 31" << (has_halves ? " or 15" : "")
             << ", actual = " << kDmaSkipPointer.Get(active);
  LOG(ERROR) << fmt::format("active dma ctrl = {:x}", active);
  return OkStatus();
}

Status CsiWdmaDriver::DumpDmaState() const {
  const int32_t num_channels = id_ < CsisWdmaId::kCsis0 ? 1 : kNumLogicalChannels;
  for (int32_t channel = 0; channel < num_channels; ++channel) {
    if (routing_.GetChannelStream(channel) == nullptr) continue;
    ASSIGN_OR_RETURN(const std::string state, registers_.DescribeChannel(channel));
    const MutexLock lock(mutex_);
    LOG(INFO) << LogPrefix() << "Channel(" << channel << ") " << state
              << ", Inflight size: " << inflight_[channel].size();
  }
  return OkStatus();
}

}  // namespace rezaz

/*
 * Turns register programs into kernel transactions, either immediate, triggered by a counted
 * event, or as a stream start. Attach must come first, as the other methods use its setup. Ids of
 * accepted transactions go into a ring for their sort, from which the Cancel methods withdraw
 * them; a stream start also leaves its ring when its response arrives. Settings additionally leave
 * their completion fences for AwaitSettings. One mutex guards the rings and the fences, while
 * register reads go straight to the client without it.
 */
#include "rezaz/drivers/sensors/common/sensor_bus.h"

#include <fstream>
#include <vector>

#include "fmt/format.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/file.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

constexpr int32_t kBlock = 0;
constexpr int32_t kAddressBytes = 2;  // that go before the data of a burst
constexpr int32_t kLastVersionWithoutTriggerDelay = 0x50005;
constexpr int32_t kMaxSubmitTimes = 5;
constexpr uint32_t kIdThatMayDiffer = 0x8D5;
constexpr std::string_view kReadSettingsPath = "/data/vendor/camera/sensor_read_settings";
constexpr std::string_view kNotCancelled = "Cancel pending transaction failed : ";
constexpr std::string_view kStreamOffNotCancelled = "Cancel pending stream-off transaction failed : ";

void SetEvents(SensorTransaction kind, SensorProgram& program) {
  program.SetEmitSuccessEventId(SuccessEvent(kind)).SetEmitErrorEventId(ErrorEvent(kind));
}

void ReportSettings(const std::string& name, std::string_view stage, const Status& status) {
  if (status.code() == StatusCode::kCancelled) {  // by a power-down or suspension that came first
    LOG(INFO) << name << " " << stage << " cancelled.";
    return;
  }
  if (!status.ok()) {
    LOG(ERROR) << name << " " << stage << " error, status: " << status;
    return;
  }
  const PerfTrace trace(0, [&] { return StrCat("Sensor: ", stage, " done ", name); });
  LOG(INFO) << name << " " << stage << " success.";
}

}  // namespace

void SensorBus::Attach(const SensorSetup& setup) {
  setup_ = &setup;
  // The module's limit includes the address, so a limit of 258 bytes leaves 256 for data.
  burst_data_bytes_ = setup.module.max_burst_bytes - kAddressBytes;
  // A kernel that cannot tell its version counts as version 0, and so as one without trigger
  // delay.
  kernel_supports_transaction_info_ =
      client_->GetTransactionInfoVersion().value_or(0) > kLastVersionWithoutTriggerDelay;
}

TransactionSubmitResult SensorBus::SubmitTransaction(SensorTransaction kind, SensorProgram& program) {
  SetEvents(kind, program);
  return program.SetCreateCompletionFence(true).Submit(client_.get());
}

TransactionSubmitResult SensorBus::SubmitTransactionLocked(SensorTransaction kind, SensorProgram& program) {
  // Nothing is submitted for an empty program, so the result has no completion fence and no id is
  // noted.
  if (program.empty()) return {.status = program.Take().CheckComplete()};
  MutexLock lock(transaction_mutex_);
  TransactionSubmitResult result = SubmitTransaction(kind, program);
  // An id stays in its ring after the transaction has run, as no completion removes it. A later
  // cancel may therefore name a finished transaction.
  IdRing& pending = kind == SensorTransaction::kStreamOff ? pending_stream_off_transactions_ : pending_transactions_;
  if (result.status.ok()) pending.Push(result.transaction_id);
  return result;
}

Status SensorBus::SubmitTransactionAndWait(SensorTransaction kind, SensorProgram& program, Duration timeout) {
  const TransactionSubmitResult result = SubmitTransactionLocked(kind, program);
  RETURN_IF_ERROR(result.status);
  const Status status = Fence::WaitWithTimeout(result.completion_fence.get(), Stretched(timeout));
  // Other failures come from a transaction that has ended, which leaves nothing to cancel. The
  // mutex is not held during the wait, so other threads can submit and cancel meanwhile.
  if (IsDeadlineExceeded(status)) {
    Cancel(result.transaction_id, kind == SensorTransaction::kStreamOff ? kStreamOffNotCancelled : kNotCancelled);
  }
  return status;
}

Status SensorBus::SubmitSettings(const Settings& settings, SensorProgram& program) {
  const TransactionSubmitResult result = SubmitTransactionLocked(settings.kind, program);
  // Either the submission failed or the program was empty; the status tells which, and there is no
  // outcome to listen for.
  if (result.completion_fence == nullptr) return result.status;
  // The listener can run after this call has returned, so it owns a copy of the name. It copies
  // just the view of `stage`, whose text must therefore outlive it.
  const Status listening = result.completion_fence->AddListener(
      [name = setup_->name, stage = settings.stage](const Status& status) { ReportSettings(name, stage, status); });
  // Without a listener only the log of the outcome is lost. The settings are on their way, and
  // AwaitSettings can still wait for the fence.
  if (!listening.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << setup_->name << " Unable to add listener for " << settings.contents
                                << ", status: " << listening;
  }
  // Taken only now because SubmitTransactionLocked locks the same mutex itself.
  MutexLock lock(transaction_mutex_);
  pending_settings_fences_.Push(result.completion_fence);
  return OkStatus();
}

Status SensorBus::AwaitSettings() {
  std::vector<std::shared_ptr<QmisFence>> fences;
  {
    // The fences are copied so that the waits below run without the mutex; otherwise they would
    // block submissions and cancellations. The copies also keep the fences alive if another thread
    // forgets them meanwhile.
    MutexLock lock(transaction_mutex_);
    for (uint32_t i = 0; i < pending_settings_fences_.Size(); ++i)
      fences.push_back(pending_settings_fences_.FromOldest(i));
  }
  // Oldest first, and the timeout applies to each fence anew, so several slow ones add up. The
  // fences stay in the ring, which is why a failure shows up again in the next call.
  for (const auto& fence : fences) {
    RETURN_IF_ERROR(Fence::WaitWithTimeout(fence.get(), Stretched(kSensorIoTimeout)))
        << setup_->name << " did not take its settings";
  }
  return OkStatus();
}

void SensorBus::ForgetSettings() {
  MutexLock lock(transaction_mutex_);
  // Drops the fences alone: the transactions go on, and their ids can still be cancelled.
  pending_settings_fences_ = {};
}

TransactionSubmitResult SensorBus::SubmitAtFrame(SensorTransaction kind, SensorProgram& program,
                                                 const FrameTrigger& trigger) {
  if (program.empty()) return {.status = program.Take().CheckComplete(), .trigger_event_counter = trigger.count};
  SetEvents(kind, program);
  program.SetTriggerEventId(trigger.event)
      .SetTriggerEventDeviceId(trigger.device_id)
      .SetTriggerEventCounter(trigger.count);
  MutexLock lock(transaction_mutex_);
  // If count 10 has passed and the step is 2, count 12 is tried next, so the caller must take the
  // frame from the result and not from its own trigger.
  TransactionSubmitResult result = program.SubmitWithRetry(client_.get(), kMaxSubmitTimes, trigger.retry_step);
  // A ring of their own lets CancelFrameTransactions withdraw these without touching immediate
  // writes.
  if (result.status.ok()) pending_frame_transactions_.Push(result.transaction_id);
  result.status = Annotate(result.status, "SubmitWithRetry failed");
  return result;
}

TransactionSubmitResult SensorBus::SubmitStreamOn(SensorProgram& program, uint32_t request_id,
                                                  std::shared_ptr<QmisFence> trigger) {
  MutexLock lock(transaction_mutex_);
  TransactionSubmitResult result = SubmitTransaction(SensorTransaction::kStreamOn, program);
  // The trigger is only remembered here, for TryStreamOnAgain; the program must already contain
  // it. The request id is kept because a response is matched by transaction id.
  if (result.status.ok()) pending_stream_on_transactions_.Push({result.transaction_id, request_id, std::move(trigger)});
  return result;
}

// The front end is ready, and the first frames have their settings, so the start itself is all that is missing.
bool SensorBus::TryStreamOnAgain(const PendingStreamOn& failed) {
  // Ends the retries after one, or a sensor that keeps refusing would be written to without end.
  if (failed.is_second_try) return false;
  // Polls without waiting. A trigger that has not signalled yet counts as aborted, so it rules out
  // a second try just as a failed one does.
  if (failed.trigger != nullptr && !failed.trigger->WaitForDone(ZeroDuration()).value_or(AbortedError("")).ok())
    return false;
  SensorProgram program = NewProgram();
  // This program has no trigger, so it runs at once.
  program.Set(setup_->registers.stream_on.address, setup_->registers.stream_on.value);
  const TransactionSubmitResult result = SubmitTransaction(SensorTransaction::kStreamOn, program);
  if (!result.status.ok()) return false;
  // The same request id goes with the new transaction, so the response to the second try is still
  // credited to the original request.
  pending_stream_on_transactions_.Push({result.transaction_id, failed.request_id, nullptr, /*is_second_try=*/true});
  LOG(WARNING) << setup_->name << " did not take its start; it is written again";
  return true;
}

SensorBus::StreamOnResponse SensorBus::TrackStreamOnTransactionResponse(const QmisEvent& event, bool may_try_again) {
  const std::string_view label = event.id.Has(QMIS_EVENT_ERROR) ? "stream-on failure" : "stream-on success";
  const StatusOr<TransactionResponse> response = QmisClient::ParseTransactionResponse(event);
  if (!response.ok()) {
    LOG(ERROR) << setup_->name << " " << label << " without a response: " << response.status();
    // Without an id no pending start can be matched, so the ring stays as it is.
    return {};
  }
  const int64_t id = response->transaction_id;
  MutexLock lock(transaction_mutex_);
  // The kernel's ids only grow, also while the sensor is off, so no later stream-on is taken for a withdrawn one.
  if (id <= last_withdrawn_stream_on_) return {.transaction_id = id, .withdrawn = true};
  auto& pending = pending_stream_on_transactions_;
  if (pending.Empty()) {
    LOG(WARNING) << "Failed to find transaction id " << id << " for " << label << " in bookkeeping";
    return {id};
  }
  std::optional<uint32_t> request_id;
  // Starts are answered in the order of their submission, so only the oldest is compared. On a
  // mismatch nothing is removed, and the response goes back without a request id.
  if (pending.Front().transaction_id == id) {
    const PendingStreamOn answered = pending.PopFront();
    request_id = answered.request_id;
    // The failed start has left the ring by now, and a successful retry has put its successor in.
    // If no retry is made, the caller gets the request id along with the failure.
    if (may_try_again && event.id.Has(QMIS_EVENT_ERROR) && TryStreamOnAgain(answered))
      return {.transaction_id = id, .request_id = request_id, .tried_again = true};
  } else {
    LOG(ERROR) << "Unexpected transaction id " << id << " received for " << label << ", expecting "
               << pending.Front().transaction_id;
  }
  if (!pending.Empty()) {
    LOG(INFO) << setup_->name << (request_id ? " There are " : " There might still be ") << pending.Size()
              << " pending stream-on transactions after " << label;
  }
  return {id, request_id};
}

void SensorBus::Cancel(int64_t transaction_id, std::string_view failure) {
  // Failure is expected for a transaction that has already run, hence the low log level.
  if (!client_->TransactionCancel(transaction_id).ok()) LOG(VERBOSE) << failure << transaction_id;
}

void SensorBus::CancelAll(IdRing& ring, std::string_view failure) {
  while (!ring.Empty()) Cancel(ring.PopFront(), failure);
}

void SensorBus::CancelFrameTransactions() {
  MutexLock lock(transaction_mutex_);
  CancelAll(pending_frame_transactions_, kNotCancelled);
}

void SensorBus::CancelStreamOn() {
  MutexLock lock(transaction_mutex_);
  while (!pending_stream_on_transactions_.Empty()) {
    // Ids are popped in growing order, so the last one covers those before it. If 7 was withdrawn
    // and 9 is pending, a late response to 7 is reported as withdrawn and 9 stays in front.
    last_withdrawn_stream_on_ = pending_stream_on_transactions_.PopFront().transaction_id;
    Cancel(last_withdrawn_stream_on_, "Cancel pending stream-on transaction failed : ");
  }
}

void SensorBus::CancelPendingTransactions() {
  // These two lock the mutex themselves, so they must come before the lock below; called under it
  // they would deadlock.
  CancelFrameTransactions();
  CancelStreamOn();
  MutexLock lock(transaction_mutex_);
  CancelAll(pending_transactions_, kNotCancelled);
  CancelAll(pending_stream_off_transactions_, kStreamOffNotCancelled);
  // Cleared here directly since ForgetSettings would lock again. AwaitSettings then does not
  // report the cancelled settings of an earlier run.
  pending_settings_fences_ = {};
}

Status SensorBus::ReadSensorId(uint32_t expected) {
  // Counts as a match without any access to the sensor.
  if (setup_->product->Bypasses("ReadSensorId")) return OkStatus();
  const SensorControlRegisters& registers = setup_->registers;
  ASSIGN_OR_RETURN(uint64_t id, client_->RegisterRead(kBlock, registers.sensor_id.high));
  // Wide registers deliver the whole id in one read. Otherwise it comes in two bytes: high 0x12
  // and low 0x34 make 0x1234.
  if (!registers.HasWideRegisters()) {
    ASSIGN_OR_RETURN(const uint64_t low, client_->RegisterRead(kBlock, registers.sensor_id.low));
    id = id << 8 | low;
  }
  id &= 0xFFFF;
  if (id == expected) {
    LOG(INFO) << fmt::format("{} ReadSensorId success: {:#x} setting version: {} setting type: {}", setup_->name, id,
                             setup_->product->GetSettingVersion(), setup_->product->GetSettingType());
    return OkStatus();
  }
  const std::string complaint = fmt::format("Incorrect sensor ID: Expected: {:x}  Actual: {:x}", expected, id);
  // For this one expected id a mismatch is logged and accepted; for others it is an error.
  if (expected != kIdThatMayDiffer) return InvalidArgumentError(complaint);
  LOG(WARNING) << setup_->name << " " << complaint;
  return OkStatus();
}

StatusOr<uint32_t> SensorBus::ReadFrameCount() {
  const SensorControlRegisters& registers = setup_->registers;
  if (!registers.frame_count) return NotFoundError("No frame count register is found");
  const RegisterRef reg = {"sensor", "FRAME_COUNT", static_cast<uint32_t>(*registers.frame_count)};
  ASSIGN_OR_RETURN(const uint64_t value, client_->RegisterRead(kBlock, reg));
  // A wide register has the count in its upper byte: 0x05A0 gives 5.
  return static_cast<uint32_t>(registers.HasWideRegisters() ? value >> 8 & 0xFF : value);
}

Status SensorBus::LogRegister(uint64_t address) {
  ASSIGN_OR_RETURN(const uint64_t value, client_->RegisterRead(kBlock, address));
  LOG(INFO) << fmt::format("{} 0x{:x} 0x{:x}", setup_->name, address, value);
  return OkStatus();
}

Status SensorBus::ReadRegisters(uint64_t first_address, size_t count) {
  LOG(INFO) << setup_->name << " reading settings: ";
  // Stops at the first read that fails, so the log may end early.
  for (size_t i = 0; i < count; ++i) RETURN_IF_ERROR(LogRegister(first_address + i));
  return OkStatus();
}

Status SensorBus::ReadSettingsFromFile() {
  std::ifstream file(DevicePath(kReadSettingsPath));
  if (!file) {
    LOG(WARNING) << setup_->name << " failed to open read setting file " << kReadSettingsPath;
    // The file is optional, so its absence is no error.
    return OkStatus();
  }
  LOG(INFO) << setup_->name << " reading settings: ";
  // Takes hexadecimal addresses separated by white space, with or without 0x. The first word that
  // is not such a number, or does not fit 32 bits, ends the loop like the end of the file.
  for (uint32_t address = 0; file >> std::hex >> address;) RETURN_IF_ERROR(LogRegister(address));
  return OkStatus();
}

std::shared_ptr<const ExpressionNode> MakeFenceTrigger(std::shared_ptr<QmisFence> fence) {
  // The node shares ownership of the fence, which therefore lives at least as long as the
  // expression that waits for it.
  return std::make_shared<const ExpressionNode>(ExpressionNode{.trigger_fence = std::move(fence)});
}

}  // namespace rezaz

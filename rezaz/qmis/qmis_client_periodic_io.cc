// The client's periodic I/O.
#include <unistd.h>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/qmis/command_channel.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

// The bound is inclusive: 380us passes and 379us is refused. CheckRounds spells the limit out as
// 0.38ms in its message, so the two have to change together.
constexpr Duration kShortestPeriod = Microseconds(380);

// Both submit calls pass through here before they build a packet. The poll timeouts of one round
// are added up and must stay strictly below the period: polls of 2ms and 3ms make 5ms, so a period
// of exactly 5ms is refused.
Status CheckRounds(Duration period, const IoEntryVec& list) {
  if (period < kShortestPeriod)
    return InvalidArgumentErrorBuilder() << "Period can not be less than 0.38ms (specified: " << period << ")";
  RETURN_IF_ERROR(list.CheckRunnable());
  Duration polling;
  for (const qmis_io_entry& entry : list.entries) {
    // For a poll, extra is read as a timeout in whole milliseconds; entries of other types add
    // nothing to the sum.
    if (entry.type == QMIS_IO_POLL) polling += Milliseconds(static_cast<int64_t>(entry.extra));
  }
  if (polling < period) return OkStatus();
  return InvalidArgumentErrorBuilder()
         << "Total polling timeout duration must be smaller than period (total_polling_timeout specified: "
         << ToInt64Nanoseconds(polling) << ", period specified: " << period << ")";
}

// Takes a channel instead of a client, so that the buffer's cleanup can call it while holding no
// client.
Status CancelShared(const CommandChannel& channel, int64_t id) {
  qmis_cmd_periodic_io_cancel packet{{QMIS_CMD_ID_SHARED_PERIODIC_IO_CANCEL}, id};
  return channel.Send("PeriodicIoSharedBufferCancel", packet.header);
}

// The cleanup of the result buffer, which may outlive the client.
struct PeriodicIoSharedBufferCancel {
  // Weak, so that a result buffer held for long does not keep the channel alive.
  std::weak_ptr<CommandChannel> weak_channel;
  // A copy, because it is logged even when the channel no longer exists.
  std::string name;
  int64_t id = 0;
  // Closed by the call operator. The struct has no destructor, so copying or moving it closes
  // nothing.
  int fd = -1;

  void operator()(Buffer&) const {
    LOG(INFO) << name << " free buffer, id: " << id;
    // The locked pointer lives until the end of the whole if chain, which keeps the channel alive
    // while the cancel is being sent.
    if (const auto channel = weak_channel.lock(); channel == nullptr) {
      LOG(WARNING) << name << " QmisClient already destroyed, skipping cancel ioctl for buffer id: " << id;
    } else if (const Status status = CancelShared(*channel, id); !status.ok()) {
      LOG(ERROR) << name << " failed to free buffer: " << status;
    } else {
      LOG(INFO) << "success to free buffer";
    }
    // Reached from each branch above, so a failed or skipped cancel does not leak the descriptor.
    close(fd);
  }
};

}  // namespace

StatusOr<int64_t> QmisClient::PeriodicIoSubmit(const PeriodicIo& request) {
  // Must come before the cast to uint32_t below, which would turn a negative size into a huge one.
  if (request.batch_size < 1)
    return InvalidArgumentError(StrCat("Batch size can not be less than 1 (specified: ", request.batch_size, ")"));
  RETURN_IF_ERROR(CheckRounds(request.period, request.entries));
  if (!request.emit_success_event_id.Has(QMIS_EVENT_PERIODIC)) {
    return InvalidArgumentErrorBuilder() << "Periodic IO flag not set in success event ID "
                                         << request.emit_success_event_id;
  }
  // Both flags are needed: an ID with QMIS_EVENT_PERIODIC alone passes as the success ID but is
  // refused here.
  if (!request.emit_error_event_id.Has(QMIS_EVENT_PERIODIC | QMIS_EVENT_ERROR)) {
    return InvalidArgumentErrorBuilder() << "Periodic IO error flag not set in error event ID "
                                         << request.emit_error_event_id;
  }
  // The packet carries the address of the request's entries, not a copy, so they must stay in
  // place until Send returns.
  qmis_cmd_periodic_io packet{.header = {QMIS_CMD_ID_PERIODIC_IO_SUBMIT},
                              .batch_size = static_cast<uint32_t>(request.batch_size),
                              .period_ns = static_cast<uint64_t>(ToInt64Nanoseconds(request.period)),
                              .num_entries = std::ssize(request.entries.entries),
                              .entries = qmis_address(request.entries.entries.data()),
                              .emit_success_event_id = ToKernelEventId(request.emit_success_event_id, GetDeviceId()),
                              .emit_error_event_id = ToKernelEventId(request.emit_error_event_id, GetDeviceId())};
  RETURN_IF_ERROR(channel_->Send("PeriodicIoSubmit", packet.header));
  // Filled in by the command, hence read only after Send succeeded.
  return +packet.periodic_io_id;
}

Status QmisClient::PeriodicIoCancel(int64_t periodic_io_id) {
  qmis_cmd_periodic_io_cancel packet{{QMIS_CMD_ID_PERIODIC_IO_CANCEL}, periodic_io_id};
  return channel_->Send("PeriodicIoCancel", packet.header);
}

// Takes no batch size and no event IDs, since the rounds report through the returned buffer. That
// buffer also controls the lifetime: dropping it cancels the I/O.
StatusOr<SharedMemoryPeriodicIoResult> QmisClient::SharedMemoryPeriodicIoSubmit(const SharedMemoryPeriodicIo& request) {
  RETURN_IF_ERROR(CheckRounds(request.period, request.entries));
  qmis_cmd_shared_periodic_io packet{.header = {QMIS_CMD_ID_SHARED_PERIODIC_IO_SUBMIT},
                                     .period_ns = static_cast<uint64_t>(ToInt64Nanoseconds(request.period)),
                                     .num_entries = std::ssize(request.entries.entries),
                                     .entries = qmis_address(request.entries.entries.data()),
                                     .user_word = request.user_word};
  RETURN_IF_ERROR(channel_->Send("SharedMemoryPeriodicIoSubmit", packet.header));
  const int64_t id = packet.info.periodic_io_id;
  const int fd = packet.info.shared_buffer_info.dma_fd;
  const uint64_t size = packet.info.shared_buffer_info.size;
  // The command itself succeeded, so the periodic I/O already exists and has to be cancelled by
  // its ID. The result of that cancel is ignored because the caller gets the error about the
  // descriptor.
  if (fd < 0) {
    CancelShared(*channel_, id).IgnoreError();
    return InternalError(StrCat(channel_->FailureText("SharedMemoryPeriodicIoSubmit"), ": dma_fd=", fd));
  }
  auto results = std::make_shared<QmisBuffer>(
      fd, size, size, BufferProperties{.transport = BufferTransport::kDmaBuf, .cpu_access = true},
      done_fence_factory());
  // From here on the cleanup has the duty to cancel the I/O and close fd. The shared channel_
  // becomes a weak pointer in this initializer.
  results->AddCleanup(PeriodicIoSharedBufferCancel{channel_, channel_->name(), id, fd}, /*of_memory=*/true);
  return SharedMemoryPeriodicIoResult{
      id, request.user_word, {packet.info.reserved[0], packet.info.reserved[1]}, std::move(results), request.entries};
}

}  // namespace rezaz

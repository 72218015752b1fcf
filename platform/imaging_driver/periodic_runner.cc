#include "platform/imaging_driver/periodic_runner.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/android/dma_buffer.h"
#include "platform/android/log.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/transaction_scheduler.h"

namespace imaging_driver {
namespace {

constexpr size_t kSharedBufferSize = 64 * 1024;

}  // namespace

int PeriodicRunner::Start(const qmis_cmd_periodic_io& request) {
  if (request.batch_size == 0) return -EINVAL;
  const platform::MutexLock lock(mutex_);
  if (const int error = Load(request.period_ns, request.entries, request.num_entries); error != 0) return error;
  constexpr uint64_t kRoom = QMIS_MAX_EVENT_PAYLOAD - sizeof(qmis_transaction_response_header);
  if (program_.results_size() > kRoom / request.batch_size) return -E2BIG;
  batch_size_ = request.batch_size;
  success_event_id_ = request.emit_success_event_id;
  error_event_id_ = request.emit_error_event_id;
  ScheduleRound();
  return 0;
}

int PeriodicRunner::Start(qmis_cmd_shared_periodic_io& request) {
  const platform::MutexLock lock(mutex_);
  if (const int error = Load(request.period_ns, request.entries, request.num_entries); error != 0) return error;
  if (program_.results_size() > kSharedBufferSize - sizeof(qmis_shared_periodic_io_head)) return -E2BIG;
  shared_buffer_ = Descriptor(platform::AllocateDmaBuffer("qmis-periodic-io", kSharedBufferSize));
  Descriptor callers_copy = Descriptor::Duplicate(shared_buffer_.get());
  if (!callers_copy.valid()) return -ENOMEM;
  request.info.shared_buffer_info.size = kSharedBufferSize;
  request.info.shared_buffer_info.dma_fd = callers_copy.release();
  ScheduleRound();
  return 0;
}

int PeriodicRunner::Load(uint64_t period_ns, uint64_t entries, int64_t num_entries) {
  if (!node_.AcceptsIo()) return -ENODEV;
  period_ = Nanoseconds(period_ns);
  if (period_.count() <= 0) return -EINVAL;
  next_round_ = BootTime();
  return program_.Load(entries, num_entries);
}

void PeriodicRunner::Cancel() {
  const platform::MutexLock lock(mutex_);
  cancelled_ = true;
  shared_buffer_ = {};
}

// Rounds that were missed are left out, as a timer does.
void PeriodicRunner::ScheduleRound() {
  next_round_ = std::max(next_round_ + period_, BootTime());
  node_.worker().RunAt(next_round_, [self = shared_from_this()] { self->RunRound(); });
}

void PeriodicRunner::RunRound() {
  const platform::MutexLock lock(mutex_);
  if (cancelled_) return;
  const int error = program_.Run(node_, batch_);
  if (error != 0 || ++rounds_ % batch_size_ == 0) {
    const IoResults results = std::exchange(batch_, {});
    if (const uint64_t event_id = error == 0 ? success_event_id_ : error_event_id_; event_id != 0) {
      node_.machine().transactions().Raise(event_id, results.EventPayload(id_, error));
    }
    if (error == 0 && shared_buffer_.valid()) Share(results);
  }
  if (error == 0) ScheduleRound();
}

// The head comes last: who sees the new round count sees its bytes.
void PeriodicRunner::Share(const IoResults& results) const {
  const qmis_shared_periodic_io_head head{.rounds = rounds_, .time_ns = BootTime().count()};
  if (pwrite(shared_buffer_.get(), results.bytes().data(), results.bytes().size(), sizeof(head)) < 0 ||
      pwrite(shared_buffer_.get(), &head, sizeof(head), 0) < 0) {
    PLOG(ERROR) << "Periodic I/O " << id_ << " cannot write its buffer";
  }
}

}  // namespace imaging_driver

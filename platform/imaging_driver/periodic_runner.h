// One periodic I/O of the simulated driver: runs a list of entries on its device's worker, period after period.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/imaging_driver/descriptor.h"
#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/io_program.h"
#include "platform/imaging_driver/qmis_uapi.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

class DeviceNode;

// Started once, in one of its two forms; the first error ends it. Errors are negative errno values.
class PeriodicRunner : public std::enable_shared_from_this<PeriodicRunner> {
 public:
  PeriodicRunner(DeviceNode& node, int64_t id) : node_(node), id_(id) {}

  int Start(const qmis_cmd_periodic_io& request);   // an event carries the reads of each batch of rounds
  int Start(qmis_cmd_shared_periodic_io& request);  // a buffer holds those of the latest round

  // No round runs after it has returned.
  void Cancel();

 private:
  int Load(uint64_t period_ns, uint64_t entries, int64_t num_entries) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ScheduleRound() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void RunRound();
  void Share(const IoResults& results) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  DeviceNode& node_;
  const int64_t id_;
  IoProgram program_;
  Nanoseconds period_{};
  uint32_t batch_size_ = 1;
  uint64_t success_event_id_ = 0;
  uint64_t error_event_id_ = 0;

  platform::Mutex mutex_;  // held for a whole round
  Descriptor shared_buffer_ ABSL_GUARDED_BY(mutex_);
  Nanoseconds next_round_ ABSL_GUARDED_BY(mutex_){};
  uint64_t rounds_ ABSL_GUARDED_BY(mutex_) = 0;
  IoResults batch_ ABSL_GUARDED_BY(mutex_);
  bool cancelled_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace imaging_driver

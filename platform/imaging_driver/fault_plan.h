// The faults that a test has planned for one device, and the count of the commands that the device received.
#pragma once

#include <cstdint>
#include <optional>

#include "absl/container/flat_hash_map.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

// Thread-safe. A new plan for a command or an event replaces the earlier one.
class FaultPlan {
 public:
  // In place of a command: a transaction that was accepted, when it runs.
  static constexpr uint32_t kTransactionRun = ~0u;

  void FailCommand(uint32_t command, int32_t ret_code, int times, int granted_first = 0);
  void HoldEvent(uint32_t code, int times);
  int CommandCount(uint32_t command) const;  // refused ones too

  // The device's side.
  std::optional<int32_t> OnCommand(uint32_t command);  // the answer that replaces the command
  bool TakeHeldEvent(uint32_t code);                   // true: this occurrence is lost

 private:
  struct CommandRecord {
    int received = 0;
    int grants_left = 0;
    int refusals_left = 0;
    int32_t ret_code = 0;
  };

  mutable platform::Mutex mutex_;
  absl::flat_hash_map<uint32_t, CommandRecord> commands_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_map<uint32_t, int> held_events_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace imaging_driver

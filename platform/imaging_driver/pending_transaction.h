// A transaction as the simulated driver keeps it between its submission and its end: what it waits for, what it runs
// and whom it tells. Errors are negative errno values.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/imaging_driver/descriptor.h"
#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/event_table.h"
#include "platform/imaging_driver/io_program.h"
#include "platform/imaging_driver/qmis_uapi.h"

namespace imaging_driver {

class DeviceNode;

// The trigger's functions are called under the scheduler's lock; the rest does not change after Load.
class PendingTransaction {
 public:
  enum class Readiness { kWaiting, kReady, kFailed };

  PendingTransaction(DeviceNode& node, int client, int64_t id) : node_(node), client_(client), id_(id) {}

  // Copies what it needs of the caller's memory and descriptors.
  int Load(const qmis_transaction_info& info);

  // Compares the counters with the events so far; -ENOENT when one has passed.
  int Arm(const EventTable& events);

  // Once the submission stands: gives the caller the descriptors of the fences that were made for it.
  void HandOverFences(qmis_transaction_info& info);

  DeviceNode& node() const { return node_; }
  int client() const { return client_; }
  int64_t id() const { return id_; }
  bool repeats() const { return repeats_; }
  bool runs_on_the_spot() const { return event_context_ && delay_.count() == 0; }  // otherwise on the worker
  Nanoseconds delay() const { return delay_; }
  const std::vector<int64_t>& nested_ids() const { return nested_ids_; }

  // The trigger.
  bool WaitsFor(uint64_t event_id) const;
  bool OnEvent(uint64_t event_id, int64_t count);  // whether it counted
  void AddPendingFences(std::vector<int>& fds) const;
  Readiness Evaluate();  // looks at the fences; a repeating trigger is armed again when it answers kReady
  int trigger_error() const { return trigger_error_; }

  int Run(IoResults& results) const;
  uint64_t EmittedEvent(int error) const { return error == 0 ? success_event_id_ : error_event_id_; }  // 0: none
  void SignalFences(int error) const;

 private:
  // An event, a fence, or an event that counts once the fence has signalled.
  struct Condition {
    uint64_t event_id = 0;
    int64_t counter = QMIS_COUNTER_NEXT;
    Descriptor fence = {};
    bool fence_signalled = false;
    bool met = false;
  };
  struct Step {
    DeviceNode* node = nullptr;
    IoProgram program;
  };
  struct MadeFence {
    static constexpr int kCompletion = -1;
    int node_index = kCompletion;
    Descriptor fence;
    Descriptor signal;
  };

  int LoadSteps(const qmis_transaction_info& info);
  int AddStep(DeviceNode* node, uint64_t entries, int64_t count);
  int LoadTrigger(const qmis_transaction_info& info);
  int AddCondition(uint64_t event_id, int64_t counter, int fence_fd);
  int LoadCompletionFences(const qmis_transaction_info& info);
  const MadeFence* MakeFenceFor(int node_index);  // null when descriptors have run out
  void LookAtFence(Condition& condition);

  DeviceNode& node_;
  const int client_;
  const int64_t id_;

  std::vector<Condition> conditions_;
  bool any_condition_ = false;  // otherwise all of them
  bool level_triggered_ = false;
  bool repeats_ = false;
  int trigger_error_ = 0;
  std::vector<int64_t> nested_ids_;

  std::vector<Step> steps_;  // the own device's first
  bool skip_powered_off_ = false;
  bool event_context_ = false;
  Nanoseconds delay_{};

  uint64_t success_event_id_ = 0;
  uint64_t error_event_id_ = 0;
  std::vector<Descriptor> signal_ends_;
  std::vector<MadeFence> made_fences_;
};

}  // namespace imaging_driver

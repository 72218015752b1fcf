// One simulated device behind /dev/qmis-<name>: its power, registers, memory and threads, and the model that gives the
// registers their meaning. The machine owns the nodes; programs reach them through a NodeClient.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "platform/imaging_driver/address_space.h"
#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/fault_plan.h"
#include "platform/imaging_driver/job_thread.h"
#include "platform/imaging_driver/qmis_uapi.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

class NodeClient;

// Thread-safe. Errors are negative errno values.
class DeviceNode final : public DeviceHost {
 public:
  // Where the accesses to a block end up.
  struct BlockOwner {
    DeviceNode* node = nullptr;  // null: no such block
    int block = 0;
  };

  DeviceNode(Machine& machine, DeviceDescription description);
  ~DeviceNode() override;

  // Replaces the register file that a node starts with. Before the device is used.
  void SetModel(std::unique_ptr<DeviceModel> model);
  std::unique_ptr<NodeClient> Open();  // null and errno on failure

  // The first user powers the model on, the last one off.
  void AddPowerUser();
  void RemovePowerUser();
  int Suspend();
  int Resume();
  qmis_device_state state() const { return state_; }
  bool AcceptsIo() const;  // the top device needs no power

  BlockOwner FindBlock(int block);
  AddressSpace& memory() { return memory_; }
  void Disenroll(uint64_t address);  // the memory stays until the engine has left it
  JobThread& worker() { return worker_; }
  FaultPlan& faults() { return faults_; }
  void StopThreads();

  Machine& machine() override { return machine_; }
  const DeviceDescription& description() const override { return description_; }
  DeviceModel& model() override { return *model_; }
  RegisterBank& bank(int block) override;
  bool IsPowered() const override { return state_ == QMIS_DEVICE_ON; }
  platform::Mutex& mutex() override ABSL_LOCK_RETURNED(mutex_) { return mutex_; }
  void RaiseEvent(uint32_t code, uint32_t flags = QMIS_EVENT_HW, std::optional<Nanoseconds> time = {}) override;
  bool RaiseEventIf(absl::FunctionRef<bool()> may_raise, uint32_t code) override;
  bool QueuesEvent(uint32_t device_id, uint32_t code) override;
  std::span<std::byte> Dma(uint64_t address, size_t size) override;
  size_t DmaSizeFrom(uint64_t address) override;
  MemoryKey Key(uint64_t address) override;
  void Run(std::function<void()> job) override;
  void RunAt(Nanoseconds time, std::function<void()> job) override;

 private:
  void EnterState(qmis_device_state state) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  Machine& machine_;
  const DeviceDescription description_;
  std::deque<RegisterBank> banks_;  // by block id
  AddressSpace memory_;
  FaultPlan faults_;

  std::once_flag blocks_resolved_;
  std::vector<BlockOwner> block_owners_;

  platform::Mutex mutex_;  // guards what the model holds too; never held together with another node's
  std::unique_ptr<DeviceModel> model_;
  int power_users_ ABSL_GUARDED_BY(mutex_) = 0;
  std::atomic<qmis_device_state> state_ = QMIS_DEVICE_OFF;

  JobThread worker_;  // transactions and periodic I/O
  JobThread engine_;  // the model's work
};

}  // namespace imaging_driver

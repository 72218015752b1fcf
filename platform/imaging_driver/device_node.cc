#include "platform/imaging_driver/device_node.h"

#include <sys/eventfd.h>

#include <cerrno>
#include <string>
#include <utility>

#include "platform/android/log.h"
#include "platform/imaging_driver/descriptor.h"
#include "platform/imaging_driver/event_table.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/node_client.h"
#include "platform/imaging_driver/transaction_scheduler.h"

namespace imaging_driver {

DeviceNode::DeviceNode(Machine& machine, DeviceDescription description)
    : machine_(machine),
      description_(std::move(description)),
      banks_(description_.blocks.size()),
      model_(std::make_unique<DeviceModel>(*this)),
      worker_("SimTx:" + description_.name),
      engine_("SimHw:" + description_.name) {}

DeviceNode::~DeviceNode() = default;

void DeviceNode::SetModel(std::unique_ptr<DeviceModel> model) {
  const platform::MutexLock lock(mutex_);
  model_ = std::move(model);
}

std::unique_ptr<NodeClient> DeviceNode::Open() {
  Descriptor fd(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK | EFD_SEMAPHORE));
  return fd.valid() ? std::make_unique<NodeClient>(*this, std::move(fd)) : nullptr;
}

void DeviceNode::AddPowerUser() {
  const platform::MutexLock lock(mutex_);
  if (power_users_++ == 0) EnterState(QMIS_DEVICE_ON);
}

void DeviceNode::RemovePowerUser() {
  worker_.Drain();  // what was submitted to a powered device reaches it
  const platform::MutexLock lock(mutex_);
  if (--power_users_ > 0) return;
  EnterState(QMIS_DEVICE_OFF);
  machine_.events().ForgetSoftwareCounters(description_.id);
}

int DeviceNode::Suspend() {
  worker_.Drain();
  const platform::MutexLock lock(mutex_);
  if (state_ != QMIS_DEVICE_ON) return -EALREADY;
  EnterState(QMIS_DEVICE_SUSPENDED);
  return 0;
}

int DeviceNode::Resume() {
  const platform::MutexLock lock(mutex_);
  if (state_ == QMIS_DEVICE_OFF) return -ENODEV;
  EnterState(QMIS_DEVICE_ON);
  return 0;
}

void DeviceNode::EnterState(qmis_device_state state) {
  model_->mutex().AssertHeld();  // is this node's
  const bool was_on = state_.exchange(state) == QMIS_DEVICE_ON;
  if (was_on == (state == QMIS_DEVICE_ON)) return;
  if (!was_on) return model_->PowerOn();
  model_->PowerOff();
  for (RegisterBank& bank : banks_) bank.Clear();
}

bool DeviceNode::AcceptsIo() const { return IsPowered() || description_.type == DeviceType::kTop; }

DeviceNode::BlockOwner DeviceNode::FindBlock(int block) {
  std::call_once(blocks_resolved_, [this] {
    for (const std::string& name : description_.blocks) {
      if (name.starts_with('@')) {
        const size_t colon = name.find(':');
        block_owners_.push_back({machine_.Find(name.substr(1, colon - 1)), std::stoi(name.substr(colon + 1))});
      } else {
        block_owners_.push_back({this, static_cast<int>(block_owners_.size())});
      }
    }
  });
  if (description_.type == DeviceType::kI2c) block = 0;
  return block >= 0 && std::cmp_less(block, block_owners_.size()) ? block_owners_[block] : BlockOwner{};
}

RegisterBank& DeviceNode::bank(int block) {
  const BlockOwner owner = FindBlock(block);
  CHECK(owner.node != nullptr) << description_.name << " has no block " << block;
  return owner.node->banks_[owner.block];
}

void DeviceNode::Disenroll(uint64_t address) {
  machine_.DropCompressed(Key(address).inode);
  engine_.Run([mapping = memory_.Unmap(address)] {});
}

void DeviceNode::StopThreads() {
  worker_.Stop();
  engine_.Stop();
}

void DeviceNode::RaiseEvent(uint32_t code, uint32_t flags, std::optional<Nanoseconds> time) {
  if (faults_.TakeHeldEvent(code)) return;
  machine_.transactions().Raise(qmis_event_id(flags, description_.id, code), {}, time);
}

bool DeviceNode::RaiseEventIf(absl::FunctionRef<bool()> may_raise, uint32_t code) {
  TransactionScheduler::DueList due;
  {
    Wakeups wakeups;
    const platform::MutexLock lock(mutex_);
    if (!may_raise()) return false;
    if (faults_.TakeHeldEvent(code)) return true;
    due = machine_.transactions().Queue(qmis_event_id(QMIS_EVENT_HW, description_.id, code), {}, wakeups);
  }
  machine_.transactions().Start(due);
  return true;
}

bool DeviceNode::QueuesEvent(uint32_t device_id, uint32_t code) {
  return machine_.events().IsQueuedBy(description_.id, qmis_event_id(QMIS_EVENT_HW, device_id, code));
}

std::span<std::byte> DeviceNode::Dma(uint64_t address, size_t size) {
  const std::span<std::byte> mapped = memory_.Find(address).bytes;
  if (size <= mapped.size()) return mapped.first(size);
  const qmis_page_fault_payload fault{.address = address + mapped.size(), .flags = 0};
  Wakeups wakeups;
  machine_.events().Post(qmis_event_id(0, description_.id, QMIS_CODE_PAGE_FAULT), std::as_bytes(std::span(&fault, 1)),
                         wakeups);
  return {};
}

size_t DeviceNode::DmaSizeFrom(uint64_t address) { return memory_.Find(address).bytes.size(); }

MemoryKey DeviceNode::Key(uint64_t address) { return memory_.Find(address).key; }

void DeviceNode::Run(std::function<void()> job) { engine_.Run(std::move(job)); }

void DeviceNode::RunAt(Nanoseconds time, std::function<void()> job) { machine_.timeline().RunAt(time, std::move(job)); }

}  // namespace imaging_driver

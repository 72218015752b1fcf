/*
 * Builds the simulated devices from a product's description and carries frames between them. The
 * constructor makes the camera modules, the nodes and then the models; the destructor stops what
 * runs before the members go. Producers queue frames with PutLink under a consumer and DMA number,
 * and TakeLink waits for them; compressed images lie in a map by memory key. Both stores share
 * frames_mutex_, and one condition variable serves the readers of every link.
 */
#include "platform/imaging_driver/machine.h"

#include <algorithm>

#include "platform/android/log.h"
#include "platform/android/properties.h"
#include "platform/android/simulated_world.h"
#include "platform/imaging_driver/device_table.h"
#include "platform/imaging_driver/event_table.h"
#include "platform/imaging_driver/posix.h"
#include "platform/imaging_driver/products.h"
#include "platform/imaging_driver/transaction_scheduler.h"

namespace imaging_driver {
namespace {

constexpr size_t kMaxFramesOnLink = 16;  // the longest batch

struct Installed {
  platform::Mutex mutex;
  std::unique_ptr<Machine> machine ABSL_GUARDED_BY(mutex);
};

// Never destroyed: devices may still be open when the process ends.
Installed& GetInstalled() {
  static Installed& installed = *std::make_unique<Installed>().release();
  return installed;
}

}  // namespace

MachineOptions MachineOptions::FromProperties() {
  return {.speed = platform::PositiveSimProperty("speed", MachineOptions().speed),
          .eeprom_dir = android::base::GetProperty("vendor.camera.sim.eeprom_dir", ""),
          .device = android::base::GetProperty("ro.hardware", MachineOptions().device)};
}

Machine::Machine(MachineOptions options)
    : options_(std::move(options)),
      events_(std::make_unique<EventTable>()),
      transactions_(std::make_unique<TransactionScheduler>(*events_)) {
  const ProductHardware* const product = FindProductHardware(options_.device);
  if (product == nullptr) LOG(ERROR) << "products.cc has no hardware for " << options_.device << ": it has no cameras";
  if (product != nullptr) {
    for (const CameraModuleSpec& spec : product->modules) modules_.emplace_back(spec);
  }
  const std::vector<DeviceRow> table = DeviceTable(product);
  // All nodes exist before the first model is made, so a model can look up the others while it is
  // constructed. Row i of the table belongs to nodes_[i].
  for (const DeviceRow& row : table) nodes_.push_back(std::make_unique<DeviceNode>(*this, row.description));
  for (size_t i = 0; i < table.size(); ++i) nodes_[i]->SetModel(table[i].make_model(*nodes_[i]));
}

// Jobs of one node reach into the others, so every thread ends before the first node goes.
Machine::~Machine() {
  {
    const platform::MutexLock lock(frames_mutex_);
    // Set under the mutex, so that a reader in TakeLink either sees it before it waits or is
    // already waiting when the signal comes.
    ending_ = true;
  }
  link_filled_.SignalAll();
  timeline_.Stop();
  transactions_->Stop();
  for (const auto& node : nodes_) node->StopThreads();
}

Machine& Machine::Get() {
  Installed& installed = GetInstalled();
  const platform::MutexLock lock(installed.mutex);
  if (installed.machine == nullptr) installed.machine = std::make_unique<Machine>(MachineOptions::FromProperties());
  return *installed.machine;
}

void Machine::Replace(std::unique_ptr<Machine> machine) {
  Installed& installed = GetInstalled();
  const platform::MutexLock lock(installed.mutex);
  CHECK(installed.machine == nullptr || !installed.machine->events().HasClients()) << "A device is still open";
  // The old machine leaves in the parameter, which is destroyed after the lock, so its destructor
  // runs without the mutex held.
  installed.machine.swap(machine);
}

DeviceNode* Machine::Find(std::string_view name) {
  const auto found = std::ranges::find_if(nodes_, [&](const auto& node) { return node->description().name == name; });
  return found == nodes_.end() ? nullptr : found->get();
}

DeviceNode* Machine::FindById(uint32_t device_id) {
  const auto found =
      std::ranges::find_if(nodes_, [&](const auto& node) { return node->description().id == device_id; });
  return found == nodes_.end() ? nullptr : found->get();
}

DeviceNode& Machine::node(std::string_view name) {
  DeviceNode* const found = Find(name);
  CHECK(found != nullptr) << "No device " << name;
  return *found;
}

CameraModule& Machine::module(std::string_view sensor) {
  const auto found =
      std::ranges::find(modules_, sensor, [](const CameraModule& module) { return module.spec().sensor; });
  CHECK(found != modules_.end()) << "No module has the sensor " << sensor;
  return *found;
}

void Machine::PutLink(int consumer_ip, int dma, YuvFramePtr frame) {
  const platform::MutexLock lock(frames_mutex_);
  std::deque<YuvFramePtr>& waiting = links_[{consumer_ip, dma}];
  // A full link loses its oldest frame: with 16 waiting, the 17th pushes out the first, and the
  // producer does not wait for room.
  if (waiting.size() == kMaxFramesOnLink) waiting.pop_front();
  waiting.push_back(std::move(frame));
  // All readers wake, since those of other links wait on the same variable and a single signal
  // could reach the wrong one.
  link_filled_.SignalAll();
}

YuvFramePtr Machine::TakeLink(int consumer_ip, int dma, Nanoseconds timeout, const std::function<bool()>& give_up) {
  platform::MutexLock lock(frames_mutex_);
  // The reference stays good while the wait releases the mutex: map entries do not move, and
  // FlushLink empties the queue but leaves its entry.
  std::deque<YuvFramePtr>& waiting = links_[{consumer_ip, dma}];
  // This calls give_up with frames_mutex_ held, so give_up must not use the functions here that
  // lock it.
  const auto unwanted = [&] {
    frames_mutex_.AssertHeld();
    return ending_ || (give_up != nullptr && give_up());
  };
  const auto limit = std::chrono::duration_cast<Nanoseconds>(timeout * TimeoutScale());
  link_filled_.WaitFor(frames_mutex_, limit, [&] { return unwanted() || !waiting.empty(); });
  // Giving up wins over a frame that has come, which then stays queued.
  if (unwanted() || waiting.empty()) return nullptr;
  YuvFramePtr frame = std::move(waiting.front());
  waiting.pop_front();
  return frame;
}

void Machine::WakeLinkReaders() {
  // Taking the mutex closes the gap between a reader's test of give_up and its wait, in which the
  // signal would be lost.
  const platform::MutexLock lock(frames_mutex_);
  link_filled_.SignalAll();
}

void Machine::FlushLink(int consumer_ip, int dma) {
  const platform::MutexLock lock(frames_mutex_);
  if (const auto link = links_.find({consumer_ip, dma}); link != links_.end()) link->second.clear();
}

void Machine::KeepCompressed(MemoryKey key, StoredFrame frame) {
  const platform::MutexLock lock(frames_mutex_);
  // A key with inode 0 is not stored, so Compressed gives an empty StoredFrame for it.
  if (key.inode != 0) compressed_[key] = std::move(frame);
}

StoredFrame Machine::Compressed(MemoryKey key) {
  const platform::MutexLock lock(frames_mutex_);
  const auto found = compressed_.find(key);
  // The copy shares ownership of the image, which outlives a DropCompressed for the caller.
  return found == compressed_.end() ? StoredFrame{} : found->second;
}

void Machine::DropCompressed(uint64_t inode) {
  const platform::MutexLock lock(frames_mutex_);
  std::erase_if(compressed_, [&](const auto& image) { return image.first.inode == inode; });
}

void Machine::FailCommand(std::string_view device, uint32_t command, int32_t ret_code, int times) {
  node(device).faults().FailCommand(command, ret_code, times);
}

void Machine::HoldEvent(std::string_view device, uint32_t code, int times) {
  node(device).faults().HoldEvent(code, times);
}

int Machine::CommandCount(std::string_view device, uint32_t command) {
  return node(device).faults().CommandCount(command);
}

}  // namespace imaging_driver

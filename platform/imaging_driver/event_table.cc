#include "platform/imaging_driver/event_table.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/imaging_driver/job_thread.h"

namespace imaging_driver {
namespace {

constexpr uint64_t kInterruptBits = QMIS_EVENT_CONTROL_IRQ | QMIS_EVENT_CONTROL_IRQ_ONCE;

bool IsHardwareEvent(uint64_t event_id) { return (qmis_event_flags(event_id) & QMIS_EVENT_HW) != 0; }

// Every client of the device gets these.
bool IsDeviceError(uint64_t event_id) {
  const uint32_t code = qmis_event_code(event_id);
  return qmis_event_flags(event_id) == 0 && code >= QMIS_CODE_PAGE_FAULT && code <= QMIS_CODE_IN_BAND_INTERRUPT;
}

uint64_t ControlOf(const absl::flat_hash_map<uint64_t, uint64_t>& controls, uint64_t event_id) {
  const auto found = controls.find(event_id);
  return found == controls.end() ? 0 : found->second;
}

// Every queue that fills is owed one wake-up, which may still be on its way when the queue is empty again.
void TakeWakeup(int client) {
  pollfd entry{.fd = client, .events = POLLIN};
  for (eventfd_t ignored = 0; eventfd_read(client, &ignored) != 0 && errno == EAGAIN;) poll(&entry, 1, -1);
}

}  // namespace

Wakeups::~Wakeups() {
  for (const int client : clients_) eventfd_write(client, 1);
}

void EventTable::AddClient(int client, uint32_t device_id) {
  const platform::MutexLock lock(mutex_);
  clients_[client].device_id = device_id;
}

std::vector<uint64_t> EventTable::RemoveClient(int client) {
  const platform::MutexLock lock(mutex_);
  std::vector<uint64_t> withdrawn;
  Client& leaving = clients_.at(client);
  for (const auto controls = leaving.controls; const auto& [event_id, control] : controls) {
    SetControl(leaving, event_id, 0, withdrawn);
  }
  if (!leaving.queue.empty()) TakeWakeup(client);  // its descriptor is about to be closed
  clients_.erase(client);
  return withdrawn;
}

bool EventTable::HasClients() const {
  const platform::MutexLock lock(mutex_);
  return !clients_.empty();
}

std::optional<uint32_t> EventTable::DeviceOf(int client) const {
  const platform::MutexLock lock(mutex_);
  const auto found = clients_.find(client);
  return found == clients_.end() ? std::nullopt : std::optional(found->second.device_id);
}

uint64_t EventTable::GetControl(int client, uint64_t event_id) const {
  const platform::MutexLock lock(mutex_);
  return ControlOf(clients_.at(client).controls, event_id);
}

std::map<uint64_t, uint64_t> EventTable::GetControls(int client) const {
  const platform::MutexLock lock(mutex_);
  const auto& controls = clients_.at(client).controls;
  return {controls.begin(), controls.end()};
}

std::vector<uint64_t> EventTable::SetControls(int client, std::span<const qmis_event_control> controls) {
  const platform::MutexLock lock(mutex_);
  std::vector<uint64_t> withdrawn;
  for (const qmis_event_control& entry : controls)
    SetControl(clients_.at(client), entry.event_id, entry.control, withdrawn);
  return withdrawn;
}

// Drivers number their frames from the moment they enable the interrupt, so the count starts anew with it.
void EventTable::SetControl(Client& client, uint64_t event_id, uint64_t control, std::vector<uint64_t>& withdrawn) {
  const bool was_enabled = IsInterruptEnabled(event_id);
  client.controls[event_id] = control;
  if (!IsHardwareEvent(event_id) || was_enabled == IsInterruptEnabled(event_id)) return;
  latest_.erase(event_id);
  if (was_enabled) withdrawn.push_back(event_id);
}

bool EventTable::IsInterruptEnabled(uint64_t event_id) const {
  return std::ranges::any_of(
      clients_, [&](const auto& entry) { return (ControlOf(entry.second.controls, event_id) & kInterruptBits) != 0; });
}

bool EventTable::IsQueuedBy(uint32_t device_id, uint64_t event_id) const {
  const platform::MutexLock lock(mutex_);
  return std::ranges::any_of(clients_, [&](const auto& entry) {
    const Client& client = entry.second;
    return client.device_id == device_id && (ControlOf(client.controls, event_id) & QMIS_EVENT_CONTROL_QUEUE) != 0;
  });
}

std::optional<EventOccurrence> EventTable::Post(uint64_t event_id, std::span<const std::byte> payload, Wakeups& wakeups,
                                                std::optional<std::chrono::nanoseconds> time) {
  const platform::MutexLock lock(mutex_);
  if (IsHardwareEvent(event_id) && !IsInterruptEnabled(event_id)) return std::nullopt;
  const EventOccurrence occurrence = Count(event_id, time);
  for (auto& [fd, client] : clients_) {
    bool wanted = IsDeviceError(event_id) && client.device_id == qmis_event_device(event_id);
    if (const auto control = client.controls.find(event_id); control != client.controls.end()) {
      wanted |= (control->second & QMIS_EVENT_CONTROL_QUEUE) != 0;
      control->second &= ~QMIS_EVENT_CONTROL_IRQ_ONCE;
    }
    if (wanted) Enqueue(fd, client, {event_id, occurrence, {payload.begin(), payload.end()}}, wakeups);
  }
  return occurrence;
}

void EventTable::PostTo(int client, uint64_t event_id) {
  Wakeups wakeups;
  const platform::MutexLock lock(mutex_);
  Enqueue(client, clients_.at(client), {event_id, Count(event_id), {}}, wakeups);
}

EventOccurrence EventTable::Count(uint64_t event_id, std::optional<std::chrono::nanoseconds> time) {
  EventOccurrence& latest = latest_[event_id];
  latest = {latest.count + 1, time.value_or(BootTime()).count()};
  return latest;
}

void EventTable::Enqueue(int fd, Client& client, Event event, Wakeups& wakeups) {
  if (client.queue.size() >= kQueueCapacity) {
    const uint64_t overflow = qmis_event_id(0, client.device_id, QMIS_CODE_QUEUE_OVERFLOW);
    if (client.queue.back().id == overflow) return;
    event = {overflow, Count(overflow), {}};
  }
  client.queue.push_back(std::move(event));
  if (client.queue.size() == 1) wakeups.Add(fd);
}

EventOccurrence EventTable::Latest(uint64_t event_id) const {
  const platform::MutexLock lock(mutex_);
  const auto found = latest_.find(event_id);
  return found == latest_.end() ? EventOccurrence{} : found->second;
}

void EventTable::ForgetSoftwareCounters(uint32_t device_id) {
  const platform::MutexLock lock(mutex_);
  absl::erase_if(latest_, [&](const auto& entry) {
    return qmis_event_device(entry.first) == device_id && !IsHardwareEvent(entry.first);
  });
}

int EventTable::Dequeue(int client, qmis_cmd_event_dequeue& packet) {
  platform::MutexLock lock(mutex_);
  std::deque<Event>& queue = clients_.at(client).queue;
  if (queue.empty()) return -ENOENT;
  const Event& event = queue.front();
  packet.event_id = event.id;
  packet.counter = event.occurrence.count;
  packet.timestamp_ns = event.occurrence.time_ns;
  packet.payload_size = event.payload.size();
  if (event.payload.size() > packet.buffer_size) return -EAGAIN;
  if (!event.payload.empty() && packet.buffer == 0) return -EFAULT;
  std::ranges::copy(event.payload, qmis_pointer<std::byte>(packet.buffer));
  queue.pop_front();
  if (!queue.empty()) return 0;
  lock.unlock();  // the events of all other devices need it meanwhile
  TakeWakeup(client);
  return 0;
}

size_t EventTable::QueueLength(int client) const {
  const platform::MutexLock lock(mutex_);
  return clients_.at(client).queue.size();
}

}  // namespace imaging_driver

// The events of all simulated devices: which interrupts are enabled, how often each event has occurred, and the queue
// of every client.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/inlined_vector.h"
#include "platform/imaging_driver/qmis_uapi.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

struct EventOccurrence {
  int64_t count = 0;  // this one included
  int64_t time_ns = 0;
};

// The clients that events were queued for; their descriptors become readable when it ends. End it after the locks that
// are held, or the woken thread runs straight into them, and do not call the table again before: the removal of a
// client may be waiting for it.
class Wakeups {
 public:
  Wakeups() = default;
  Wakeups(const Wakeups&) = delete;
  Wakeups& operator=(const Wakeups&) = delete;
  ~Wakeups();

  void Add(int client) { clients_.push_back(client); }

 private:
  absl::InlinedVector<int, 4> clients_;
};

// Clients are known by their descriptor, an eventfd of the semaphore kind, which is readable exactly while their queue
// holds something. Thread-safe; its lock is the innermost of the driver.
class EventTable {
 public:
  static constexpr size_t kQueueCapacity = 4096;

  void AddClient(int client, uint32_t device_id);
  std::vector<uint64_t> RemoveClient(int client);  // the events whose interrupt nobody has enabled any more
  bool HasClients() const;
  std::optional<uint32_t> DeviceOf(int client) const;

  uint64_t GetControl(int client, uint64_t event_id) const;
  std::map<uint64_t, uint64_t> GetControls(int client) const;                                   // by event id
  std::vector<uint64_t> SetControls(int client, std::span<const qmis_event_control> controls);  // as RemoveClient
  bool IsQueuedBy(uint32_t device_id, uint64_t event_id) const;  // by a client of that device

  // Counts the event, of now unless there is a `time`, and queues it for those who asked. Nothing for a hardware event
  // whose interrupt is off.
  std::optional<EventOccurrence> Post(uint64_t event_id, std::span<const std::byte> payload, Wakeups& wakeups,
                                      std::optional<std::chrono::nanoseconds> time = {});
  void PostTo(int client, uint64_t event_id);  // whatever its controls

  EventOccurrence Latest(uint64_t event_id) const;
  void ForgetSoftwareCounters(uint32_t device_id);

  int Dequeue(int client, qmis_cmd_event_dequeue& packet);  // the packet's answer
  size_t QueueLength(int client) const;

 private:
  struct Event {
    uint64_t id = 0;
    EventOccurrence occurrence;
    std::vector<std::byte> payload;
  };
  struct Client {
    uint32_t device_id = 0;
    absl::flat_hash_map<uint64_t, uint64_t> controls;
    std::deque<Event> queue;
  };

  // With mutex_ held.
  bool IsInterruptEnabled(uint64_t event_id) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void SetControl(Client& client, uint64_t event_id, uint64_t control, std::vector<uint64_t>& withdrawn)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  EventOccurrence Count(uint64_t event_id, std::optional<std::chrono::nanoseconds> time = {})
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Enqueue(int fd, Client& client, Event event, Wakeups& wakeups) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  mutable platform::Mutex mutex_;
  std::map<int, Client> clients_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_map<uint64_t, EventOccurrence> latest_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace imaging_driver

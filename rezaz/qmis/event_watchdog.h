// Notices hardware that has stopped sending its events. Drivers use it through QmisClientWithEventThread.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz/qmis/qmis_event.h"

namespace rezaz {

class QmisClientWithEventThread;

// Told of the event that did not arrive. An error ends the watch; after OK a periodic watch goes on.
using WatchdogHandler = std::function<Status(const EventId& missed)>;

// Deadlines of expected events, for the clients of one event thread. Without a handler a missed one is logged.
// An event counts when it comes from the client's own device or from the one that the watched id names. Thread-safe;
// handlers run without its lock and may call it.
class EventWatchdog {
 public:
  explicit EventWatchdog(std::string name);

  // Each replaces an earlier watch of the same event. Ending one that is not there is NotFound.
  Status Watch(const QmisClientWithEventThread* client, const EventId& event, Duration timeout, WatchdogHandler handler,
               bool one_shot);
  Status Unwatch(const QmisClientWithEventThread* client, const EventId& event);
  Status WatchSequence(const QmisClientWithEventThread* client, const EventId& start, const EventId& end,
                       Duration time_to_start, Duration start_to_end, WatchdogHandler handler);
  Status UnwatchSequence(const QmisClientWithEventThread* client, const EventId& start, const EventId& end);

  // The event thread's side.
  void OnEvent(const QmisClientWithEventThread* client, const EventId& event);
  std::optional<Time> GetNextDeadline();  // on the boot clock; after handling those that have passed
  void RemoveClient(const QmisClientWithEventThread* client);
  void Clear();

 private:
  using Key = std::pair<const QmisClientWithEventThread*, EventId>;
  struct EventInfo {
    Time next_expiration_time;
    Duration timeout;
    WatchdogHandler handler;
    bool one_shot = false;
    uint64_t serial = 0;  // tells a watch from its successor
  };
  struct Sequence {
    EventId end;
    Duration start_to_end;
    WatchdogHandler handler;
  };
  struct Miss {
    Key key;
    WatchdogHandler handler;
    uint64_t serial = 0;
  };
  using Watches = absl::flat_hash_map<Key, EventInfo>;

  void Arm(const Key& key, Duration timeout, WatchdogHandler handler, bool one_shot)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status Disarm(const Key& key) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Rearm(Watches::iterator watch) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Miss TakeMiss(Watches::iterator watch) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  void Report(const Miss& miss);

  const std::string name_;
  Mutex mutex_;
  Watches watched_events_ ABSL_GUARDED_BY(mutex_);                        // a handful
  absl::flat_hash_map<Key, Sequence> sequences_ ABSL_GUARDED_BY(mutex_);  // by their start event, until it arrives
  uint64_t last_serial_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace rezaz

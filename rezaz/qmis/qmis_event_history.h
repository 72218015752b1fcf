// Recording is cheap enough for every event: texts are made only for a dump.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ostream>
#include <string>
#include <string_view>

#include "absl/container/flat_hash_map.h"
#include "absl/functional/function_ref.h"
#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/qmis_event.h"

namespace rezaz {

// The latest events of a driver, for the report of a hang.
class QmisEventHistory {
 public:
  enum class ThreadSafety : int32_t { kNone = 0, kThreadSafe = 1 };

  // Keeps the latest `capacity` of all events, and the latest `per_event_capacity` of each kind; either may be 0.
  QmisEventHistory(std::string name, size_t capacity, size_t per_event_capacity, ThreadSafety thread_safety);
  void Record(const QmisEvent& event);

  // `names` maps an EventId to its name, or to a record with a `name`.
  template <typename EventMap>
  void Dump(const EventMap& names, std::ostream& out) const {
    DumpNamed(
        [&names](const EventId& id) -> std::string_view {
          const auto found = names.find(id);
          if (found == names.end()) return {};
          if constexpr (requires { found->second.name; }) {
            return found->second.name;
          } else {
            return found->second;
          }
        },
        out);
  }

 private:
  struct Entry {
    EventId id;
    int64_t counter = 0;
    int64_t timestamp_ns = 0;
  };

  void DumpNamed(absl::FunctionRef<std::string_view(const EventId&)> get_name, std::ostream& out) const;
  void Add(const Entry& entry) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Print(absl::FunctionRef<std::string_view(const EventId&)> get_name, std::ostream& out) const
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::string name_;
  const size_t capacity_;
  const size_t per_event_capacity_;
  const ThreadSafety thread_safety_;
  mutable Mutex mutex_;  // taken only by a thread-safe history
  RingBuffer<Entry> latest_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_map<EventId, RingBuffer<Entry>> latest_by_event_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz

/*
 * Keeps recent events in ring buffers, one for all events together and one for each distinct id,
 * and prints them on request. Record copies id, counter and timestamp but not the payload. In
 * thread-safe mode recording and dumping share one mutex, so Record waits while a dump is written.
 */
#include "rezaz/qmis/qmis_event_history.h"

#include <utility>

namespace rezaz {

QmisEventHistory::QmisEventHistory(std::string name, size_t capacity, size_t per_event_capacity,
                                   ThreadSafety thread_safety)
    : name_(std::move(name)),
      capacity_(capacity),
      per_event_capacity_(per_event_capacity),
      thread_safety_(thread_safety),
      latest_(static_cast<int32_t>(capacity)) {}

void QmisEventHistory::Record(const QmisEvent& event) {
  const Entry entry{event.id, event.counter, event.timestamp_ns};
  if (thread_safety_ == ThreadSafety::kThreadSafe) {
    const MutexLock lock(mutex_);
    return Add(entry);
  }
  mutex_.AssertHeld();  // in effect: one thread alone uses it
  Add(entry);
}

void QmisEventHistory::Add(const Entry& entry) {
  if (capacity_ > 0) latest_.Push() = entry;
  if (per_event_capacity_ == 0) return;
  // The ring is built only for an id not seen before. Ids compare without their device, so devices
  // share a ring, and its title shows the device that came first.
  latest_by_event_.try_emplace(entry.id, static_cast<int32_t>(per_event_capacity_)).first->second.Push() = entry;
}

void QmisEventHistory::DumpNamed(absl::FunctionRef<std::string_view(const EventId&)> get_name,
                                 std::ostream& out) const {
  if (thread_safety_ == ThreadSafety::kThreadSafe) {
    const MutexLock lock(mutex_);
    return Print(get_name, out);
  }
  mutex_.AssertHeld();  // as above
  Print(get_name, out);
}

void QmisEventHistory::Print(absl::FunctionRef<std::string_view(const EventId&)> get_name, std::ostream& out) const {
  const auto dump = [&](const std::string& title, const RingBuffer<Entry>& entries) {
    out << fmt::format("\n================ Dumping For {} Starts ================\n", title);
    for (const Entry& entry : entries) {
      // An own string, because the fallback text has to live somewhere; an empty name counts as
      // unknown.
      std::string name(get_name(entry.id));
      if (name.empty()) name = fmt::format("Unknown event id: {}", entry.id);
      out << fmt::format("[QMIS EVENT]: timestamp: [{}] event: [{}] counter: [{}]\n", entry.timestamp_ns, name,
                         entry.counter);
    }
    out << fmt::format("================ Dumping For {} Ends ================\n", title);
  };
  // Printed even with a capacity of 0, as a section without entries.
  dump(fmt::format("{} Latest QMIS Events", name_), latest_);
  for (const auto& [id, entries] : latest_by_event_) dump(fmt::format("{} {}", name_, id), entries);
}

}  // namespace rezaz

#include "rezaz/qmis/event_watchdog.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

Time BootTime() { return FromUnixNanos(GetCurrentBootTimeNanos()); }

// Devices number their events alike, and a client may receive those of another.
bool IsFromWatchedDevice(const QmisClient& client, const EventId& watched, const EventId& arrived) {
  return arrived.device < 0 || arrived.device == watched.device || std::cmp_equal(arrived.device, client.GetDeviceId());
}

}  // namespace

EventWatchdog::EventWatchdog(std::string name) : name_(std::move(name)) {}

Status EventWatchdog::Watch(const QmisClientWithEventThread* client, const EventId& event, Duration timeout,
                            WatchdogHandler handler, bool one_shot) {
  const MutexLock lock(mutex_);
  Arm({client, event}, timeout, std::move(handler), one_shot);
  return OkStatus();
}

Status EventWatchdog::Unwatch(const QmisClientWithEventThread* client, const EventId& event) {
  const MutexLock lock(mutex_);
  return Disarm({client, event});
}

Status EventWatchdog::WatchSequence(const QmisClientWithEventThread* client, const EventId& start, const EventId& end,
                                    Duration time_to_start, Duration start_to_end, WatchdogHandler handler) {
  const Key key{client, start};
  const MutexLock lock(mutex_);
  sequences_.erase(key);
  watched_events_.erase(Key{client, end});
  Arm(key, time_to_start, handler, /*one_shot=*/true);
  sequences_.emplace(key, Sequence{end, start_to_end, std::move(handler)});
  return OkStatus();
}

Status EventWatchdog::UnwatchSequence(const QmisClientWithEventThread* client, const EventId& start,
                                      const EventId& end) {
  const MutexLock lock(mutex_);
  const auto sequence = sequences_.find({client, start});
  const bool started = sequence == sequences_.end();
  if (!started) {
    if (sequence->second.end != end) {
      return NotFoundErrorBuilder() << name_ << " is watching " << start
                                    << " but with a different endpoint (expected: " << end
                                    << ", actual: " << sequence->second.end << ")";
    }
    sequences_.erase(sequence);  // also when its start was missed, or a late one would arm the end
  }
  RETURN_IF_ERROR(Disarm({client, started ? end : start}))
      << name_ << " is not watching {" << start << " -> " << end << "}";
  return OkStatus();
}

void EventWatchdog::OnEvent(const QmisClientWithEventThread* client, const EventId& event) {
  const Key key{client, event};
  std::optional<Miss> late;
  {
    const MutexLock lock(mutex_);
    const auto watch = watched_events_.find(key);
    if (watch != watched_events_.end() && IsFromWatchedDevice(*client, watch->first.second, event)) {
      if (watch->second.next_expiration_time < BootTime()) {
        late = TakeMiss(watch);
      } else {
        Rearm(watch);
      }
    }
    const auto sequence = sequences_.find(key);
    if (sequence != sequences_.end() && IsFromWatchedDevice(*client, sequence->first.second, event)) {
      Arm({client, sequence->second.end}, sequence->second.start_to_end, std::move(sequence->second.handler),
          /*one_shot=*/true);
      sequences_.erase(sequence);
    }
  }
  if (late) Report(*late);
}

std::optional<Time> EventWatchdog::GetNextDeadline() {
  const Time now = BootTime();  // read once, so that a short period and a slow handler cannot hold the thread here
  while (true) {
    Miss miss;
    {
      const MutexLock lock(mutex_);
      const auto first = std::ranges::min_element(watched_events_, {},
                                                  [](const auto& watch) { return watch.second.next_expiration_time; });
      if (first == watched_events_.end()) return std::nullopt;
      if (first->second.next_expiration_time >= now) return first->second.next_expiration_time;
      miss = TakeMiss(first);
    }
    Report(miss);
  }
}

void EventWatchdog::RemoveClient(const QmisClientWithEventThread* client) {
  const auto is_its = [client](const auto& entry) { return entry.first.first == client; };
  const MutexLock lock(mutex_);
  absl::erase_if(watched_events_, is_its);
  absl::erase_if(sequences_, is_its);
}

void EventWatchdog::Clear() {
  const MutexLock lock(mutex_);
  watched_events_.clear();
  sequences_.clear();
}

void EventWatchdog::Arm(const Key& key, Duration timeout, WatchdogHandler handler, bool one_shot) {
  timeout = Stretched(std::max(timeout, ZeroDuration()));
  watched_events_.erase(key);  // the old key may name another device
  watched_events_.emplace(key, EventInfo{BootTime() + timeout, timeout, std::move(handler), one_shot, ++last_serial_});
}

Status EventWatchdog::Disarm(const Key& key) {
  if (watched_events_.erase(key) == 0) return NotFoundErrorBuilder() << name_ << " is not watching " << key.second;
  return OkStatus();
}

void EventWatchdog::Rearm(Watches::iterator watch) {
  if (watch->second.one_shot) return watched_events_.erase(watch);
  watch->second.next_expiration_time = BootTime() + watch->second.timeout;
}

EventWatchdog::Miss EventWatchdog::TakeMiss(Watches::iterator watch) {
  Miss miss{watch->first, watch->second.handler, watch->second.serial};
  Rearm(watch);
  return miss;
}

void EventWatchdog::Report(const Miss& miss) {
  const auto text = [&] {
    return fmt::format("[{}] Event Watchdog: Timed out waiting for {}", name_, miss.key.second);
  };
  if (!miss.handler) {
    LOG(ERROR) << text();
    return;
  }
  const Status status = miss.handler(miss.key.second);
  if (status.ok()) return;
  LOG(WARNING) << text() << " Handler status: " << status;
  const MutexLock lock(mutex_);
  const auto watch = watched_events_.find(miss.key);
  if (watch != watched_events_.end() && watch->second.serial == miss.serial) watched_events_.erase(watch);
}

}  // namespace rezaz

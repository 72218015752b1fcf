#include "rezaz/utils/motion_sensor_reader/direct_channel_event_parser.h"

#include <fmt/format.h>

#include <algorithm>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

constexpr int32_t kNeverWritten = 0;

// The writer stores it last.
int32_t CounterOf(const sensors_event_t& slot) { return __atomic_load_n(&slot.reserved0, __ATOMIC_ACQUIRE); }

}  // namespace

DirectChannelEventParser::Events DirectChannelEventParser::ParseEvents() {
  if (CounterOf(ring_[0]) == kNeverWritten) return {};
  if (last_index_ && CounterOf(ring_[*last_index_]) == last_counter_) {
    return ReadFrom(ring_, (*last_index_ + 1) % ring_.size());
  }
  // The first call, or the writer has passed the place of the last: all that is there is new.
  const std::vector<sensors_event_t> snapshot = TakeSnapshot();
  size_t oldest = 0;
  for (size_t i = 1; i < snapshot.size() && snapshot[i].reserved0 != kNeverWritten; ++i) {
    if (IsCounterNewer(snapshot[oldest].reserved0, snapshot[i].reserved0)) oldest = i;
  }
  return ReadFrom(snapshot, oldest);
}

// A copy that the writer has crossed could hold a new event amid old ones.
std::vector<sensors_event_t> DirectChannelEventParser::TakeSnapshot() const {
  constexpr int kAttempts = 4;
  std::vector<sensors_event_t> snapshot;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    snapshot.assign(ring_.begin(), ring_.end());
    if (std::ranges::equal(snapshot, ring_, {}, CounterOf, CounterOf)) break;
  }
  return snapshot;
}

DirectChannelEventParser::Events DirectChannelEventParser::ReadFrom(std::span<const sensors_event_t> ring,
                                                                    size_t start) {
  Events events;
  for (size_t i = start; events.size() < ring.size(); i = (i + 1) % ring.size()) {
    const int32_t counter = CounterOf(ring[i]);
    if (counter == kNeverWritten || (last_index_ && !IsCounterNewer(counter, last_counter_))) break;
    events.push_back(ring[i]);
    if (events.back().timestamp <= last_timestamp_) ReportDefect(events.back(), i);
    last_index_ = i;
    last_counter_ = counter;
  }
  if (!events.empty()) last_timestamp_ = events.back().timestamp;
  return events;
}

void DirectChannelEventParser::ReportDefect(const sensors_event_t& event, size_t index) {
  constexpr uint32_t kFirstLimitedDefect = 50;
  const auto text = [&] {
    return fmt::format(
        " Defective sample, sample : version: {}, sensor: {}, type: {}, reserved: {}, timestamp: {}, flag: {}, "
        "address: "
        "{}, last_sample_timestamp: {}",
        event.version, event.sensor, event.type, event.reserved0, event.timestamp, event.flags, fmt::ptr(&ring_[index]),
        last_timestamp_);
  };
  if (++defect_count_ < kFirstLimitedDefect) {
    LOG(WARNING) << text();
  } else {
    LOG_EVERY_N_SEC(WARNING, 10) << text();
  }
}

}  // namespace rezaz

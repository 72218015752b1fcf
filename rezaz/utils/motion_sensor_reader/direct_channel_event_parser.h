// Finds the new events in the ring of a direct channel. The sensor service writes the ring without waiting for anyone
// and numbers its events, so the numbers alone tell what is new, also after the writer has lapped the reader. Not
// thread-safe.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "absl/container/inlined_vector.h"
#include "platform/android/services/sensors.h"

namespace rezaz {

// Counters wrap.
constexpr bool IsCounterNewer(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) - static_cast<uint32_t>(b)) > 0;
}

class DirectChannelEventParser {
 public:
  using Events = absl::InlinedVector<sensors_event_t, 16>;  // room for what comes within a frame or two

  // The ring is not empty, and outlives the parser.
  explicit DirectChannelEventParser(std::span<const sensors_event_t> ring) : ring_(ring) {}

  // What was written since the last call and is still there, oldest first. One whose time does not follow on that
  // call's is logged and given all the same.
  Events ParseEvents();

 private:
  std::vector<sensors_event_t> TakeSnapshot() const;
  Events ReadFrom(std::span<const sensors_event_t> ring, size_t start);
  void ReportDefect(const sensors_event_t& event, size_t index);

  const std::span<const sensors_event_t> ring_;

  // Of the newest event given.
  std::optional<size_t> last_index_;
  int32_t last_counter_ = 0;
  int64_t last_timestamp_ = -1;

  uint32_t defect_count_ = 0;
};

}  // namespace rezaz

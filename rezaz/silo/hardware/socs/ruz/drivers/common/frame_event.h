// The latest start or end of a frame, as the front end's drivers remember and print it.
#pragma once

#include <cstdint>
#include <ostream>

namespace rezaz {

struct FrameEvent {
  int64_t counter = 0;  // 1 for the first since the interrupt was enabled
  int64_t timestamp_ns = 0;
};

inline std::ostream& operator<<(std::ostream& out, const FrameEvent& event) {
  return out << "{counter: " << event.counter << ", timestamp: " << event.timestamp_ns << "}";
}

}  // namespace rezaz

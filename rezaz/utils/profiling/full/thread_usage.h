#pragma once

#include <cstdint>

namespace rezaz {

// What the kernel has counted for a thread.
struct ThreadUsage {
  int64_t user_time = 0;  // ns, as the next
  int64_t system_time = 0;
  int64_t voluntary_switches = 0;
  int64_t involuntary_switches = 0;
};
ThreadUsage operator-(const ThreadUsage& a, const ThreadUsage& b);

// Of the calling thread; `now` is the boot clock. Asking the kernel costs more than a short node does, so an answer
// serves for ten microseconds: too short for a sleep, and what it misses goes into the next.
ThreadUsage GetThreadUsage(int64_t now);

}  // namespace rezaz

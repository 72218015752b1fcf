#pragma once

#include <cstdint>

namespace rezaz {

// What the kernel has counted for a thread.
struct ThreadUsage {
  int64_t user_time = 0;    // ns
  int64_t system_time = 0;  // ns
  int64_t voluntary_switches = 0;
  int64_t involuntary_switches = 0;
};
ThreadUsage operator-(const ThreadUsage& a, const ThreadUsage& b);

// Of the calling thread; `now` is the boot clock. Asking the kernel costs more than a short node does, so it is not
// asked when the previous call was too recent for the thread to have slept long: the time since then counts as user
// time, and a switch with the next reading.
ThreadUsage GetThreadUsage(int64_t now);

}  // namespace rezaz

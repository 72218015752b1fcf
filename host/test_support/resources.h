// What this process holds, for tests that look for leaks.
#pragma once

#include <malloc.h>

#include <cstddef>
#include <filesystem>

namespace host {

struct Resources {
  static Resources Now() {
    const auto count = [](const char* directory) {
      return std::distance(std::filesystem::directory_iterator(directory), {});
    };
    const struct mallinfo2 heap = mallinfo2();
    return {count("/proc/self/fd"), count("/proc/self/task"), heap.uordblks + heap.hblkhd};
  }

  ptrdiff_t descriptors;
  ptrdiff_t threads;
  size_t heap_bytes;
};

}  // namespace host

// The allocator controls of the phone's C library. They stand in a namespace so that sanitizers keep the real ones.
#pragma once

#include <cstddef>
#include <vector>

#include <malloc.h>

inline constexpr int M_DECAY_TIME = -100;
inline constexpr int M_PURGE = -101;

namespace android {
int mallopt(int option, int value);  // 1 accepted, 0 refused

// The C library here has no hooks, so nothing calls these by itself.
using MallocHook = void* (*)(size_t size, const void* caller);
using FreeHook = void (*)(void* pointer, const void* caller);
extern MallocHook malloc_hook;  // initially call malloc and free
extern FreeHook free_hook;
}  // namespace android

namespace platform {

struct MalloptCall {
  int option;
  int value;
};

std::vector<MalloptCall> TakeMalloptCalls();
}  // namespace platform

/*
 * Stands in for the phone's allocator controls: each mallopt() call is recorded for
 * TakeMalloptCalls(), and the hooks start out as plain malloc and free.
 */
#include "platform/android/malloc.h"

#include <cstdlib>

#include "platform/android/recent_calls.h"

namespace {

platform::RecentCalls<platform::MalloptCall>& Calls() {
  [[clang::no_destroy]] static platform::RecentCalls<platform::MalloptCall> calls;
  return calls;
}

}  // namespace

namespace android {

MallocHook malloc_hook = [](size_t size, const void* /*caller*/) { return std::malloc(size); };
FreeHook free_hook = [](void* pointer, const void* /*caller*/) { std::free(pointer); };

int mallopt(int option, int value) {
  Calls().Add({option, value});
  // M_PURGE trims the heap at once; M_DECAY_TIME is only recorded. Both report success.
  if (option == M_PURGE) malloc_trim(0);
  return option == M_PURGE || option == M_DECAY_TIME ? 1 : ::mallopt(option, value);
}

}  // namespace android

std::vector<platform::MalloptCall> platform::TakeMalloptCalls() { return Calls().Take(); }

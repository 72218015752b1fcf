// Lists the open descriptors of the process. It lives in libfdtrack.so, which its user opens at run time.
#pragma once

#include <cstddef>
#include <cstdint>

using fdtrack_callback_t = bool (*)(int fd, const char* const* function_names, const uint64_t* function_offsets,
                                    size_t count, void* argument);
// In ascending order, until the callback answers false. No stacks are recorded here, so `count` is 0.
extern "C" void fdtrack_iterate(fdtrack_callback_t callback, void* argument);

// How often a test repeats something that it does hundreds of times.
#pragma once

#include <algorithm>

namespace platform {

inline constexpr bool kSanitized = __has_feature(thread_sanitizer) || __has_feature(address_sanitizer);

// A tenth under a sanitizer, which finds in a few rounds what it can find.
constexpr int Rounds(int n) { return kSanitized ? std::max(n / 10, 1) : n; }

}  // namespace platform

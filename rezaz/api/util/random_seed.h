// A seed for statistics and identifiers; not for secrets.
#pragma once

#include <sys/random.h>

#include <chrono>
#include <cstdint>

namespace rezaz {

// Unlike std::random_device it needs no file descriptor and never throws.
inline uint32_t MakeRandomSeed() {
  uint32_t seed;
  if (getrandom(&seed, sizeof(seed), GRND_NONBLOCK) == sizeof(seed)) return seed;
  return static_cast<uint32_t>(std::chrono::steady_clock::now().time_since_epoch().count());
}

}  // namespace rezaz

// Common ground of the statistics containers. The statistics engine makes them in shared ownership and fills them
// before it signals their fence; from then on they are read-only and take no lock. Wait, then read.
#pragma once

#include <cstdint>
#include <string_view>

namespace rezaz_api {

// The raw bytes that the hardware wrote.
struct StatsBuffer {
  const uint8_t* data = nullptr;
  int32_t layout = 0;  // hardware layout code
};

namespace internal {

// Ends the process: a reader asked a container for a kind of data that it does not hold.
[[noreturn]] void FailNotImplemented(std::string_view operation);
}  // namespace internal

}  // namespace rezaz_api

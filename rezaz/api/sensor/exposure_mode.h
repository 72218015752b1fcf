// How many exposures a sensor delivers per frame, and in which order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ostream>
#include <string_view>

namespace rezaz_api {

enum class ExposureMode : uint32_t {
  kSingleExposure = 0,
  kDualExposure = 1,
  kTripleExposure = 2,
};

constexpr size_t GetExposureCount(ExposureMode mode) { return static_cast<size_t>(mode) + 1; }
std::string_view ToString(ExposureMode mode);
std::ostream& operator<<(std::ostream& os, ExposureMode mode);

enum class SensorExposureOrder : uint32_t {
  kUnset = 0,
  kLongFirst = 1,
  kShortFirst = 2,
};

// Both ends belong to the range.
template <typename T>
struct Range {
  T min{};
  T max{};
  friend bool operator==(const Range&, const Range&) = default;
};

template <typename T>
std::ostream& operator<<(std::ostream& os, const Range<T>& range) {
  return os << "[" << range.min << ", " << range.max << "]";
}

}  // namespace rezaz_api

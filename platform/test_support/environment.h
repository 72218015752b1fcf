// What a person who runs the random tests and benchmarks asks for in the environment. A mistyped value ends the
// program: to play nothing, or the usual cases, would look like a success.
#pragma once

#include <charconv>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string_view>

namespace platform {

template <typename Number>
std::optional<Number> ParseNumber(std::string_view text) {
  Number number = {};
  const auto [rest, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() && rest == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

[[noreturn]] inline void RefuseEnvironment(const char* name, const char* value, const char* wanted) {
  std::fprintf(stderr, "%s=%s is not %s\n", name, value, wanted);
  std::exit(2);
}

// How many, or how long.
template <typename Number>
Number ReadEnvironment(const char* name, Number usual) {
  const char* const value = std::getenv(name);
  if (value == nullptr) return usual;
  const std::optional<Number> number = ParseNumber<Number>(value);
  if (!number || !(*number > 0)) RefuseEnvironment(name, value, "a number above 0");
  return *number;
}

struct Seeds {
  uint32_t first;
  uint32_t last;  // not before the first
};

// CAMERA_SEED=17 picks that one alone, and CAMERA_SEED=17-400 all of those.
inline Seeds ReadSeeds(Seeds usual) {
  const char* const value = std::getenv("CAMERA_SEED");
  if (value == nullptr) return usual;
  const std::string_view text = value;
  const size_t dash = text.find('-');
  const auto first = ParseNumber<uint32_t>(text.substr(0, dash));
  const auto last = dash == text.npos ? first : ParseNumber<uint32_t>(text.substr(dash + 1));
  if (!first || !last || *last < *first) RefuseEnvironment("CAMERA_SEED", value, "a number or FIRST-LAST");
  return {*first, *last};
}

}  // namespace platform

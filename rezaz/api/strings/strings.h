// Joining, splitting and parsing texts, for std::string_view. Formatting with patterns is fmt's.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace rezaz {
namespace numbers_internal {

bool safe_strto32_base(std::string_view text, int32_t* out, int base);
bool ParseDecimal(std::string_view text, int64_t* out);
bool ParseDecimal(std::string_view text, uint64_t* out);

inline constexpr int kSixDigitsToBufferSize = 16;

// Writes six significant digits and a terminator; returns the length.
size_t SixDigitsToBuffer(double value, char* buffer);

}  // namespace numbers_internal

// Appends texts and numbers. A bool is 1 or 0, an enum its number, and a float or double gets six
// significant digits: "1.5", "0.333333".
template <typename T>
void StrAppend(std::string* out, const T& part) {
  if constexpr (std::is_same_v<T, char>) {
    out->push_back(part);
  } else if constexpr (std::is_floating_point_v<T>) {
    char digits[numbers_internal::kSixDigitsToBufferSize];
    out->append(digits, numbers_internal::SixDigitsToBuffer(part, digits));
  } else if constexpr (std::is_integral_v<T>) {
    out->append(std::to_string(part));
  } else if constexpr (std::is_enum_v<T>) {
    out->append(std::to_string(static_cast<std::underlying_type_t<T>>(part)));
  } else {
    out->append(part);
  }
}

template <typename... Parts>
void StrAppend(std::string* out, const Parts&... parts) {
  (StrAppend(out, parts), ...);
}

template <typename... Parts>
std::string StrCat(const Parts&... parts) {
  std::string text;
  (StrAppend(&text, parts), ...);
  return text;
}

template <typename Range>
std::string StrJoin(const Range& range, std::string_view separator) {
  std::string text;
  std::string_view before_item;
  for (const auto& item : range) StrAppend(&text, std::exchange(before_item, separator), item);
  return text;
}

// Keeps empty items, so there is always at least one. The items point into `text`.
std::vector<std::string_view> StrSplit(std::string_view text, char separator);

bool EndsWithIgnoreCase(std::string_view text, std::string_view end);

// The parsers allow white space around the value. For anything else, and for an integer that does not
// fit, they return false and leave `out` alone.
template <typename Int>
bool SimpleAtoi(std::string_view text, Int* out) {
  std::conditional_t<std::is_signed_v<Int>, int64_t, uint64_t> wide = 0;
  if (!numbers_internal::ParseDecimal(text, &wide) || !std::in_range<Int>(wide)) return false;
  *out = static_cast<Int>(wide);
  return true;
}
bool SimpleAtof(std::string_view text, float* out);
bool SimpleAtod(std::string_view text, double* out);

// true, t, yes, y, 1 and false, f, no, n, 0, in any case.
bool SimpleAtob(std::string_view text, bool* out);

}  // namespace rezaz

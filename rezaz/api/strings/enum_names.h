// The text of an enumerator, for enumerations that count from 0 without gaps.
//
//   NameOrNumber(cached, {"Cached", "Uncached"})
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "rezaz/api/util/enum.h"

namespace rezaz {

// A value outside the list prints as its number.
template <typename Enum>
std::string NameOrNumber(Enum value, std::initializer_list<std::string_view> names) {
  const auto index = static_cast<size_t>(value);
  return index < names.size() ? std::string(names.begin()[index]) : std::to_string(EnumToValue(value));
}

}  // namespace rezaz

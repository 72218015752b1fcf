// The number behind an enumerator.
#pragma once

#include <type_traits>

namespace rezaz {

template <typename E>
  requires std::is_enum_v<E>
constexpr std::underlying_type_t<E> EnumToValue(E value) {
  return static_cast<std::underlying_type_t<E>>(value);
}

}  // namespace rezaz

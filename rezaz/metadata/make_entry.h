// Turns a value of the program into the values of a metadata entry; the one conversion behind every typed writer.
//
//   uint8_t, bool, a byte-sized enumeration     byte
//   int32_t, uint32_t, an int-sized enumeration int32
//   int64_t, float, double, a rational          themselves
//   a pair, a size, a point, a range            two values
//   a rectangle                                 left, top, width, height
//   a list or array of any of these             flattened, in order

#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <ranges>
#include <type_traits>
#include <vector>

#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {
namespace metadata_internal {

template <typename T>
concept ElementType = std::same_as<T, uint8_t> || std::same_as<T, int32_t> || std::same_as<T, float> ||
                      std::same_as<T, int64_t> || std::same_as<T, double> || std::same_as<T, camera_metadata_rational>;

// The values of one item, as an array of an ElementType.
template <typename T>
constexpr auto ValuesOf(const T& item) {
  if constexpr (ElementType<T>) {
    return std::array{item};
  } else if constexpr ((std::is_integral_v<T> || std::is_enum_v<T>) && sizeof(T) == 1) {
    return std::array{static_cast<uint8_t>(item)};
  } else if constexpr ((std::is_integral_v<T> || std::is_enum_v<T>) && sizeof(T) == 4) {
    return std::array{static_cast<int32_t>(item)};
  } else if constexpr ((std::is_integral_v<T> || std::is_enum_v<T>) && sizeof(T) == 8) {
    return std::array{static_cast<int64_t>(item)};
  } else if constexpr (requires { item.left(); }) {
    return std::array{item.left(), item.top(), item.width(), item.height()};
  } else {
    const auto& [first, second] = item;
    return std::array{ValuesOf(first)[0], ValuesOf(second)[0]};
  }
}

template <typename T>
struct ElementOf {
  using type = typename decltype(ValuesOf(std::declval<T>()))::value_type;
};
template <std::ranges::range T>
struct ElementOf<T> : ElementOf<std::ranges::range_value_t<T>> {};

template <typename Element, typename T>
void AppendValues(const T& value, std::vector<Element>& values) {
  if constexpr (std::ranges::range<T>) {
    for (const auto& item : value) AppendValues(item, values);
  } else {
    for (const Element& element : ValuesOf(value)) values.push_back(element);
  }
}

template <typename T>
concept ElementArray = std::ranges::contiguous_range<T> && ElementType<std::ranges::range_value_t<T>>;

}  // namespace metadata_internal

// The entry owns its values.
template <typename T>
CameraMetadata::EntryVariant MakeEntry(const T& value) {
  using Element = typename metadata_internal::ElementOf<T>::type;
  if constexpr (metadata_internal::ElementArray<T>) {
    return CameraMetadata::EntryVariant(std::in_place_type<CameraMetadata::Entry<Element>>, std::ranges::size(value),
                                        std::ranges::data(value));
  } else if constexpr (std::ranges::range<T>) {
    std::vector<Element> values;
    metadata_internal::AppendValues(value, values);
    return MakeEntry(values);
  } else {
    return MakeEntry(metadata_internal::ValuesOf(value));
  }
}

}  // namespace rezaz

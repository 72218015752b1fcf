// A metadata tag together with the type of its values. Readers take one, so that the compiler refuses a tag whose table
// declares another type:
//
//   constexpr Tag<float> kZoom = ANDROID_CONTROL_ZOOM_RATIO;
//   constexpr Tag<int32_t> kWrong = ANDROID_CONTROL_ZOOM_RATIO;  // error
#pragma once

#include <concepts>
#include <cstdint>
#include <type_traits>
#include <variant>

#include "platform/android/metadata/camera_metadata.h"
#include "rezaz/api/metadata/declared_tag_types.h"

namespace rezaz {

inline constexpr uint32_t kInvalidMetadataTag = 0xFFFFFFFF;

// In place of TYPE_BYTE to TYPE_RATIONAL: the type of an unknown tag and of no entry.
inline constexpr int kNoMetadataType = -1;

// TYPE_BYTE to TYPE_RATIONAL, for the type of a value.
template <typename T>
inline constexpr int kMetadataTypeOf = static_cast<int>(
    std::variant<uint8_t, int32_t, float, int64_t, double, camera_metadata_rational>(std::in_place_type<T>).index());

namespace metadata_internal {
void TheTagIsDeclaredWithAnotherType();  // never defined: its name is the compiler's message
}  // namespace metadata_internal

template <typename T>
class Tag {
 public:
  // An enumerator of the platform's or the vendor's tags. Keep one that varies in a Tag<T>.
  template <typename Enumerator>
    requires std::is_enum_v<Enumerator>
  consteval Tag(Enumerator tag) : number_(tag) {
    if (DeclaredTypeOfTag(tag) != kMetadataTypeOf<T>) metadata_internal::TheTagIsDeclaredWithAnotherType();
  }

  // A number that is only known at run time; unchecked.
  template <std::integral Number>
  constexpr Tag(Number tag) : number_(tag) {}

  constexpr operator uint32_t() const { return number_; }

 private:
  uint32_t number_;
};

}  // namespace rezaz

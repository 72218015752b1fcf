// The packed image that a value group (ruz_z3aa_generic_regvals.h) keeps beside its unpacked fields: none at first,
// then that of the chip revision to which it was last converted.
//
//   FrameConfigValue config;
//   config.SetSwPicWidth(4080);
//   config.ConvertToNative(Z3aaRegisterRevision::kPro);
//   Write(config.GetNativeData(), config.GetNativeSize());
#pragma once

#include <cstdint>
#include <iosfwd>
#include <variant>

namespace rezaz {

enum class Z3aaRegisterRevision : int32_t {
  kB0 = 0,   // chip revisions 2 and 3
  kPro = 1,  // chip revision 4
};
std::ostream& operator<<(std::ostream& out, Z3aaRegisterRevision revision);

[[noreturn]] void FailNativeTypeNotSet(const char* class_name);

// Asking for the bytes before an image was selected is fatal; `class_name` is for that message.
template <typename B0Image, typename ProImage>
class NativeStorage {
 public:
  // The stored image, if it is of this type. Otherwise a new one of zeros takes its place.
  template <typename Image>
  Image& Select() {
    Image* held = std::get_if<Image>(&image_);
    return held != nullptr ? *held : image_.template emplace<Image>();
  }

  uint64_t size(const char* class_name) const {
    if (std::holds_alternative<B0Image>(image_)) return B0Image::GetNativeSize();
    if (std::holds_alternative<ProImage>(image_)) return ProImage::GetNativeSize();
    FailNativeTypeNotSet(class_name);
  }

  const uint8_t* data(const char* class_name) const { return Data(image_, class_name); }
  uint8_t* data(const char* class_name) { return Data(image_, class_name); }

 private:
  static auto* Data(auto& image, const char* class_name) {
    if (auto* b0 = std::get_if<B0Image>(&image)) return b0->GetNativeData();
    if (auto* pro = std::get_if<ProImage>(&image)) return pro->GetNativeData();
    FailNativeTypeNotSet(class_name);
  }

  std::variant<std::monostate, B0Image, ProImage> image_;
};

}  // namespace rezaz

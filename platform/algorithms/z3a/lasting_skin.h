#pragma once

#include <optional>

namespace rezaz::z3a {

// What the skin of faces tells, remembered when they have gone. For a third of a second, those who have left are still
// reported, where something else is by then. So it counts half a second after it was seen, if faces still are; only the
// first faces count at once. Those that are found now and then would make the picture waver.
template <typename T>
class LastingSkin {
 public:
  // The next frame tells `latest`, or nothing where it has no face.
  void Follow(const std::optional<T>& latest) {
    constexpr int kFrames = 15;
    if (is_first_) value_ = latest;
    if (latest && next_ && ++age_ < kFrames) return;
    if (next_) is_first_ = false;
    if (latest && next_) value_ = next_;
    next_ = latest;
    age_ = 0;
  }

  // Somebody may just have left.
  void Forget() {
    *this = {};
    is_first_ = false;
  }

  void Change(auto change) {
    for (std::optional<T>* told : {&value_, &next_}) {
      if (*told) change(**told);
    }
  }

  const std::optional<T>& value() const { return value_; }

 private:
  std::optional<T> value_;
  std::optional<T> next_;  // will count at the age of so many frames
  int age_ = 0;
  bool is_first_ = true;  // nobody has come and gone, or been in view for that long
};

}  // namespace rezaz::z3a

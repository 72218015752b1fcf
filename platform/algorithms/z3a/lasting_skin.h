#pragma once

#include <optional>

namespace rezaz::z3a {

// What the skin of faces tells, remembered when they have gone. For a third of a second, those who have left are still
// reported, where something else is by then. So it counts half a second after it was seen, if faces still are.
template <typename T>
class LastingSkin {
 public:
  // The next frame tells `latest`, or nothing where it has no face.
  void Follow(const std::optional<T>& latest) {
    constexpr int kFrames = 15;
    if (latest && next_ && ++age_ < kFrames) return;
    if (latest && next_) value_ = next_;
    next_ = latest;
    age_ = 0;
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
};

}  // namespace rezaz::z3a

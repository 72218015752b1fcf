#pragma once

#include <cstddef>
#include <deque>
#include <optional>

namespace rezaz::z3a {

// What the skin of faces tells, remembered when they have gone. For a third of a second, those who have left are still
// reported, where something else is by then. So what counts is older than that, and faces count after half a second.
template <typename T>
class LastingSkin {
 public:
  // The next frame tells `latest`, or nothing where it has no face.
  void Follow(const std::optional<T>& latest) {
    constexpr size_t kFrames = 15;
    if (latest) {
      recent_.push_back(*latest);
    } else {
      recent_.clear();
    }
    if (recent_.size() <= kFrames) return;
    value_ = recent_.front();
    recent_.pop_front();
  }

  void Change(auto change) {
    if (value_) change(*value_);
    for (T& recent : recent_) change(recent);
  }

  const std::optional<T>& value() const { return value_; }

 private:
  std::deque<T> recent_;  // of the faces in view
  std::optional<T> value_;
};

}  // namespace rezaz::z3a

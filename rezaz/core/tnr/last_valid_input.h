// The latest good one of an input that can stand in for one that is missing, for a while: a picture's motion or the
// denoised picture before it would leave trails in much later ones.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

template <typename T>
class LastValidInput {
 public:
  // `name` is a literal, for messages: "alignment map".
  LastValidInput(std::string_view name, int32_t batch_size) : name_(name), oldest_(kOldestBatch * batch_size) {}

  void Set(std::shared_ptr<T> value, int64_t frame_number, Size image_size) {
    value_ = std::move(value);
    frame_number_ = frame_number;
    image_size_ = image_size;
  }
  void Reset() { Set(nullptr, 0, {}); }

  const std::shared_ptr<T>& value() const { return value_; }
  bool IsOf(int64_t frame_number) const { return value_ != nullptr && frame_number_ == frame_number; }

  // For a frame that lacks it. Null when there was none lately; FailedPrecondition when that was for images of another
  // size.
  StatusOr<std::shared_ptr<T>> StandIn(int64_t frame_number, Size image_size) const {
    if (value_ == nullptr || frame_number - frame_number_ > oldest_) return nullptr;
    if (image_size_ != image_size) {
      return FailedPreconditionErrorBuilder()
             << "The size of the incoming frame " << frame_number << " is " << image_size
             << ". It does not match the last valid " << name_ << " " << frame_number_ << " with size " << image_size_;
    }
    LOG_EVERY_N_SEC(INFO, 1) << "TNR merge uses the last valid " << name_ << " from frame " << frame_number_
                             << " because the " << name_ << " for frame " << frame_number << " is missing.";
    return value_;
  }

 private:
  static constexpr int32_t kOldestBatch = 5;  // as for the pyramids that are aligned

  const std::string_view name_;
  const int64_t oldest_;  // frames
  std::shared_ptr<T> value_;
  int64_t frame_number_ = 0;
  Size image_size_;
};

}  // namespace rezaz

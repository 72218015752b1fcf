// One value for each active camera of a request, the lead's first.
#pragma once

#include <cstddef>
#include <utility>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/log/log.h"

namespace rezaz {

// Asking for a camera that is not there is fatal.
template <typename T>
class MulticamDataContainer {
 public:
  MulticamDataContainer() = default;
  MulticamDataContainer(size_t size, const T& value) : data_(size, value) {}

  // The lead first, then the followers in their order.
  void push_back(T value) { data_.push_back(std::move(value)); }

  const T& Lead() const {
    CHECK(data_.size() > 0) << "MulticamDataContainer Internal Error: Data size should be at least 1";
    return data_[0];
  }
  const T& Follower(size_t follower_idx = 0) const {
    CHECK(data_.size() >= 2) << "MulticamDataContainer doesn't have a follower defined";
    CHECK(follower_idx < data_.size() - 1) << "follower_idx cannot be larger than number of active followers.";
    return data_[follower_idx + 1];
  }
  T& Lead() { return const_cast<T&>(std::as_const(*this).Lead()); }
  T& Follower(size_t follower_idx = 0) { return const_cast<T&>(std::as_const(*this).Follower(follower_idx)); }

  size_t size() const { return data_.size(); }
  auto begin() const { return data_.begin(); }
  auto end() const { return data_.end(); }

 private:
  absl::InlinedVector<T, 2> data_;
};

}  // namespace rezaz

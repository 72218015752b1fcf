// Values that are passed on first and filled later.
#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/thread/fence.h"

namespace rezaz {

// One thread sets the value once, or signals an error; any thread may read it when the fence is done.
template <typename T>
class FencedOptional : public FencedObject {
 public:
  void Set(T value) {
    CHECK(!IsSignaled()) << "FencedOptional value is already set.";
    value_.emplace(std::move(value));
    fence_.Signal(OkStatus());
  }

  void SignalWithError(Status status) {
    CHECK(!status.ok()) << "SignalWithError called with OkStatus.";
    fence_.Signal(status);
  }

  bool IsSet() const {
    const FenceState state = fence_.WaitForDone(ZeroDuration());
    return state && state->ok() && value_.has_value();
  }

  const T& value() const {
    CHECK(IsSet()) << "FencedOptional value is not set.";
    return *value_;
  }

  Fence* GetFence() const override { return &fence_; }

 private:
  std::optional<T> value_;
  mutable SoftwareFence fence_;
};

// A payload that is sent on a port before it is filled; its producer then signals the fence.
template <typename T>
struct FencedPayload {
  std::shared_ptr<T> payload;
  SoftwareFence fence;
};

}  // namespace rezaz

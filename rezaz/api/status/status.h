// The result of an operation that can fail: Status where there is nothing else to return, StatusOr<T>
// where there is. status_builder.h has the macros that pass an error on.
//
//   StatusOr<Port*> port = FindPort(name);
//   if (!port.ok()) return port.status();
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

enum class StatusCode : int32_t {
  kOk = 0,
  kCancelled = 1,
  kUnknown = 2,
  kInvalidArgument = 3,
  kDeadlineExceeded = 4,
  kNotFound = 5,
  kAlreadyExists = 6,
  kPermissionDenied = 7,
  kResourceExhausted = 8,
  kFailedPrecondition = 9,
  kAborted = 10,
  kOutOfRange = 11,
  kUnimplemented = 12,
  kInternal = 13,
  kUnavailable = 14,
  kDataLoss = 15,
  kUnauthenticated = 16,
};

// The code's name, "NOT_FOUND"; a number without a name prints as it is.
std::string StatusCodeToString(StatusCode code);
std::ostream& operator<<(std::ostream& out, StatusCode code);

// OK, or a code and a message. An OK status allocates nothing, and copies of an error share its text.
class [[nodiscard]] Status {
 public:
  Status() = default;

  // With kOk the status is OK and the message is dropped.
  Status(StatusCode code, std::string_view message);

  // Nearly all statuses are OK, so what errors need stays out of line.
  Status(const Status& other) : error_(other.error_) {
    if (error_ != nullptr) [[unlikely]] {
      Share(*error_);
    }
  }
  Status(Status&& other) noexcept : error_(std::exchange(other.error_, nullptr)) {}
  Status& operator=(Status other) noexcept {
    std::swap(error_, other.error_);
    return *this;
  }
  ~Status() {
    if (error_ != nullptr) [[unlikely]] {
      Release(error_);
    }
  }

  bool ok() const { return error_ == nullptr; }
  StatusCode code() const { return ok() ? StatusCode::kOk : error_->code; }
  std::string_view message() const { return ok() ? std::string_view() : error_->message; }

  // "OK", "NOT_FOUND: no such port".
  std::string ToString() const;

  // Says that the caller drops the result on purpose.
  void IgnoreError() const {}

  friend bool operator==(const Status& a, const Status& b) {
    return a.code() == b.code() && a.message() == b.message();
  }

 private:
  struct Error {
    const StatusCode code;
    const std::string message;
    std::atomic<int> owners{1};
  };

  [[gnu::cold]] static void Share(Error& error);
  [[gnu::cold]] static void Release(Error* error);

  Error* error_ = nullptr;
};

std::ostream& operator<<(std::ostream& out, const Status& status);

inline Status OkStatus() { return Status(); }
[[gnu::cold]] Status CancelledError(std::string_view message);
[[gnu::cold]] Status UnknownError(std::string_view message);
[[gnu::cold]] Status InvalidArgumentError(std::string_view message);
[[gnu::cold]] Status DeadlineExceededError(std::string_view message);
[[gnu::cold]] Status NotFoundError(std::string_view message);
[[gnu::cold]] Status AlreadyExistsError(std::string_view message);
[[gnu::cold]] Status PermissionDeniedError(std::string_view message);
[[gnu::cold]] Status ResourceExhaustedError(std::string_view message);
[[gnu::cold]] Status FailedPreconditionError(std::string_view message);
[[gnu::cold]] Status AbortedError(std::string_view message);
[[gnu::cold]] Status OutOfRangeError(std::string_view message);
[[gnu::cold]] Status UnimplementedError(std::string_view message);
[[gnu::cold]] Status InternalError(std::string_view message);
[[gnu::cold]] Status UnavailableError(std::string_view message);
[[gnu::cold]] Status DataLossError(std::string_view message);

inline bool IsDeadlineExceeded(const Status& status) { return status.code() == StatusCode::kDeadlineExceeded; }

// Keeps the code and gives "message; text". OK stays OK, and an empty text changes nothing.
Status Annotate(const Status& status, std::string_view text);

// Takes the number with either sign; 0 is OK. A code that a kernel fence carried as an errno comes back
// as it was.
Status StatusFromErrno(int error_number, std::string_view message);

namespace status_internal {
Status NotSetYet();
Status RequireError(Status status);
[[noreturn]] void DieOfBadAccess(const Status& status);
}  // namespace status_internal

// A value, or the error that says why there is none. Reading the value of an error is fatal.
template <typename T>
class [[nodiscard]] StatusOr {
 public:
  using value_type = T;

  // Not set yet: holds an Unknown error.
  StatusOr() : status_(status_internal::NotSetYet()) {}

  // An OK status, which brings no value, becomes an Internal error.
  StatusOr(Status error) : status_(status_internal::RequireError(std::move(error))) {}

  template <typename U = T>
    requires(!std::same_as<std::remove_cvref_t<U>, StatusOr> && !std::convertible_to<U &&, Status> &&
             std::convertible_to<U &&, T>)
  StatusOr(U&& value) : value_(std::in_place, std::forward<U>(value)) {}

  template <typename U>
    requires(!std::same_as<U, T> && std::convertible_to<U, T>)
  StatusOr(StatusOr<U> other) : status_(other.status()) {
    if (other.ok()) value_.emplace(*std::move(other));
  }

  bool ok() const { return value_.has_value(); }
  Status status() const { return status_; }
  void IgnoreError() const {}

  T& value() & {
    RequireValue();
    return *value_;
  }
  const T& value() const& {
    RequireValue();
    return *value_;
  }
  T&& value() && { return std::move(value()); }

  T& operator*() & { return value(); }
  const T& operator*() const& { return value(); }
  T&& operator*() && { return std::move(value()); }
  T* operator->() { return std::addressof(value()); }
  const T* operator->() const { return std::addressof(value()); }

  template <typename U = T>
  T value_or(U&& other) const& {
    return value_.value_or(std::forward<U>(other));
  }
  template <typename U = T>
  T value_or(U&& other) && {
    return std::move(value_).value_or(std::forward<U>(other));
  }

 private:
  void RequireValue() const {
    if (!ok()) status_internal::DieOfBadAccess(status_);
  }

  Status status_;
  std::optional<T> value_;
};

}  // namespace rezaz

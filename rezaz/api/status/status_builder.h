// Makes errors from streamed text, and passes errors on to the caller.
//
//   if (size < 0) return InvalidArgumentErrorBuilder() << "bad size " << size;
//   RETURN_IF_ERROR(Start()) << "Failed to start " << name;
//   ASSIGN_OR_RETURN(auto node, SensorNode::Make(spec), "Error making sensor_node");
#pragma once

#include <memory>
#include <ostream>
#include <sstream>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/source_location.h"

namespace rezaz {

// Becomes a Status or StatusOr whose message is annotated with what was streamed. Each error is logged at
// the builder's location when it is converted, so a verbose log shows the way that it took.
class StatusBuilder {
 public:
  [[gnu::cold]] explicit StatusBuilder(Status status, SourceLocation location = SourceLocation::current());
  [[gnu::cold]] explicit StatusBuilder(StatusCode code, SourceLocation location = SourceLocation::current());
  [[gnu::cold]] StatusBuilder(StatusBuilder&& other);
  [[gnu::cold]] ~StatusBuilder();

  // Logs the error at this severity, not at VERBOSE.
  StatusBuilder&& Log(android::base::LogSeverity severity) &&;

  // Does nothing when the status is OK.
  template <typename T>
  StatusBuilder& operator<<(const T& value) & {
    if (!status_.ok()) text() << value;
    return *this;
  }
  template <typename T>
  StatusBuilder&& operator<<(const T& value) && {
    return std::move(*this << value);
  }

  operator Status() const;
  template <typename T>
  operator StatusOr<T>() const {
    return StatusOr<T>(operator Status());
  }

 private:
  [[gnu::cold]] std::ostream& text();

  Status status_;
  SourceLocation location_;
  android::base::LogSeverity severity_ = android::base::VERBOSE;
  std::unique_ptr<std::ostringstream> text_;  // made when needed; on the stack of every caller it would be large
};

[[gnu::cold]] StatusBuilder CancelledErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder UnknownErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder InvalidArgumentErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder DeadlineExceededErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder NotFoundErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder AlreadyExistsErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder PermissionDeniedErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder ResourceExhaustedErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder FailedPreconditionErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder AbortedErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder OutOfRangeErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder UnimplementedErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder InternalErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder UnavailableErrorBuilder(SourceLocation location = SourceLocation::current());
[[gnu::cold]] StatusBuilder DataLossErrorBuilder(SourceLocation location = SourceLocation::current());

}  // namespace rezaz

// Returns the status of `expression` unless it is OK. More text may be streamed behind the macro.
#define RETURN_IF_ERROR(expression)                                       \
  switch (0)                                                              \
  default:                                                                \
    if (::rezaz::Status rezaz_status = (expression); rezaz_status.ok()) { \
    } else                                                                \
      return ::rezaz::StatusBuilder(std::move(rezaz_status))

// Moves the value of a StatusOr into `target`, or returns its error, annotated with the optional third
// argument, which may itself stream. This is several statements: an `if` around it needs braces.
#define ASSIGN_OR_RETURN(target, expression, ...) \
  REZAZ_ASSIGN_OR_RETURN(REZAZ_JOIN(rezaz_result_, __LINE__), target, expression, __VA_ARGS__)
#define REZAZ_ASSIGN_OR_RETURN(result, target, expression, ...)                                \
  auto result = (expression);                                                                  \
  if (!result.ok()) return ::rezaz::StatusBuilder(result.status()) __VA_OPT__(<<) __VA_ARGS__; \
  target = *std::move(result)
#define REZAZ_JOIN(a, b) REZAZ_JOIN_(a, b)
#define REZAZ_JOIN_(a, b) a##b

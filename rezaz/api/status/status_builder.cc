/*
 * Gathers streamed text for an error and joins it to the status on conversion. The text buffer is
 * made on first use, and nothing is logged before the conversion, so the severity can be set at
 * any point in the chain. The factories at the end differ only in the code that they start from.
 */
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

StatusBuilder::StatusBuilder(Status status, SourceLocation location)
    : status_(std::move(status)), location_(location) {}

StatusBuilder::StatusBuilder(StatusCode code, SourceLocation location) : StatusBuilder(Status(code, ""), location) {}

StatusBuilder::StatusBuilder(StatusBuilder&& other) = default;

StatusBuilder::~StatusBuilder() = default;

StatusBuilder&& StatusBuilder::Log(android::base::LogSeverity severity) && {
  severity_ = severity;
  // Hands back the same object as an rvalue, so streaming can go on in the same expression.
  return std::move(*this);
}

std::ostream& StatusBuilder::text() {
  if (text_ == nullptr) text_ = std::make_unique<std::ostringstream>();
  return *text_;
}

StatusBuilder::operator Status() const {
  // Without a buffer the status is passed on unchanged. The conversion is const and leaves the
  // text in place, so converting the same builder twice also logs twice.
  Status status = text_ != nullptr ? Annotate(status_, text_->view()) : status_;
  // An OK status is never logged, whatever the severity.
  if (!status.ok() && android::base::ShouldLog(severity_)) {
    android::base::LogMessage(location_.file, location_.line, severity_).stream() << status;
  }
  return status;
}

// Each factory passes its location on. If it were left out, the constructor's default argument
// would be evaluated here, and the log would name this file instead of the caller's.
StatusBuilder CancelledErrorBuilder(SourceLocation location) { return StatusBuilder(StatusCode::kCancelled, location); }
StatusBuilder UnknownErrorBuilder(SourceLocation location) { return StatusBuilder(StatusCode::kUnknown, location); }
StatusBuilder InvalidArgumentErrorBuilder(SourceLocation location) {
  return StatusBuilder(StatusCode::kInvalidArgument, location);
}
StatusBuilder DeadlineExceededErrorBuilder(SourceLocation location) {
  return StatusBuilder(StatusCode::kDeadlineExceeded, location);
}
StatusBuilder NotFoundErrorBuilder(SourceLocation location) { return StatusBuilder(StatusCode::kNotFound, location); }
StatusBuilder AlreadyExistsErrorBuilder(SourceLocation location) {
  return StatusBuilder(StatusCode::kAlreadyExists, location);
}
StatusBuilder PermissionDeniedErrorBuilder(SourceLocation location) {
  return StatusBuilder(StatusCode::kPermissionDenied, location);
}
StatusBuilder ResourceExhaustedErrorBuilder(SourceLocation location) {
  return StatusBuilder(StatusCode::kResourceExhausted, location);
}
StatusBuilder FailedPreconditionErrorBuilder(SourceLocation location) {
  return StatusBuilder(StatusCode::kFailedPrecondition, location);
}
StatusBuilder AbortedErrorBuilder(SourceLocation location) { return StatusBuilder(StatusCode::kAborted, location); }
StatusBuilder OutOfRangeErrorBuilder(SourceLocation location) {
  return StatusBuilder(StatusCode::kOutOfRange, location);
}
StatusBuilder UnimplementedErrorBuilder(SourceLocation location) {
  return StatusBuilder(StatusCode::kUnimplemented, location);
}
StatusBuilder InternalErrorBuilder(SourceLocation location) { return StatusBuilder(StatusCode::kInternal, location); }
StatusBuilder UnavailableErrorBuilder(SourceLocation location) {
  return StatusBuilder(StatusCode::kUnavailable, location);
}
StatusBuilder DataLossErrorBuilder(SourceLocation location) { return StatusBuilder(StatusCode::kDataLoss, location); }

}  // namespace rezaz

/*
 * Keeps an error in a heap block with an owner count, so a null pointer means OK and copying an
 * error costs one atomic increment. The named error functions, and Annotate and StatusFromErrno
 * when they make a new error, go through the Status constructor that allocates this block; Share
 * and Release then keep the count as copies come and go. One table gives names by position, the
 * other finds codes for errno numbers by search. The helpers at the end serve StatusOr, which must
 * not look OK without a value.
 */
#include "rezaz/api/status/status.h"

#include <cerrno>
#include <iterator>

namespace rezaz {
namespace {

// Indexed by the numeric value of StatusCode, so the order must follow the enum: kNotFound is 5
// and entry 5 is "NOT_FOUND".
constexpr std::string_view kCodeNames[] = {
    "OK",        "CANCELLED",       "UNKNOWN",           "INVALID_ARGUMENT",   "DEADLINE_EXCEEDED",
    "NOT_FOUND", "ALREADY_EXISTS",  "PERMISSION_DENIED", "RESOURCE_EXHAUSTED", "FAILED_PRECONDITION",
    "ABORTED",   "OUT_OF_RANGE",    "UNIMPLEMENTED",     "INTERNAL",           "UNAVAILABLE",
    "DATA_LOSS", "UNAUTHENTICATED",
};

struct ErrnoCode {
  int error_number;
  StatusCode code;
};

// The first row of each code is the errno that stands for it in a kernel fence.
constexpr ErrnoCode kErrnoCodes[] = {
    {0, StatusCode::kOk},
    {ECANCELED, StatusCode::kCancelled},
    {EINVAL, StatusCode::kInvalidArgument},
    {EFAULT, StatusCode::kInvalidArgument},
    {ENOTTY, StatusCode::kInvalidArgument},
    {ETIMEDOUT, StatusCode::kDeadlineExceeded},
    {ETIME, StatusCode::kDeadlineExceeded},
    {ENOENT, StatusCode::kNotFound},
    {ENODEV, StatusCode::kNotFound},
    {ENXIO, StatusCode::kNotFound},
    {ENODATA, StatusCode::kNotFound},
    {EEXIST, StatusCode::kAlreadyExists},
    {EACCES, StatusCode::kPermissionDenied},
    {EPERM, StatusCode::kPermissionDenied},
    {EROFS, StatusCode::kPermissionDenied},
    {ENOBUFS, StatusCode::kResourceExhausted},
    {ENOMEM, StatusCode::kResourceExhausted},
    {ENOSPC, StatusCode::kResourceExhausted},
    {EMFILE, StatusCode::kResourceExhausted},
    {ENFILE, StatusCode::kResourceExhausted},
    {EPIPE, StatusCode::kFailedPrecondition},
    {EBUSY, StatusCode::kFailedPrecondition},
    {EBADF, StatusCode::kFailedPrecondition},
    {ERESTART, StatusCode::kAborted},
    {ESTALE, StatusCode::kAborted},
    {EDEADLK, StatusCode::kAborted},
    {ERANGE, StatusCode::kOutOfRange},
    {EOVERFLOW, StatusCode::kOutOfRange},
    {ENOSYS, StatusCode::kUnimplemented},
    {EOPNOTSUPP, StatusCode::kUnimplemented},
    {ENOTRECOVERABLE, StatusCode::kInternal},
    {EINTR, StatusCode::kUnavailable},
    {EAGAIN, StatusCode::kUnavailable},
};

}  // namespace

std::string StatusCodeToString(StatusCode code) {
  const auto number = static_cast<int32_t>(code);
  // A cast can give a StatusCode that has no enumerator, such as 99, which prints as "99". Both
  // ends are checked because the number is signed and is about to index the table.
  if (number < 0 || number >= std::ssize(kCodeNames)) return std::to_string(number);
  return std::string(kCodeNames[number]);
}

std::ostream& operator<<(std::ostream& out, StatusCode code) { return out << StatusCodeToString(code); }

Status::Status(StatusCode code, std::string_view message) {
  // With kOk, error_ stays null, which is what ok() tests. A new block starts with owners at 1,
  // which counts this object.
  if (code != StatusCode::kOk) error_ = new Error{code, std::string(message)};
}

// Relaxed order is enough: the Status being copied already keeps the block alive.
void Status::Share(Error& error) { error.owners.fetch_add(1, std::memory_order_relaxed); }

void Status::Release(Error* error) {
  // fetch_sub returns the count before the decrement, so 1 marks the last owner. The acquire and
  // release order makes the other owners' use of the block happen before the delete.
  if (error->owners.fetch_sub(1, std::memory_order_acq_rel) == 1) delete error;
}

std::string Status::ToString() const {
  if (ok()) return "OK";
  return StatusCodeToString(error_->code) + ": " + error_->message;
}

std::ostream& operator<<(std::ostream& out, const Status& status) { return out << status.ToString(); }

Status CancelledError(std::string_view message) { return Status(StatusCode::kCancelled, message); }
Status UnknownError(std::string_view message) { return Status(StatusCode::kUnknown, message); }
Status InvalidArgumentError(std::string_view message) { return Status(StatusCode::kInvalidArgument, message); }
Status DeadlineExceededError(std::string_view message) { return Status(StatusCode::kDeadlineExceeded, message); }
Status NotFoundError(std::string_view message) { return Status(StatusCode::kNotFound, message); }
Status AlreadyExistsError(std::string_view message) { return Status(StatusCode::kAlreadyExists, message); }
Status PermissionDeniedError(std::string_view message) { return Status(StatusCode::kPermissionDenied, message); }
Status ResourceExhaustedError(std::string_view message) { return Status(StatusCode::kResourceExhausted, message); }
Status FailedPreconditionError(std::string_view message) { return Status(StatusCode::kFailedPrecondition, message); }
Status AbortedError(std::string_view message) { return Status(StatusCode::kAborted, message); }
Status OutOfRangeError(std::string_view message) { return Status(StatusCode::kOutOfRange, message); }
Status UnimplementedError(std::string_view message) { return Status(StatusCode::kUnimplemented, message); }
Status InternalError(std::string_view message) { return Status(StatusCode::kInternal, message); }
Status UnavailableError(std::string_view message) { return Status(StatusCode::kUnavailable, message); }
Status DataLossError(std::string_view message) { return Status(StatusCode::kDataLoss, message); }

Status Annotate(const Status& status, std::string_view text) {
  if (status.ok() || text.empty()) return status;
  if (status.message().empty()) return Status(status.code(), text);
  // Other copies may share the old block and its fields are const, so the joined message goes into
  // a new one.
  return Status(status.code(), std::string(status.message()).append("; ").append(text));
}

Status StatusFromErrno(int error_number, std::string_view message) {
  for (const ErrnoCode& row : kErrnoCodes) {
    // Negates the table's number and not the argument, since negating INT_MIN would overflow. Zero
    // matches the first row and gives OK, without the message.
    if (error_number == row.error_number || error_number == -row.error_number) return Status(row.code, message);
  }
  return UnknownError(message);
}

namespace status_internal {

Status NotSetYet() { return Status(StatusCode::kUnknown, ""); }

// Without this swap a StatusOr could have no value and yet report an OK status.
Status RequireError(Status status) { return status.ok() ? InternalError("An OK status is not an error") : status; }

void DieOfBadAccess(const Status& status) { LOG(FATAL) << "Bad StatusOr access: " << status; }

}  // namespace status_internal
}  // namespace rezaz

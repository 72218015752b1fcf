/*
 * Turns a status code into an errno by searching a fixed table; the message is lost.
 */
#include "rezaz/qmis/qmis_helpers.h"

#include <cerrno>
#include <utility>

namespace rezaz {

int CanonicalCodeToErrno(const Status& status) {
  using enum StatusCode;
  // EPIPE and EACCES each stand for two codes, so the way back cannot tell kDataLoss from
  // kFailedPrecondition, or kUnauthenticated from kPermissionDenied.
  static constexpr std::pair<StatusCode, int> kErrorNumbers[] = {
      {kOk, 0},
      {kCancelled, ECANCELED},
      {kUnknown, EIO},
      {kInvalidArgument, EINVAL},
      {kDeadlineExceeded, ETIMEDOUT},
      {kNotFound, ENOENT},
      {kAlreadyExists, EEXIST},
      {kPermissionDenied, EACCES},
      {kResourceExhausted, ENOBUFS},
      {kFailedPrecondition, EPIPE},
      {kAborted, ERESTART},
      {kOutOfRange, ERANGE},
      {kUnimplemented, ENOSYS},
      {kInternal, ENOTRECOVERABLE},
      {kUnavailable, EINTR},
      {kDataLoss, EPIPE},
      {kUnauthenticated, EACCES},
  };
  for (const auto& [code, error_number] : kErrorNumbers) {
    if (code == status.code()) return error_number;
  }
  // Reached by a code without a row, which must still count as an error.
  LOG(WARNING) << "Mapping unsupported canonical code to EIO: " << status;
  return EIO;
}

}  // namespace rezaz

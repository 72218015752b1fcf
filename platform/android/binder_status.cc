#include <fmt/format.h>

#include <cstdlib>
#include <cstring>
#include <span>

#include "platform/android/binder.h"

struct AStatus {
  binder_exception_t exception = EX_NONE;
  int32_t code = 0;  // a binder status with EX_TRANSACTION_FAILED, the service's own number with EX_SERVICE_SPECIFIC
  std::string message;
};

namespace {

struct CodeName {
  int32_t code;
  const char* name;
};

constexpr CodeName kExceptionNames[] = {
    {EX_NONE, "EX_NONE"},
    {EX_SECURITY, "EX_SECURITY"},
    {EX_BAD_PARCELABLE, "EX_BAD_PARCELABLE"},
    {EX_ILLEGAL_ARGUMENT, "EX_ILLEGAL_ARGUMENT"},
    {EX_NULL_POINTER, "EX_NULL_POINTER"},
    {EX_ILLEGAL_STATE, "EX_ILLEGAL_STATE"},
    {EX_UNSUPPORTED_OPERATION, "EX_UNSUPPORTED_OPERATION"},
    {EX_SERVICE_SPECIFIC, "EX_SERVICE_SPECIFIC"},
    {EX_TRANSACTION_FAILED, "EX_TRANSACTION_FAILED"},
};

constexpr CodeName kStatusNames[] = {
    {STATUS_UNKNOWN_ERROR, "UNKNOWN_ERROR"},         {STATUS_FAILED_TRANSACTION, "FAILED_TRANSACTION"},
    {STATUS_UNEXPECTED_NULL, "UNEXPECTED_NULL"},     {STATUS_NO_MEMORY, "NO_MEMORY"},
    {STATUS_INVALID_OPERATION, "INVALID_OPERATION"}, {STATUS_BAD_VALUE, "BAD_VALUE"},
    {STATUS_NAME_NOT_FOUND, "NAME_NOT_FOUND"},       {STATUS_DEAD_OBJECT, "DEAD_OBJECT"},
    {STATUS_NOT_ENOUGH_DATA, "NOT_ENOUGH_DATA"},
};

const char* NameOf(int32_t code, std::span<const CodeName> names) {
  for (const CodeName& entry : names) {
    if (entry.code == code) return entry.name;
  }
  return "unknown";
}

std::string Describe(const AStatus& status) {
  const bool failed_transaction = status.exception == EX_TRANSACTION_FAILED;
  const int32_t code = failed_transaction ? status.code : status.exception;
  const char* name = failed_transaction ? NameOf(code, kStatusNames) : NameOf(code, kExceptionNames);
  const std::string error = status.exception == EX_SERVICE_SPECIFIC ? fmt::format("{}: ", status.code) : "";
  return fmt::format("Status({}, {}): '{}{}'", code, name, error, status.message);
}

}  // namespace

AStatus* AStatus_newOk() { return new AStatus; }

AStatus* AStatus_fromStatus(binder_status_t status) {
  return status == STATUS_OK ? AStatus_newOk() : new AStatus{EX_TRANSACTION_FAILED, status};
}

AStatus* AStatus_fromExceptionCode(binder_exception_t exception) {
  return AStatus_fromExceptionCodeWithMessage(exception, nullptr);
}

AStatus* AStatus_fromExceptionCodeWithMessage(binder_exception_t exception, const char* message) {
  const int32_t code = exception == EX_TRANSACTION_FAILED ? STATUS_FAILED_TRANSACTION : 0;
  return new AStatus{exception, code, message == nullptr ? "" : message};
}

AStatus* AStatus_fromServiceSpecificErrorWithMessage(int32_t error, const char* message) {
  return new AStatus{EX_SERVICE_SPECIFIC, error, message == nullptr ? "" : message};
}

void AStatus_delete(AStatus* status) { delete status; }

bool AStatus_isOk(const AStatus* status) { return status->exception == EX_NONE; }

binder_status_t AStatus_getStatus(const AStatus* status) {
  return status->exception == EX_TRANSACTION_FAILED ? status->code : STATUS_OK;
}

binder_exception_t AStatus_getExceptionCode(const AStatus* status) { return status->exception; }

int32_t AStatus_getServiceSpecificError(const AStatus* status) {
  return status->exception == EX_SERVICE_SPECIFIC ? status->code : 0;
}

const char* AStatus_getMessage(const AStatus* status) { return status->message.c_str(); }

const char* AStatus_getDescription(const AStatus* status) { return strdup(Describe(*status).c_str()); }

void AStatus_deleteDescription(const char* description) { std::free(const_cast<char*>(description)); }

std::string ndk::ScopedAStatus::getDescription() const { return status_ ? Describe(*status_) : "(null status)"; }

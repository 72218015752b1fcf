// The short name by which the hardware layer knows the camera framework, and the framework's way to report errors.
#pragma once

#include <cstring>
#include <string_view>

#include "platform/android/utils.h"
#include "platform/camera_framework/hal_types.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/util/source_location.h"

namespace rezaz {

namespace zch = ::android::vorivu_camera_hal;

using ::android::OK;
using ::android::status_t;

// The system's text for a status. The generic failure has no positive counterpart.
inline const char* ErrorText(status_t status) { return std::strerror(status == zch::kUnknownError ? status : -status); }

// Logs the reason as an error of the calling line, and gives `status` back.
inline status_t Refuse(status_t status, std::string_view reason, SourceLocation location = SourceLocation::current()) {
  android::base::LogMessage(location.file, location.line, android::base::ERROR).stream() << reason;
  return status;
}

}  // namespace rezaz

// When a frame was exposed, from its shutter notification, for the records of the 3A algorithms. In ns of the boot
// clock.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/fabric/frame/frame.h"

namespace rezaz {

// Each gives nothing for a frame that was dropped, has failed, or stands under another number than its own. It fails
// when the time cannot be computed; the first and the last also when it is negative.
namespace ThreeAInputUtils {
StatusOr<std::optional<int64_t>> GetStartOfExposureTime(const Frame& frame);
StatusOr<std::shared_ptr<ExposureSet<int64_t>>> GetStartOfExposureTimes(const Frame& frame);  // of all exposures
StatusOr<std::optional<int64_t>> GetStartOfFrameTime(const Frame& frame);
}  // namespace ThreeAInputUtils

// Fills those of `soe_timestamp`, `soe_timestamp_set` and `sof_timestamp` that a record has. A time that fails is
// logged and stays absent. For GatherWindow: From(shutter_notification_, AddShutterTimes()).
class AddShutterTimes {
 public:
  template <typename Record>
  void operator()(Record& record, const ShutterNotification&, const Frame& frame) const {
    record.soe_timestamp = OrAbsent(ThreeAInputUtils::GetStartOfExposureTime(frame), "soe timestamp");
    if constexpr (requires { record.soe_timestamp_set; }) {
      record.soe_timestamp_set = OrAbsent(ThreeAInputUtils::GetStartOfExposureTimes(frame), "soe timestamp set");
    }
    if constexpr (requires { record.sof_timestamp; }) {
      record.sof_timestamp = OrAbsent(ThreeAInputUtils::GetStartOfFrameTime(frame), "sof timestamp");
    }
  }

 private:
  template <typename T>
  static T OrAbsent(StatusOr<T> time, const char* what) {
    if (time.ok()) return *std::move(time);
    LogFailure(what, time.status());
    return {};
  }
  static void LogFailure(const char* what, const Status& status);
};

}  // namespace rezaz

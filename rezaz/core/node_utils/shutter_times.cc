#include "rezaz/core/node_utils/shutter_times.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/fabric/frame/payload_frame.h"

namespace rezaz {
namespace {

// Null: the frame tells no time.
StatusOr<const ShutterNotification*> GetNotification(const Frame& frame) {
  if (!frame.IsUsable() || frame.GetAbsoluteFrameNumber() != frame.GetOriginalFrameNumber()) return nullptr;
  ASSIGN_OR_RETURN(const ShutterNotification* shutter_notification, frame.GetPayload<ShutterNotification>(),
                   "Failed to get ShutterNotification payload from bundle");
  CHECK(shutter_notification->GetFence()->IsSignaled());
  return shutter_notification;
}

StatusOr<std::optional<int64_t>> RefuseNegative(int64_t time, const char* what, const Frame& frame) {
  if (time >= 0) return std::optional(time);
  return InvalidArgumentErrorBuilder() << what << " timestamp < 0 on frame [" << frame.GetAbsoluteFrameNumber()
                                       << "] is not supported by the 3A interface.";
}

}  // namespace

StatusOr<std::optional<int64_t>> ThreeAInputUtils::GetStartOfExposureTime(const Frame& frame) {
  ASSIGN_OR_RETURN(const ShutterNotification* notification, GetNotification(frame));
  if (notification == nullptr) return std::optional<int64_t>();
  ASSIGN_OR_RETURN(const int64_t time, notification->GetStartOfExposureTimestamp(),
                   "Failed to get timestamp from shutter notification");
  return RefuseNegative(time, "Start of exposure", frame);
}

StatusOr<std::shared_ptr<ExposureSet<int64_t>>> ThreeAInputUtils::GetStartOfExposureTimes(const Frame& frame) {
  ASSIGN_OR_RETURN(const ShutterNotification* notification, GetNotification(frame));
  if (notification == nullptr) return std::shared_ptr<ExposureSet<int64_t>>();
  ASSIGN_OR_RETURN(ExposureSet<int64_t> times, notification->GetStartOfExposureTimestamps(),
                   "Failed to get SOE timestamps from shutter notification");
  return std::make_shared<ExposureSet<int64_t>>(std::move(times));
}

StatusOr<std::optional<int64_t>> ThreeAInputUtils::GetStartOfFrameTime(const Frame& frame) {
  ASSIGN_OR_RETURN(const ShutterNotification* notification, GetNotification(frame));
  if (notification == nullptr) return std::optional<int64_t>();
  ASSIGN_OR_RETURN(const int64_t time, notification->GetTimestamp(),
                   "Failed to get sof timestamp from shutter notification");
  return RefuseNegative(time, "Start of frame", frame);
}

void AddShutterTimes::LogFailure(const char* what, const Status& status) {
  LOG_EVERY_N_SEC(WARNING, 5) << "Failed to add " << what << " to synchronized inputs. " << status;
}

}  // namespace rezaz

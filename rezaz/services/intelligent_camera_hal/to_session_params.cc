/*
 * Translates the session parameters that arrive over AIDL into the controller's own structure, one
 * enumeration value at a time. Convert does the range check for each of them, and ToSessionParams
 * names the last valid value of each enumeration.
 */
#include "rezaz/services/intelligent_camera_hal/to_session_params.h"

#include <string_view>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

// The enumerations of the interface and of the camera have the same numbers, from 0 to `last` on.
template <typename To, typename From>
To Convert(From value, To last, std::string_view name) {
  const int64_t number = EnumToValue(value);
  // The test comes before the cast, so a number outside 0 to `last` never becomes an enumerator.
  if (number >= 0 && number <= EnumToValue(last)) return static_cast<To>(number);
  LOG_EVERY_N_SEC(ERROR, 5) << "Unknown AIDL " << name << ": " << number;
  return To{};
}

}  // namespace

IntelligentCameraSessionParams ToSessionParams(
    const aidl::com::vorivu::android::rezaz::intelligentcamerahal::SessionParams& params) {
  IntelligentCameraSessionParams converted;
  for (const auto type : params.dataTypes) {
    converted.data_types.push_back(Convert(type, IntelligentDataType::kAuxiliary, "DataType"));
  }
  converted.delivery_strategy = Convert(params.deliveryStrategy, DeliveryStrategy::kOnEvent, "DeliveryStrategy");
  converted.fps = params.fps;
  // The event types are optional in the interface. When they are absent, the list stays empty and
  // the other fields are already filled.
  if (!params.eventTypes) return converted;
  for (const auto type : *params.eventTypes) {
    converted.event_types.push_back(Convert(type, IntelligentEventType::kEvent, "EventType"));
  }
  return converted;
}

}  // namespace rezaz

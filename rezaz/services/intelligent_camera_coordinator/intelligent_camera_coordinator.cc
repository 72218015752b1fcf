/*
 * Stands in front of the intelligent camera sessions: the coordinator holds the controller found
 * in the device context, checks the parameters of a client and, if they pass, creates a session
 * that shares this controller. The checks run in a fixed order, strategy, data types, then events
 * or rate, so a request with several errors is told the first one.
 */
#include "rezaz/services/intelligent_camera_coordinator/intelligent_camera_coordinator.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/services/intelligent_camera_coordinator/intelligent_camera_coordinator_session.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kMaxFps{"vendor.camera.debug.intelligent_camera_max_requested_fps", 30,
                                    "the most deliveries a second that a client may ask for"};

// Empty for a type that sessions offer.
std::string_view NameOfUnsupported(IntelligentDataType type) {
  // Without a default, a compiler can warn of an enumerator that is left out; values outside the
  // enumeration end as kUnknown as well.
  switch (type) {
    case IntelligentDataType::kFace:
    case IntelligentDataType::kSubject:
    case IntelligentDataType::kAuxiliary: return "";
    case IntelligentDataType::kSceneInfo: return "kSceneInfo";
    case IntelligentDataType::kSaliency: return "kSaliency";
    case IntelligentDataType::kUnknown: break;
  }
  return "kUnknown";
}

Status CheckParams(const IntelligentCameraSessionParams& params) {
  if (params.delivery_strategy != DeliveryStrategy::kPeriodic &&
      params.delivery_strategy != DeliveryStrategy::kOnEvent) {
    return InvalidArgumentErrorBuilder() << "The specified delivery strategy "
                                         << (params.delivery_strategy == DeliveryStrategy::kPull ? "kPull" : "kUnknown")
                                         << " is not supported.";
  }
  // An empty list passes; otherwise the first unsupported type is named.
  for (const IntelligentDataType type : params.data_types) {
    const std::string_view name = NameOfUnsupported(type);
    if (name.empty()) continue;
    return InvalidArgumentErrorBuilder() << "The specified dataType " << name << " is not supported.";
  }
  // fps isn't looked at for delivery on events, just as event_types isn't for periodic delivery.
  // An empty list of events passes.
  if (params.delivery_strategy == DeliveryStrategy::kOnEvent) {
    if (std::ranges::count(params.event_types, IntelligentEventType::kUnknown) == 0) return OkStatus();
    return InvalidArgumentError("The specified EventType kUnknown is not supported.");
  }
  // With the default limit of 30, rates of 1 and 30 pass while 0 and 31 are refused. A limit below
  // 1 leaves no rate that passes.
  const int32_t max_fps = kMaxFps.Get();
  if (params.fps >= 1 && params.fps <= max_fps) return OkStatus();
  return InvalidArgumentErrorBuilder() << "The specified fps " << params.fps
                                       << " is not supported. It must be between 1 and " << max_fps << ".";
}

}  // namespace

StatusOr<std::shared_ptr<IntelligentCameraCoordinator>> IntelligentCameraCoordinator::Create(
    const DeviceContext& device_context) {
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<IntelligentCameraController>(),
                   "error getting IntelligentCameraController");
  return std::make_shared<IntelligentCameraCoordinator>(std::move(controller));
}

IntelligentCameraCoordinator::IntelligentCameraCoordinator(std::shared_ptr<IntelligentCameraController> controller)
    : controller_(std::move(controller)) {}

StatusOr<std::shared_ptr<IntelligentCameraCoordinatorSession>> IntelligentCameraCoordinator::CreateSession(
    const IntelligentCameraSessionParams& params,
    std::shared_ptr<aidl::com::vorivu::android::rezaz::intelligentcamerahal::IIntelligentCameraCallback> callback,
    std::function<void()> end_callback) {
  // Checked before anything is made: a refused request doesn't touch the controller, and
  // end_callback isn't called.
  RETURN_IF_ERROR(CheckParams(params));
  return IntelligentCameraCoordinatorSession::Create(params, controller_, std::move(callback), std::move(end_callback));
}

}  // namespace rezaz

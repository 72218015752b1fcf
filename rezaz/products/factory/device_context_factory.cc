#include "rezaz/products/factory/device_context_factory.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/controllers/fd_event_relay/fd_event_relay_controller.h"
#include "rezaz/controllers/telemetry/session_telemetry_controller.h"
#include "rezaz/controllers/telemetry/telemetry_controller_impl.h"
#include "rezaz/qmis/device/real_device.h"

#define REZAZ_QUOTE(name) #name
#define REZAZ_NAME_OF(macro) REZAZ_QUOTE(macro)

namespace rezaz {

StatusOr<std::unique_ptr<DeviceContext>> CreateDeviceContext(std::string_view device_name) {
  if (!REZAZ_DEVICE_CONTEXT_CLASS::SupportsDevice(device_name)) {
    return FailedPreconditionErrorBuilder()
           << REZAZ_NAME_OF(REZAZ_DEVICE_CONTEXT_CLASS) << " does not support current device " << device_name;
  }

  // Every kernel device needs these from the moment it is opened.
  const auto telemetry = std::make_shared<TelemetryControllerImpl>();
  const auto session_telemetry = std::make_shared<SessionTelemetryController>(telemetry);
  const auto relay = std::make_shared<FdEventRelay>(MakeSyscallInterface());

  ASSIGN_OR_RETURN(std::unique_ptr<DeviceContext> context,
                   REZAZ_DEVICE_CONTEXT_CLASS::Create(RealDeviceFactory(session_telemetry, relay)));
  context->AddController<SessionTelemetryController>(session_telemetry);
  context->AddController<TelemetryController>(telemetry);
  context->AddController<FdEventRelayController>(std::make_shared<FdEventRelayController>(relay));

  // The camera works without the service, and each report tries again.
  if (const Status status = telemetry->ConnectStatsService(); !status.ok()) LOG(VERBOSE) << status;
  return context;
}

}  // namespace rezaz

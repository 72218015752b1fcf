#include "rezaz/controllers/flash_and_ranging.h"

#include <fcntl.h>

#include "rezaz/api/log/log.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/flash_driver_proxy.h"
#include "rezaz/controllers/generic_device_context_options.h"
#include "rezaz/drivers/tof/tof_driver_proxy.h"
#include "rezaz/qmis/device/real_device.h"
#include "rezaz/utils/telemetry/qmis_quor_client.h"

namespace rezaz {
namespace {

template <typename Interface, typename Proxy>
Status RegisterIfItWorks(std::shared_ptr<Proxy> proxy, const std::string& description, DeviceContext& context) {
  if (const Status status = proxy->PowerUp(); !status.ok()) {
    LOG(ERROR) << description << " failed to power up, disabling it: " << status;
    return OkStatus();
  }
  RETURN_IF_ERROR(proxy->PowerDown());
  context.AddController<Interface>(std::move(proxy));
  return OkStatus();
}

Status RegisterFlash(const RealDeviceFactory& opener, const FlashEntry& options, DeviceContext& context) {
  CHECK(options.constructor);
  ASSIGN_OR_RETURN(auto device, opener.Open(options.device_node, O_RDWR, BlockDevice::kFlash));
  ASSIGN_OR_RETURN(auto client, QmisQuorClient::Create(std::move(device)));
  ASSIGN_OR_RETURN(auto flash_driver, options.constructor(std::move(client)));
  CHECK(flash_driver.get() != nullptr);
  return RegisterIfItWorks<FlashController>(std::make_shared<FlashDriverProxy>(std::move(flash_driver)),
                                            "Flash device (" + options.device_node + ")", context);
}

Status RegisterTof(const RealDeviceFactory& opener, const TofEntry& entry, DeviceContext& context) {
  std::unique_ptr<QmisClient> client;
  if (entry.device_name.starts_with("/dev/qmis")) {
    ASSIGN_OR_RETURN(auto device, opener.Open(entry.device_name, O_RDWR, BlockDevice::kTimeOfFlight));
    ASSIGN_OR_RETURN(client, QmisQuorClient::Create(std::move(device)));
  }
  ASSIGN_OR_RETURN(auto tof_driver, entry.constructor(std::move(client)));
  CHECK(tof_driver.get() != nullptr);
  auto tof = std::make_shared<TofDriverProxy>(std::move(tof_driver));
  const std::string description = "Tof device " + tof->GetName() + " (" + entry.device_name + ")";
  return RegisterIfItWorks<TofController>(std::move(tof), description, context);
}

}  // namespace

void RegisterFlashAndRanging(const GenericDeviceContextOptions& options, DeviceContext& context) {
  const RealDeviceFactory& opener = *options.device_opener;
  for (const FlashEntry& entry : options.flash_entries) {
    if (const Status status = RegisterFlash(opener, entry, context); !status.ok())
      LOG(ERROR) << "Failed to create flash, " << status;
  }
  for (const TofEntry& entry : options.tof_entries) {
    if (const Status status = RegisterTof(opener, entry, context); !status.ok())
      LOG(ERROR) << "Failed to create ToF, " << status;
  }
}

}  // namespace rezaz

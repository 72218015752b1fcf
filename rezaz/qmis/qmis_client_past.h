// Lets the client fill one transaction packet whatever the age of the kernel driver. What a version lacks is left out;
// nested transactions before version 3 and several completion fences before version 4 are fatal.
#pragma once

#include <cstdint>

#include "platform/imaging_driver/qmis_uapi.h"
#include "rezaz/api/status/status.h"
#include "rezaz/qmis/device/device.h"

namespace rezaz {

// Send a transaction in the form that the driver's version of the command has; its answers end up in `command`.
Status SubmitTransactionCurrent(Device& device, qmis_cmd_transaction_info& command);
Status SubmitTransactionV6(Device& device, qmis_cmd_transaction_info& command);
Status SubmitTransactionV5(Device& device, qmis_cmd_transaction_info& command);
Status SubmitTransactionV4(Device& device, qmis_cmd_transaction_info& command);
Status SubmitTransactionV3(Device& device, qmis_cmd_transaction_info& command);
Status SubmitTransactionV2(Device& device, qmis_cmd_transaction_info& command);
Status SubmitTransactionV1(Device& device, qmis_cmd_transaction_info& command);  // then the form before it

using TransactionSubmitFunction = Status (*)(Device& device, qmis_cmd_transaction_info& command);
StatusOr<TransactionSubmitFunction> GetTransactionSubmitFunction(int32_t version);

}  // namespace rezaz

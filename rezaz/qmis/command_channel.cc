#include "rezaz/qmis/command_channel.h"

#include "rezaz/api/strings/strings.h"

namespace rezaz {

Status ExchangeCommand(Device& device, qmis_cmd_header& command) {
  Status status = device.Ioctl(QMIS_IOC_COMMAND, &command);
  if (status.ok()) device.RecordCommand(command);
  return status;
}

Status CommandChannel::Send(std::string_view operation, qmis_cmd_header& command) const {
  if (const Status status = Exchange(command); !status.ok()) return Annotate(status, FailureText(operation));
  if (command.ret_code != 0) return InternalError(StrCat(FailureText(operation), " return code: ", +command.ret_code));
  return OkStatus();
}

Status CommandChannel::Send(std::string_view operation, qmis_cmd_id id) const {
  qmis_cmd_header command{id};
  return Send(operation, command);
}

std::string CommandChannel::FailureText(std::string_view operation) const {
  return StrCat(operation, " failed for ", name_);
}

}  // namespace rezaz

// Sends command packets to one device and turns their two kinds of failure into statuses. Private to the client, which
// shares it with the cleanups of its buffers. Thread-safe.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "platform/imaging_driver/qmis_uapi.h"
#include "rezaz/api/status/status.h"
#include "rezaz/qmis/device/device.h"

namespace rezaz {

// The status is the ioctl's; the driver's own answer is in the packet that `command` begins.
Status ExchangeCommand(Device& device, qmis_cmd_header& command);

class CommandChannel {
 public:
  CommandChannel(std::unique_ptr<Device> device, std::string name)
      : device_(std::move(device)), name_(std::move(name)) {}

  Device& device() const { return *device_; }
  const std::string& name() const { return name_; }  // the client's, for messages

  Status Exchange(qmis_cmd_header& command) const { return ExchangeCommand(*device_, command); }

  // Fails with the ioctl's status, or with Internal when the driver refuses; both say "<operation> failed for <name>".
  Status Send(std::string_view operation, qmis_cmd_header& command) const;
  Status Send(std::string_view operation, qmis_cmd_id id) const;  // a packet without a body

  std::string FailureText(std::string_view operation) const;

 private:
  const std::unique_ptr<Device> device_;
  const std::string name_;
};

}  // namespace rezaz

// Answers every request with a shutter notification, for graphs without a sensor.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/ports/input_port.h"
#include "rezaz/fabric/ports/output_port.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

// A frame's exposure starts at its number, in nanoseconds.
class FakeShutterNode : public Node {
 public:
  static StatusOr<std::shared_ptr<FakeShutterNode>> Make(std::string_view name) {
    return std::make_shared<FakeShutterNode>(name);
  }

  explicit FakeShutterNode(std::string_view name);

  InputProxy request() { return {this, &request_}; }
  OutputProxy shutter_notification() { return {this, &shutter_notification_}; }
  // Empty. A camera that reports its results in two parts needs a first one, and such a graph has no 3A to fill it.
  OutputProxy early_metadata() { return {this, &early_metadata_}; }

  std::string GetClassName() const override { return "FakeShutterNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  TypedInputPort<RequestPayload> request_{"request"};
  TypedOutputPort<ShutterNotification> shutter_notification_{"shutter_notification", request_};
  TypedOutputPort<SharedMetadataSource> early_metadata_{"early_metadata", request_};
  const std::shared_ptr<const CameraMetadata> no_metadata_;
};

}  // namespace rezaz

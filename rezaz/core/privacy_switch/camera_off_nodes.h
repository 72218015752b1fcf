// Stand in for a sensor and its results in a graph without a camera.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/privacy_switch/camera_off_metadata.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/ports/input_port.h"
#include "rezaz/fabric/ports/output_port.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

// The exposure of every frame starts when its request comes by.
class CameraOffShutterNode : public Node {
 public:
  static StatusOr<std::shared_ptr<CameraOffShutterNode>> Make(std::string_view name) {
    return std::make_shared<CameraOffShutterNode>(name);
  }
  explicit CameraOffShutterNode(std::string_view name) : Node(name) {
    AddInputGroup({&request_}, {&shutter_notification_});
  }

  InputProxy request() { return {this, &request_}; }
  OutputProxy shutter_notification() { return {this, &shutter_notification_}; }

  std::string GetClassName() const override { return "CameraOffShutterNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  TypedInputPort<RequestPayload> request_{"request"};
  TypedOutputPort<ShutterNotification> shutter_notification_{"shutter_notification", request_};
};

// Answers a dropped request like any other.
class CameraOffMetadataNode : public Node {
 public:
  static StatusOr<std::shared_ptr<CameraOffMetadataNode>> Make(std::string_view name) {
    return std::make_shared<CameraOffMetadataNode>(name);
  }
  explicit CameraOffMetadataNode(std::string_view name) : Node(name) { AddInputGroup({&request_}, {&metadata_}); }

  InputProxy request() { return {this, &request_}; }
  OutputProxy metadata() { return {this, &metadata_}; }

  std::string GetClassName() const override { return "CameraOffMetadataNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  TypedInputPort<RequestPayload> request_{"request"};
  TypedOutputPort<CameraOffMetadataSource> metadata_{"metadata", request_};
};

}  // namespace rezaz

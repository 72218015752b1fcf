// Answers every request with a dropped image, for a stream that nothing can fill.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/memory/image.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class FrameDropNode : public Node {
 public:
  static StatusOr<std::shared_ptr<FrameDropNode>> Make(std::string_view name) {
    return std::make_shared<FrameDropNode>(name);
  }
  explicit FrameDropNode(std::string_view name) : Node(name) { AddInputGroup({&request_}, {&image_}); }

  InputProxy request() { return {this, &request_}; }
  OutputProxy image() { return {this, &image_}; }

  std::string GetClassName() const override { return "FrameDropNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override { return NodeRun(*this, inputs, request_).Finish(); }

 private:
  RequestInputPort request_{"request", MetadataAccessList(absl::flat_hash_set<uint32_t>())};
  TypedOutputPort<Image> image_{"image", request_};
};

}  // namespace rezaz

// Mirrors YUV 4:2:0 pictures left to right, or passes them on as they are. For the pictures of a remote camera.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/memory/image.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

class MirrorNode : public Node {
 public:
  static StatusOr<std::shared_ptr<MirrorNode>> Make(std::string_view name, std::shared_ptr<Allocator> allocator,
                                                    bool mirror_enabled);
  MirrorNode(std::string_view name, std::shared_ptr<Allocator> allocator, bool mirror_enabled);

  InputProxy input() { return {this, &input_}; }
  OutputProxy output() { return {this, &output_}; }

  std::string GetClassName() const override { return "MirrorNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status MirrorImage(NodeRun& run, const Image& image);

  const bool mirror_enabled_;
  TypedInputPort<Image> input_{"input"};
  TypedOutputPort<Image> output_{"output", input_};
};

}  // namespace rezaz

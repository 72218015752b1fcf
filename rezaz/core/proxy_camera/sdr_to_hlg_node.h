// Turns the pictures of a remote camera into HLG ones, for streams of high dynamic range.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/memory/image.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

// Pictures of another format, and those that are of high dynamic range already, are dropped.
class SdrToHlgNode : public Node {
 public:
  static StatusOr<std::shared_ptr<SdrToHlgNode>> Make(std::string_view name, std::shared_ptr<Allocator> allocator) {
    return std::make_shared<SdrToHlgNode>(name, std::move(allocator));
  }
  SdrToHlgNode(std::string_view name, std::shared_ptr<Allocator> allocator)
      : Node(name, /*instance_parallelizable=*/false, std::move(allocator)) {
    AddInputGroup({&sdr_input_}, {&hlg_output_});
  }

  InputProxy sdr_input() { return {this, &sdr_input_}; }
  OutputProxy hlg_output() { return {this, &hlg_output_}; }

  std::string GetClassName() const override { return "SdrToHlgNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status Convert(NodeRun& run, const Image& sdr);

  TypedInputPort<Image> sdr_input_{"sdr_input"};
  TypedOutputPort<Image> hlg_output_{"hlg_output", sdr_input_};
};

}  // namespace rezaz

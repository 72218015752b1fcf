// Answers every frame on its trigger, also a drop, with a mesh that displaces nothing: for warps that no stabilisation
// or face correction drives.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/warp_mesh.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

class GenerateTestMeshNode : public Node {
 public:
  static StatusOr<std::shared_ptr<GenerateTestMeshNode>> Make(const DeviceContext& device_context,
                                                              std::string_view name);
  GenerateTestMeshNode(std::string_view name, Size mesh_size);

  InputProxy trigger_input() { return {this, &trigger_input_}; }
  OutputProxy test_mesh() { return {this, &test_mesh_}; }

  std::string GetClassName() const override { return "GenerateTestMeshNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  const Size mesh_size_;
  InputPort trigger_input_{"trigger_input", FrameTypePattern()};
  TypedOutputPort<WarpMesh> test_mesh_{"test_mesh", trigger_input_};
};

}  // namespace rezaz

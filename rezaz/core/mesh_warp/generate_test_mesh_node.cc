/*
 * Asks the mesh warp controller for its mesh size once, in Make, and then sends a newly allocated
 * mesh of that size for each frame, without needing the controller again.
 */
#include "rezaz/core/mesh_warp/generate_test_mesh_node.h"

#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/mesh_warp/mesh_warp_controller.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

// A missing controller or an unknown mesh size fails here, so a constructed node has no such case
// left to handle.
StatusOr<std::shared_ptr<GenerateTestMeshNode>> GenerateTestMeshNode::Make(const DeviceContext& device_context,
                                                                           std::string_view name) {
  ASSIGN_OR_RETURN(const auto controller, device_context.GetController<MeshWarpController>(),
                   "failed to get MeshWarpController");
  ASSIGN_OR_RETURN(const Size mesh_size, controller->GetMeshWarpSize());
  return std::make_shared<GenerateTestMeshNode>(name, mesh_size);
}

GenerateTestMeshNode::GenerateTestMeshNode(std::string_view name, Size mesh_size) : Node(name), mesh_size_(mesh_size) {
  AddInputGroup({&trigger_input_}, {&test_mesh_});
}

Status GenerateTestMeshNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, trigger_input_);
  // The vector's elements start at zero, which is what makes the mesh displace nothing.
  run.Send(test_mesh_,
           std::make_shared<WarpMesh>(mesh_size_, std::vector<float>(WarpMesh::ExpectedMeshVectorSize(mesh_size_))));
  return run.Finish();
}

}  // namespace rezaz

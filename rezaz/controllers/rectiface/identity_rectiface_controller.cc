/*
 * Answers each request with a mesh of zero displacements and empty metadata, whatever the input
 * holds. The context takes its mesh size from the controller that creates it, so the mesh agrees
 * with GetWarpMeshSize.
 */
#include "rezaz/controllers/rectiface/identity_rectiface_controller.h"

#include "rezaz/api/metadata/camera_metadata_implementation.h"

namespace rezaz {
namespace {

class IdentityRectifaceContext : public RectifaceContext {
 public:
  explicit IdentityRectifaceContext(Size mesh_size) : mesh_size_(mesh_size) {}

  StatusOr<RectifaceControllerOutput> Process(const RectifaceControllerInput&) override {
    // The vector is value-initialised, so each displacement is 0, and it has the length that
    // WarpMesh expects for this size.
    std::vector<float> no_displacement(WarpMesh::ExpectedMeshVectorSize(mesh_size_));
    return RectifaceControllerOutput{.warp_mesh = std::make_shared<WarpMesh>(mesh_size_, std::move(no_displacement)),
                                     .warp_mesh_metadata = std::make_shared<CameraMetadataImplementation>()};
  }
  std::optional<SampleQueryWindow> GetGyroQueryInterval(const FrameTiming&, std::optional<Duration>) override {
    return std::nullopt;
  }

 private:
  const Size mesh_size_;
};

}  // namespace

StatusOr<std::unique_ptr<RectifaceContext>> IdentityRectifaceController::CreateContext(const RectifaceContextOptions&) {
  return std::make_unique<IdentityRectifaceContext>(GetWarpMeshSize());
}

}  // namespace rezaz

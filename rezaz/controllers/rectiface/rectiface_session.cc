#include "rezaz/controllers/rectiface/rectiface_session.h"

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

Status SetTeleStabilization(bool enabled, MurNodeWrapper& eis_node) {
  RETURN_IF_ERROR(eis_node.SetProperty("persist.vendor.camera.eis.use_digital_zoom_only", enabled));
  return eis_node.SetProperty(kForceTeleProperty, enabled);
}

std::vector<float> MakeUncroppingMesh(Size mesh_size, float crop_ratio) {
  const float shown = 1 - 2 * crop_ratio;
  CHECK_GT(shown, 0);
  const float growth = 1 / shown - 1;
  const size_t count = size_t{1} * mesh_size.width * mesh_size.height;
  std::vector<float> mesh(2 * count);
  for (size_t i = 0; i < count; ++i) {
    const float x = static_cast<float>(i % mesh_size.width) / static_cast<float>(mesh_size.width - 1);
    const float y = static_cast<float>(i / mesh_size.width) / static_cast<float>(mesh_size.height - 1);
    mesh[i] = growth * (x - 0.5f) * kMeshSpace.width;
    mesh[count + i] = growth * (y - 0.5f) * kMeshSpace.height;
  }
  return mesh;
}

}  // namespace rezaz

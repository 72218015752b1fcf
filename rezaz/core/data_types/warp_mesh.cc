#include "rezaz/core/data_types/warp_mesh.h"

#include <sstream>
#include <utility>

namespace rezaz {

std::ostream& operator<<(std::ostream& os, MirrorType type) {
  switch (type) {
    case MirrorType::kNoMirror: return os << "no_mirror";
    case MirrorType::kMirrorAlongWidth: return os << "mirror_along_width";
    case MirrorType::kMirrorAlongHeight: return os << "mirror_along_height";
  }
  return os << "unknown_mirror_type";
}

WarpMesh::WarpMesh(Size size, NormalizedCrop crop) : size_(size), crop_(crop) {}

WarpMesh::WarpMesh(Size size, std::vector<float> mesh, NormalizedCrop crop)
    : size_(size), mesh_(std::move(mesh)), crop_(crop) {
  CHECK(mesh_.size() == ExpectedMeshVectorSize(size_))
      << "Mismatched sizes - vector: " << mesh_.size() << " input size: " << size_ << " x kNumDims: " << kNumDims
      << " in WarpMesh";
  fence_.Signal(OkStatus());
}

void WarpMesh::SetMesh(std::vector<float> mesh) {
  CHECK(mesh.size() == ExpectedMeshVectorSize(size_))
      << "Mismatched sizes - vector: " << mesh.size() << " expected size: " << size_ << " x kNumDims: " << kNumDims
      << " in SetMesh";
  mesh_ = std::move(mesh);
}

std::string WarpMesh::DebugStr() const {
  std::ostringstream dimensions;
  dimensions << size_;
  return BuildRezazDebugStr("WarpMesh", {{"dimensions", dimensions.str()}, {"crop", crop_.DebugStr()}});
}

std::vector<float> MakeUncroppingMesh(Size mesh_size, float crop_ratio) {
  const float growth = 1 / (1 - 2 * crop_ratio) - 1;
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

// A grid of displacements by which the warp engine resamples an image: an output pixel shows the input at its own
// position plus the displacement. A mesh may be sent before it is filled; readers wait for its fence.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/api/thread/fence.h"

namespace rezaz {

enum class MirrorType : uint32_t {
  kNoMirror = 0,
  kMirrorAlongWidth = 1,   // swaps top and bottom
  kMirrorAlongHeight = 2,  // swaps left and right
};
std::ostream& operator<<(std::ostream& os, MirrorType type);

class WarpMesh : public Printable, public FencedObject {
 public:
  static constexpr size_t kNumDims = 2;
  static size_t ExpectedMeshVectorSize(Size size) { return kNumDims * size.width * size.height; }

  // To be filled and signalled later.
  explicit WarpMesh(Size size, NormalizedCrop crop = {});
  // Complete and signalled. Fatal unless the vector has the expected size.
  WarpMesh(Size size, std::vector<float> mesh, NormalizedCrop crop = {});

  // In vertices.
  Size size() const { return size_; }
  int64_t vertex_count() const { return int64_t{size_.width} * size_.height; }

  // All x values row by row, then all y values.
  const std::vector<float>& mesh() const { return mesh_; }

  // The part of the image that the grid covers.
  const NormalizedCrop& crop() const { return crop_; }

  // Does not signal. Fatal unless the vector has the expected size.
  void SetMesh(std::vector<float> mesh);

  Fence* GetFence() const override { return &fence_; }
  std::string DebugStr() const override;

  std::optional<uint32_t> request_id;  // set before the mesh is sent

 private:
  Size size_;
  std::vector<float> mesh_;
  NormalizedCrop crop_;
  mutable SoftwareFence fence_;
};

// In which the meshes of stabilisation lie, whatever the frame's size. Displacements are in its units; positions go
// from 0 to one less.
inline constexpr SizeF kMeshSpace = {8192, 6144};

// Displacements in it that undo a crop of that ratio, under a half, on each side.
std::vector<float> MakeUncroppingMesh(Size mesh_size, float crop_ratio);

}  // namespace rezaz

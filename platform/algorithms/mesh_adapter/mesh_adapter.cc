#include "platform/algorithms/mesh_adapter/mesh_adapter.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace rezaz {
namespace {

bool IsMesh(const std::vector<float>& values, Size size) {
  return size.width >= 2 && size.height >= 2 && std::ssize(values) == int64_t{2} * size.width * size.height;
}

// Of a target vertex among those of the source, along one side.
struct Place {
  Place(int vertex, int target_vertices, int source_vertices) {
    const double position = 1.0 * vertex * (source_vertices - 1) / (target_vertices - 1);
    before = std::min(static_cast<int>(position), source_vertices - 2);
    share = static_cast<float>(position - before);
  }

  int before;
  float share;
};

}  // namespace

bool ResizeMesh(const std::vector<float>& source, Size source_size, Size target_size, std::vector<float>* target) {
  if (target == nullptr || !IsMesh(source, source_size) || !IsMesh(*target, target_size)) return false;
  auto out = target->begin();
  for (const float* const plane : {source.data(), source.data() + source.size() / 2}) {
    for (int row = 0; row < target_size.height; ++row) {
      const Place y(row, target_size.height, source_size.height);
      for (int column = 0; column < target_size.width; ++column) {
        const Place x(column, target_size.width, source_size.width);
        const float* const above = plane + y.before * source_size.width + x.before;
        const float* const below = above + source_size.width;
        *out++ = std::lerp(std::lerp(above[0], above[1], x.share), std::lerp(below[0], below[1], x.share), y.share);
      }
    }
  }
  return true;
}

bool ConvertDeltaMeshToCamera2(const std::vector<float>& mesh, Size mesh_size, float space_width, float space_height,
                               float left, float top, float width, float height, float* output, bool is_delta) {
  if (output == nullptr || !IsMesh(mesh, mesh_size) || space_width <= 0 || space_height <= 0) return false;
  const size_t count = mesh.size() / 2;
  for (size_t i = 0; i < count; ++i) {
    float x = mesh[i] / space_width;
    float y = mesh[count + i] / space_height;
    if (!is_delta) {
      x += static_cast<float>(i % mesh_size.width) / static_cast<float>(mesh_size.width - 1);
      y += static_cast<float>(i / mesh_size.width) / static_cast<float>(mesh_size.height - 1);
    }
    *output++ = x * width + (is_delta ? 0 : left);
    *output++ = y * height + (is_delta ? 0 : top);
  }
  return true;
}

}  // namespace rezaz

// Converts warp meshes. A mesh is planar: all x values row by row, then all y values.
#pragma once

#include <vector>

#include "rezaz/api/math/geometry.h"

namespace rezaz {

// Linear between the vertices, corners on corners. False when a size is below 2 x 2, or its vector does not have two
// values for each vertex.
bool ResizeMesh(const std::vector<float>& source, Size source_size, Size target_size, std::vector<float>* target);

// Turns displacements in a mesh space of that size into what applications read: x and y of each vertex in turn, in
// pixels, for a mesh that covers the region from (left, top) on. They stay displacements with `is_delta`, and become
// positions without. `output` has room for two values for each vertex. False for a mesh that ResizeMesh refuses.
bool ConvertDeltaMeshToCamera2(const std::vector<float>& mesh, Size mesh_size, float space_width, float space_height,
                               float left, float top, float width, float height, float* output, bool is_delta);

}  // namespace rezaz

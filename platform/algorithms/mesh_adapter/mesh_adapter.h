// Converts warp meshes. A mesh is planar: all x values row by row, then all y values.
#pragma once

#include <vector>

#include "rezaz/api/math/geometry.h"

namespace rezaz {

// Linear between the vertices, corners on corners. False when a size is below 2 x 2, or its vector does not have two
// values for each vertex.
bool ResizeMesh(const std::vector<float>& source, Size source_size, Size target_size, std::vector<float>* target);

}  // namespace rezaz

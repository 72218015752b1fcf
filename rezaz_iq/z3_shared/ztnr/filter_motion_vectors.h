// A low-pass filter for the motion vectors between alignment and merge. A neighbour that moves differently counts for
// less or nothing, so the edges of moving things stay.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct MvFilterOptions {
  bool enforce_hardware_limit = false;  // thresholds above 63 are invalid
  int32_t lowpass_filter_strength = 0;  // sixteenths

  // Up to these differences, summed over both directions, a neighbour counts whole, half and a quarter.
  std::array<int32_t, 3> lowpass_filter_thresholds = {};
  int32_t filter_size = 3;  // or 5

  // A vector stays as it was where the filtered one would move its block more than the margin out of the frame.
  bool apply_inpainting_margin = false;
  int32_t inpainting_margin = 0;  // pixels, up to 255
};

Status ValidateMvFilterOptions(const MvFilterOptions& options);

// The two buffers are distinct and laid out as motion_vector_buffer.h says. A field too small for the filter is copied.
// Fatal for invalid options or an empty frame.
void FilterMotionVectors(const MvFilterOptions& options, Size frame_size, const uint32_t* input_buffer,
                         uint32_t* output_buffer);

}  // namespace rezaz

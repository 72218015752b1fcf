// How the values of a gain map turn an SDR picture into an HDR one. Boosts and capacities are linear ratios.
#pragma once

namespace rezaz {

struct GainmapMetadata {
  float min_content_boost = 1;  // of the value 0
  float max_content_boost = 1;  // of the value 255
  float hdr_capacity_min = 1;   // of a display on which the map begins to count
  float hdr_capacity_max = 1;   // and of one on which it counts in full
  float offset_hdr = 1.f / 64;
  float offset_sdr = 1.f / 64;
  float gamma = 1;
};

}  // namespace rezaz

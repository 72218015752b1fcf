#include "rezaz/core/data_types/output_frame_stats.h"

#include <iterator>
#include <string_view>

namespace rezaz {

void OutputFrameStats::Clear() {
  for (std::atomic<uint32_t>& counter : counters_) counter.store(0, std::memory_order_relaxed);
}

std::ostream& operator<<(std::ostream& out, const OutputFrameStats& stats) {
  constexpr std::string_view kNames[] = {"process_input_count",
                                         "dropped_all_outputs",
                                         "valid_ae",
                                         "valid_pre_lsc_ae",
                                         "valid_uae",
                                         "valid_awb",
                                         "valid_histogram",
                                         "valid_flicker",
                                         "valid_motion",
                                         "valid_cdaf",
                                         "valid_pdaf",
                                         "valid_align",
                                         "valid_alias_map",
                                         "valid_gaussian_pyramid",
                                         "valid_multi_planar_image_pyramid",
                                         "valid_scaled_rgb_stats",
                                         "valid_scaled_yuv_stats",
                                         "valid_lsc",
                                         "valid_bilateral_grid",
                                         "valid_scaled_rgb",
                                         "valid_scaled_yuv",
                                         "valid_cam_data_dump",
                                         "valid_pixel_patch"};
  static_assert(std::size(kNames) == OutputFrameStats::kNumCounters);
  for (int counter = 0; counter < OutputFrameStats::kNumCounters; ++counter) {
    out << (counter == 0 ? "{" : ", ") << kNames[counter] << " = "
        << stats.Get(static_cast<OutputFrameStats::Counter>(counter));
  }
  return out << "}";
}

}  // namespace rezaz

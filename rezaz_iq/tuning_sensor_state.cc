/*
 * Turns a sensor mode's record into debug text, with sizes, ranges and binning written out and the
 * post-processing given by name.
 */
#include "rezaz_iq/tuning_sensor_state.h"

#include <fmt/format.h>

#include "rezaz/api/strings/printable.h"

namespace rezaz {
namespace {

// Compares the whole value, so a combination of flags, such as DODUD with multiframe HDR, gives
// Unknown, and so does Quad Bayer alone.
std::string_view PostProcessName(uint32_t post_process) {
  switch (post_process) {
    case rezaz_api::kPostProcessNone: return "None";
    case rezaz_api::kPostProcessZavav: return "ZAVAV";
    case rezaz_api::kPostProcessDodud: return "DODUD";
    case rezaz_api::kPostProcessVavuzad: return "VAVUZAD";
    default: return "Unknown";
  }
}

}  // namespace

// The sensor crop is left out, so two modes that differ only in it print the same.
std::string TuningSensorModeInfo::DebugStr() const {
  return BuildRezazDebugStr(
      "TuningSensorModeInfo",
      {{"output_image_size", fmt::format("{0}x{1}", output_image_size.width, output_image_size.height)},
       {"frame_rate_range", fmt::format("[{0}, {1}]", frame_rate_range.min, frame_rate_range.max)},
       {"requested_fps_range", fmt::format("[{0}, {1}]", requested_fps_range.min, requested_fps_range.max)},
       {"binning_factor", fmt::format("x:{0}, y:{1}", binning_factor.x, binning_factor.y)},
       {"post_process", PostProcessName(post_process)}});
}

}  // namespace rezaz

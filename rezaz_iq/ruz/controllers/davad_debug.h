// For those who tune the dynamic lens-shading correction: a text file whose sets of parameters take turns from frame to
// frame, and files of the statistics. Belongs to one camera's context. Nothing here fails a frame.
#pragma once

#include <cstdint>
#include <string_view>

#include "rezaz/api/statistics/pixel_grid_statistics.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/ruz/protos/davad_debug_config.pb.h"

namespace rezaz {

class DavadDebug {
 public:
  // Looks at the properties, and reads the file again when the latch has changed.
  void BeginFrame(int64_t frame_number);

  bool enabled() const { return enabled_; }

  // The frame's; null without any.
  const ::davad::DebugParameters* parameters() const { return parameters_; }

  // Only while the file's dump_counter lasts.
  void DumpLscStats(const rezaz_api::CommonPixelGridStatistics& stats, int64_t frame_number,
                    std::string_view camera_name);

 private:
  Status ReadConfig();
  Status SelectParameters(int64_t frame_number);

  bool enabled_ = false;
  int32_t latch_ = 0;
  ::davad::DavadDebugConfig config_;
  const ::davad::DebugParameters* parameters_ = nullptr;  // in config_
};

void ApplyDebugOverrides(const ::davad::DebugParameters& overrides, LscTuningBlock& block);

}  // namespace rezaz

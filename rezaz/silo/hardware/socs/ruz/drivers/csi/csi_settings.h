// The debug switches of the CSI driver, read once when it is made.
#pragma once

#include <cstdint>

#include "rezaz/api/util/chip_revision.h"

namespace rezaz {

struct CsiSettings {
  static CsiSettings FromProperties(ChipRevision chip_revision, bool force_process_frame_number);

  ChipRevision chip_revision = ChipRevision::kRuzProA0;
  bool process_frame_number = true;  // a batch runs at its target frame or not at all

  bool debug_logging = false;
  bool event_log = false;
  bool log_received_frames = false;
  bool frame_rate_profiling = false;
  int32_t profiling_interval_seconds = 1;

  bool ebuf_enable = true;
  bool front_camera_disables_ebuf = false;
  bool ebuf_qurgent_enable = true;
  bool dma_qurgent_enable = true;
  int32_t max_ebuf_cameras = 3;
  uint32_t ebuf_level_thresholds[2] = {2, 4};

  bool bypass_crc_error = false;
  bool bypass_link_error = false;
  bool hang_detection = false;
  bool wdma_detect = true;

  bool bw_limiter_enable = false;
  float bw_limiter_headroom = 0.2f;
};

}  // namespace rezaz

// What the front end asks of the CSI receiver: for a context, and for a frame.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/time/time.h"
#include "rezaz/controllers/secure_operation/secure_operation_controller.h"
#include "rezaz/core/data_types/pd_type.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/processing_context_requirements.h"
#include "rezaz/utils/per_camera_barrier/per_camera_barrier.h"

namespace rezaz {

// The parts of the receiver that a context uses; bits. The front end asks for neither kPdpWdma nor kImmediate yet.
struct UsageMask {
  static constexpr uint32_t kZslWdma = 0x1;      // the pre-processor's output goes to memory
  static constexpr uint32_t kCsiWdma = 0x4;      // the sensor's streams go to memory; only with kCsiLink
  static constexpr uint32_t kPdpWdma = 0x8;      // the phase-detection processor's output goes to memory
  static constexpr uint32_t kCsiLink = 0x20;     // a link and a channel of the elastic buffer
  static constexpr uint32_t kPdpChannel = 0x40;  // ... which feeds the phase-detection processor
  static constexpr uint32_t kImmediate = 0x80;   // write DMAs are programmed at once, not for a frame of the link
};

struct CsiDmaOutput {
  bool enabled = false;
  std::optional<ImageFormat> format;  // needed when it is enabled
};

// The spacers of a link with latency reduction; 15 bits each.
struct CsiLrteSetting {
  uint32_t short_packet_spacers = 0x7FFF;
  bool short_packet_enabled = false;
  uint32_t long_packet_spacers = 0x7FFF;
  bool long_packet_enabled = false;
};

// How the sensor is wired, and how it ends a stream. Its streams and its rate are those of the sensor mode.
// The front end does not fill lrte, image_stats, bypass_idle_wait and idle_wait_interval yet.
struct CsiInfo {
  int32_t num_lanes = 0;  // 1 to 4
  bool is_cphy = false;
  std::optional<CsiLrteSetting> lrte;
  std::optional<rezaz_api::SensorImage> image_stats;  // a stream of statistics that the sensor computes

  bool bypass_idle_wait = false;      // a release does not look whether a frame is being received
  bool immediate_stream_off = false;  // the sensor stops within a frame, whose end never comes
  Duration idle_wait_interval;        // the link counts as idle no sooner than this after a frame's end
};

// A further acquisition for the same binding adds the usage that the context does not have yet.
struct CsiRequirements : ProcessingContextRequirements {
  uint32_t usage = 0;  // UsageMask
  uint32_t max_fps = 0;
  float frame_rate = 0;  // for the hang detection; the first one that is not 0 counts
  int32_t batch_size = 1;

  // With kCsiLink.
  int32_t csi_link = -1;
  CsiInfo csi_info;
  std::shared_ptr<PerCameraBarrier> sensor_start_barrier;
  std::shared_ptr<PerCameraBarrier> sensor_stop_barrier;

  int32_t pdp_channel = -1;        // with kPdpChannel
  int32_t ipp_context_index = -1;  // with kZslWdma

  // With kCsiWdma. With kPdpWdma only the formats of raw_output and pd_output count.
  CsiDmaOutput raw_output;
  CsiDmaOutput pd_output;
  CsiDmaOutput embedded_data_output;
  CsiDmaOutput image_stats_output;

  CsiDmaOutput zsl_output;  // needs kZslWdma

  // One phase-detection stream reaches memory: the mode's sparse one, unless it has none or kDual is asked for.
  std::vector<PdType> pd_types;

  SecureMode secure_operation_mode = SecureMode::kNonSecure;
  bool enable_front_end_recovery = false;  // an overflow of the elastic buffer counts as a hang, and is not fatal
};

// Where the streams of one batch go: one image for each frame, or null for a frame that is not stored.
struct CsiOutputImages {
  using Images = std::vector<std::shared_ptr<Image>>;

  Images images;            // Bayer
  Images secondary_images;  // the front end gives none yet
  absl::flat_hash_map<PdType, Images> pd_images;
  Images embedded_data_images;
  Images image_stats_images;
};

}  // namespace rezaz

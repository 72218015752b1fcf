// What the front end asks of the raw image pre-processor: for a context, and for a batch of frames.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/image/image_pyramid.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/tuning/tuning_bundle.h"
#include "rezaz/core/data_types/tnr_align_stats.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/processing_context_requirements.h"
#include "rezaz/utils/per_camera_barrier/per_camera_barrier.h"

namespace rezaz {

class LocalToneMappingDataV1;
struct CamDataDump;
struct WhiteBalanceConfig;

struct IppRequirements : ProcessingContextRequirements {
  bool raw = true;  // who asks; for messages
  bool stats = false;
  Size bayer_input_size;
  uint32_t max_fps = 0;
  bool fro_enabled = false;  // batches of more than one frame
  int32_t batch_size = 1;
  int32_t context_index = 0;  // the channel of the phase-detection processor that feeds it
  std::shared_ptr<PerCameraBarrier> sensor_start_barrier;
  std::shared_ptr<PerCameraBarrier> sensor_stop_barrier;
};

// The corrections of one batch.
struct IppRawConfig {
  uint32_t sensor_bit_depth = 10;
  float digital_gain = 1;
  const WhiteBalanceConfig* white_balance_gains = nullptr;  // null: as before
  std::shared_ptr<const TuningBundle> tuning_bundle;        // null: all tuned blocks stay as they are
  std::shared_ptr<const TuningBlock> lsc_override;          // replaces the bundle's "LscTuning"
  bool hold_offsets = false;                                // the black level is locked
  uint32_t shading_mode = 2;                                // as in a request
  uint32_t hot_pixel_mode = 2;                              // as in a request
  uint32_t sensor_gamma_enable = 2;                         // the request's tone-map mode: 0 bypasses the block
  Duration frame_duration;                                  // for the watchdog
};

// What was applied. A member whose block was not programmed stays as it is.
struct IppRawOutput {
  bool hold_offsets = false;
  std::optional<std::array<float, 4>> dynamic_black_level;
  uint32_t applied_shading_mode = 0;
  uint32_t applied_hot_pixel_mode = 0;
  CamDataDump* dump_data = nullptr;  // set by the caller: the translators' inputs are added to it
};

// How the pyramids of one batch are made.
struct IppGpInput {
  ColorFilterArrangement color_filter_arrangement = ColorFilterArrangement::kBggr;
  std::shared_ptr<const TuningBundle> tuning_bundle;           // with "ZtnrTuning"
  std::optional<Rect> pre_scaler_crop;                         // none: the whole image
  const LocalToneMappingDataV1* local_tone_mapping = nullptr;  // for its global curve; may be null

  // Total exposure times.
  float input_tet = 0;
  float viewfinder_short_tet = 0;
  float viewfinder_long_tet = 0;
};

// What temporal alignment gets of one batch: an alias map and a pyramid (levels 2 to 5) for each frame.
struct TnrAlignData {
  std::shared_ptr<TnrAlignStats> align_stats;
  std::vector<std::shared_ptr<Buffer>> alias_maps;
  std::vector<std::shared_ptr<ImagePyramid>> gaussian_pyramids;
};

}  // namespace rezaz

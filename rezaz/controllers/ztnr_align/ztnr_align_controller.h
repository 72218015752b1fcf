// The temporal-denoise align node's way to the block that finds out how each part of a frame has moved and how noisy it
// is. The node holds a context from its start to its stop, and for each batch calls UpdateTuning, then Process.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/image/color_filter_arrangement.h"
#include "rezaz/api/memory/exposure_set_base.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/data_types/tnr_align_stats.h"

namespace zeruzeve {

class LscTables;

}  // namespace zeruzeve

namespace rezaz {

class Allocator;
class LocalToneMappingDataV1;
class SegmentationMaskView;
struct CamDataDump;

struct ZtnrAlignProcessingRequirements {
  // Nothing but tests sets this yet.
  bool power_up_only = false;  // keeps the block powered and processes nothing; the rest is not looked at
  std::optional<CameraId> camera_id = {};
  PowerMode dpm_mode = PowerMode::kStandby;  // at first
  Size max_input_size = {};
  int32_t fps = 0;
  bool segmentation_enabled = false;  // this chip's controller does not ask
  CpaHandle performance_analyzer = {};
};

// Lists have an entry for each frame of the batch, or none at all. Everything that is given has to be done.
struct ZtnrAlignControllerInput {
  int64_t frame_number = 0;  // of the first frame
  bool alignment_bypassed = false;
  bool inpainting_bypassed = false;
  bool noise_map_bypassed = false;

  // FillAlignInputsFromStats sets these four.
  std::variant<AlignmentMapEntry, const MotionVectorField*> msa_motion_vector_variant = AlignmentMapEntry();
  Size gp_input_resolution = {};  // of the Bayer image
  Rect pre_scaler_crop = {};      // in the Bayer image
  Size pre_scaler_output_size = {};
  std::shared_ptr<const TnrAlignStats> stats = nullptr;

  // A frame without a pyramid is left out. One exposure or two; only the first is aligned.
  std::vector<GaussianPyramidSet> current_pyramid_sets = {};
  std::vector<GaussianPyramidSet> previous_pyramid_sets = {};  // not with two exposures
  std::vector<std::shared_ptr<Buffer>> alias_maps = {};
  std::shared_ptr<const HdrWeightMap> hdr_weight_map = nullptr;  // of two exposures; may be null

  // For the noise map; all but the tone mapping are needed.
  ColorFilterArrangement color_filter_arrangement = ColorFilterArrangement::kRggb;
  std::shared_ptr<const SensorProperties> sensor_properties = nullptr;
  std::shared_ptr<const zeruzeve::LscTables> lsc_tables = nullptr;
  std::shared_ptr<const AwbFrameData> awb_data = nullptr;
  std::shared_ptr<const WhiteBalanceConfig> white_balance_config = nullptr;
  const LocalToneMappingDataV1* tone_mapping = nullptr;  // read during the call only

  std::shared_ptr<const SegmentationMaskView> segmentation_mask = nullptr;
  int32_t brightness_converging_frame_count = 0;  // steady frames in a row since the brightness last changed
  bool is_brightness_changing = false;
};

void FillAlignInputsFromStats(const TnrAlignStats& stats, ZtnrAlignControllerInput* input);

struct ZtnrAlignControllerOutput {
  // Allocated by the node, with fences that can be signalled; one for each frame of the batch, null for one that is
  // left out. From the current frame to the previous one.
  std::vector<std::shared_ptr<AlignmentMap>> alignment_maps;
  std::vector<std::shared_ptr<Buffer>> noise_maps;
  std::shared_ptr<CamDataDump> dump_data = nullptr;  // null: nothing is dumped

  // Filled by the controller, for the dump. With two exposures, by exposure and then by frame:
  ExposureSetBase<std::vector<std::shared_ptr<Buffer>>> exposure_noise_maps = {};
  std::shared_ptr<Buffer> segmentation_mask = nullptr;       // of this batch
  std::shared_ptr<Buffer> prev_segmentation_mask = nullptr;  // of the batch before
};

// What has to be known to allocate a batch's maps.
struct ZtnrAlignAllocationConfig {
  bool bypass_msa = false;  // no alignment
  bool bypass_nm = false;   // no noise map
  int32_t noise_map_level = 4;
};

// Must not outlive its controller. Flush may be called while another thread processes.
class ZtnrAlignContext {
 public:
  virtual ~ZtnrAlignContext() = default;

  // Sets the tuning of the batches that follow. After an error it stays as it was.
  virtual Status UpdateTuning(std::shared_ptr<const TuningPointSet> tuning_points) = 0;
  // By the tuning that was set last.
  virtual StatusOr<ZtnrAlignAllocationConfig> GetAllocationConfig(Size pre_scaler_output_size,
                                                                  const Rect& pre_scaler_crop) const = 0;
  // Queues one batch; the maps' fences tell how it ended. After an error the caller signals those that are pending.
  virtual Status Process(const ZtnrAlignControllerInput& input, ZtnrAlignControllerOutput& output,
                         Allocator& allocator) = 0;
  virtual Status Flush() = 0;
  // Standby waits for the queued batches, and none may follow until the next change. The frame number is for the log.
  virtual Status UpdatePowerMode(PowerMode mode, int64_t frame_number) = 0;
};

// One per device. Thread-safe.
class ZtnrAlignController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kZtnrAlign;

  virtual StatusOr<std::shared_ptr<ZtnrAlignContext>> CreateContext(
      const ZtnrAlignProcessingRequirements& requirements) = 0;
};

}  // namespace rezaz

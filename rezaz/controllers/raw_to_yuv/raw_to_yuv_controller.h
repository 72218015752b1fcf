// The raw-to-YUV node's way to the block that develops raw images. The node holds a context from its start to its stop.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/raw_to_yuv/raw_to_yuv_settings.h"
#include "rezaz/core/data_types/ip_connection.h"
#include "rezaz/core/data_types/pipeline_info.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/utils/scaler/scaler_spec_provider.h"

namespace rezaz {

class LocalToneMappingDataV1;
class NodePerformanceAnalyzer;
class TuningPoint;
struct CamDataDump;

// This program's controllers do not read pipeline_info or snapshot_enabled.
struct RawToYuvRequirements {
  CameraId camera_id;
  PowerMode dpm_mode = PowerMode::kStandby;  // at first
  PipelineInfo pipeline_info = {};
  Size input_size;
  HalPixelFormat input_pixel_format = HalPixelFormat::RAW16;
  Size output_size;
  HalImageFormat output_format;
  uint32_t max_frame_rate = 0;
  Size active_array_size = {};
  Point sensor_crop_offset = {};
  BufferSecurity security = BufferSecurity::kNonSecure;
  std::vector<IpConnection> input_connections = {};
  std::vector<IpConnection> output_connections = {};

  // For blocks that have these stages.
  bool high_frequency_output_enabled = false;
  Size high_frequency_output_size = {};
  HalImageFormat high_frequency_output_format = HalPixelFormat::Y8;
  bool hdr_merge_enabled = false;
  bool output_otf_enabled = false;
  bool snapshot_enabled = false;
};

// All but the gain may be null.
struct RawToYuvExposureControls {
  const LocalToneMappingDataV1* tone_mapping = nullptr;  // read during the call only
  std::shared_ptr<const AwbFrameData> awb_data = nullptr;
  std::shared_ptr<const WhiteBalanceConfig> white_balance_config = nullptr;
  float post_sensor_gain = 1;
  std::shared_ptr<const TuningPoint> tuning_point = nullptr;
};

// This program's controllers do not read snapshot_enabled or ae_ratio.
struct RawToYuvControllerInput {
  ExposureSetBase<RawToYuvExposureControls> exposure_controls;
  RawToYuvRequestSettings settings = {};
  // What a mode of kZeroShutterLag stands for in this request. The result still reports the request's mode.
  std::optional<ProcessingMode> edge_override = {};
  std::optional<ProcessingMode> noise_reduction_override = {};
  std::vector<ImageSet> raw_images = {};  // one for each frame of the batch; of null images for a dropped one
  Rect input_crop = {};                   // of each raw image
  bool hw_dma_sync_enabled = false;       // as IsHwDmaSyncEnabled decided for this batch
  std::shared_ptr<const ExposureConfig> exposure_config = nullptr;
  bool snapshot_enabled = false;
  float ae_ratio = 1;
};

struct RawToYuvControllerOutput {
  struct HdrWeightMap {
    Size size;
    std::shared_ptr<Buffer> buffer;
  };

  // Allocated by the node, one for each frame of the batch; null for a dropped one.
  std::vector<std::shared_ptr<Image>> yuv_images;
  std::vector<std::shared_ptr<Image>> high_frequency_images = {};
  std::vector<ImageSet> rgbp_images = {};
  std::vector<std::shared_ptr<Image>> merge_images = {};
  std::shared_ptr<CamDataDump> dump = nullptr;  // null: nothing is dumped

  // Filled by the controller.
  RawToYuvRequestSettings applied_settings = {};
  std::optional<HdrWeightMap> hdr_weight_map = {};
};

// Must not outlive its controller. Flush may be called while another thread processes.
class RawToYuvContext {
 public:
  virtual ~RawToYuvContext() = default;

  // Develops one batch. With `async` it returns once the batch is queued, and the outputs' fences tell how it ended.
  // After an error the caller signals them. `performance` may be null.
  virtual Status Process(bool async, const std::vector<int64_t>& frame_numbers, const RawToYuvControllerInput& input,
                         RawToYuvControllerOutput& output, const NodePerformanceAnalyzer* performance) = 0;
  virtual Status Flush() = 0;
  // Standby waits for the queued batches, and none may follow until the next change. The frame number is for the log.
  virtual Status UpdatePowerMode(PowerMode mode, int64_t frame_number) = 0;

  // Whether the consumer is to read this frame's output while it is written. `exposure` may be null.
  virtual bool IsHwDmaSyncEnabled(PowerMode thermal_status, int64_t frame_number,
                                  const ExposureConfig* exposure) const = 0;
  virtual BufferCompression GetOutputCompression() const = 0;

  virtual bool IsOutputOtfEnabled() const { return false; }
  virtual BufferCompression GetHighFrequencyOutputCompression() const { return BufferCompression::kNone; }
  virtual Status ComputeHdrWeightMap(const RawToYuvControllerInput& input, Size output_size,
                                     RawToYuvControllerOutput& output) = 0;
};

// One per device. Thread-safe.
class RawToYuvController : public Controller, public ScalerSpecProvider {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kRawToYuv;

  virtual StatusOr<std::shared_ptr<RawToYuvContext>> CreateContext(const RawToYuvRequirements& requirements) = 0;
  virtual bool IsOutputFormatSupported(const HalImageFormat& format) const = 0;
};

}  // namespace rezaz

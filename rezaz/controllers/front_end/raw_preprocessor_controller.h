// The block that corrects raw frames on their way from the receiver to memory, as the raw pre-processor node sees it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/tuning/tonemap_config.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz/api/tuning/tuning_point.h"
#include "rezaz/controllers/front_end/front_end_role.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/data_types/ip_connection.h"

namespace rezaz {

// This program's controllers do not read input_connections.
struct RawPreprocessorRequirements : FrontEndRequirements {
  Size image_size;
  HalPixelFormat output_format = HalPixelFormat::RAW16;
  bool pd_enabled = false;  // phase-detection data goes on to the statistics engine
  Size pd_size;
  bool high_speed_mode = false;
  std::vector<IpConnection> input_connections;
  std::vector<IpConnection> output_connections;
};

// Numbered as the platform's shading and hot-pixel modes.
enum class CorrectionMode : uint8_t { kOff = 0, kFast = 1, kHighQuality = 2 };

struct RawRequestSettings {
  bool black_level_lock = false;
  CorrectionMode shading_mode = CorrectionMode::kHighQuality;
  CorrectionMode hot_pixel_mode = CorrectionMode::kHighQuality;
  TonemapMode tonemap_mode = TonemapMode::kHighQuality;
};

// Of one exposure of a window.
// This program's controllers do not read sensor_analog_gain or sensor_digital_gain.
struct RawPreprocessorInputs {
  std::shared_ptr<Image> raw_image;  // on the fly; the window's first
  SensorTarget target;
  float isp_gain = 1;
  double sensor_analog_gain = 1;
  double sensor_digital_gain = 1;
  WhiteBalanceConfig white_balance_config;
  RawRequestSettings settings;

  // Each may be null.
  std::shared_ptr<const TuningPoint> tuning_point;
  std::shared_ptr<const TuningBlock> lsc_tuning;  // replaces the tuned tables
  std::shared_ptr<const TuningBlock> factored_lsc_tuning;
};

using BlackLevels = std::array<float, 4>;  // in the order of the sensor's pixels

struct RawPreprocessorOutputs {
  // Given by the node.
  std::vector<std::shared_ptr<Image>> images;  // one for each frame; null: that frame is not stored
  DumpOptions dump_options;

  // Filled by the context.
  RawRequestSettings applied_settings;
  std::optional<BlackLevels> dynamic_black_level;
  CamDataDump dump;
};

class RawPreprocessorContext : public FrontEndRoleContext {
 public:
  // Programs the window and tells the camera interface, through the first raw image, that it is ready to start. The
  // images are signalled when they are written. NotFound: the frame has begun already. Aborted: the front end recovers.
  virtual Status Process(std::span<const RawPreprocessorInputs> inputs, std::span<const int64_t> frame_numbers,
                         std::span<RawPreprocessorOutputs> outputs) = 0;

  // After a recovery a sensor waits for the next window to be programmed, whether its images are needed or not.
  virtual bool IsWaitingForWarmUp() const = 0;

  // What the next block can read.
  virtual BufferCompression GetOutputCompression() const = 0;

  // For a window that is not processed.
  virtual StatusOr<BlackLevels> GetDynamicBlackLevel(const std::shared_ptr<const TuningPoint>& tuning_point,
                                                     ColorFilterArrangement arrangement) = 0;
};

class RawPreprocessorController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kRawPreprocessor;

  virtual StatusOr<std::shared_ptr<RawPreprocessorContext>> AcquireRawContext(
      const RawPreprocessorRequirements& requirements) = 0;
};

}  // namespace rezaz

// What auto-exposure and white balance decide for a frame, as the rest of the pipeline reads it.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <absl/container/flat_hash_set.h>

#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/api/status/status.h"

namespace rezaz_api {

struct ColorCorrectionTransformParams {
  std::array<float, 9> matrix{1, 0, 0, 0, 1, 0, 0, 0, 1};  // row-major, camera to output RGB
  std::array<float, 3> offsets{};
  uint32_t color_space = 0;  // 0 unspecified, 1 sRGB, 2 Display P3, 3 BT.2020
};

// The same transform with the primaries of `color_space` as its output; unspecified counts as sRGB. InvalidArgument for
// an unknown colour space.
rezaz::StatusOr<ColorCorrectionTransformParams> ConvertColorSpaceType(const ColorCorrectionTransformParams& params,
                                                                      uint32_t color_space);

}  // namespace rezaz_api

namespace rezaz {

struct AlgoResult;  // algo_records.h of the 3A library
struct ZovaAeOutput;
namespace z3a {
class ShotLog;  // shot_log.h beside it
}

// What white balance found out about a frame besides its gains.
class AwbFrameData {
 public:
  virtual ~AwbFrameData() = default;
  virtual float GetCct() const = 0;  // kelvin, at least 1
  virtual const rezaz_api::ColorCorrectionTransformParams& GetColorCorrectionTransform() const = 0;
  virtual std::map<uint32_t, float> GetSceneConfidences() const { return {}; }  // by kind; 1 colour checker
  virtual std::optional<std::array<float, 3>> GetNeutralColorPoint() const { return {}; }
  virtual std::optional<float> GetTint() const { return {}; }
  virtual std::string GetDebugText() const { return {}; }
};

// Channel gains; `g_even` is the green of the red rows.
struct WhiteBalanceConfig {
  float r = 1;
  float g_even = 1;
  float g_odd = 1;
  float b = 1;
};

// The exposure that a frame is to get. The second exposure is the long one, the third the mid one.
struct ExposureConfig {
  int64_t exposure_time_ns = 0;
  float total_gain = 1;
  std::optional<int64_t> second_exposure_time_ns;
  std::optional<int64_t> third_exposure_time_ns;
  std::optional<float> second_total_gain;
  std::optional<float> third_total_gain;
  std::optional<int64_t> frame_time_ns;

  struct GainPair {
    std::optional<float> analog;
    std::optional<float> digital;
  };

  GainPair gains;
  GainPair second_gains;
  GainPair third_gains;
  std::optional<float> isp_gain;
  std::optional<float> second_isp_gain;
  std::optional<float> third_isp_gain;
  std::optional<float> post_isp_digital_gain;
  std::optional<float> aperture;  // f-number
  bool preserve_total_exposure = false;
  uint32_t exposure_control_mode = 0;  // 1 manual
  uint32_t strobe_mode = 0;
  uint32_t sensor_sync_mode = 0;  // 2 lead, 3 follower
  std::optional<int64_t> GetFrameTimeNanoseconds() const { return frame_time_ns; }
  bool IsManualExposure() const { return exposure_control_mode == 1; }
};

struct AeLedInfluence {
  std::optional<float> led_influence;
};

struct AeBrightness {
  float bv = 1;
  std::array<float, 5> further{};
};

struct AeToneMapping {
  float low_sensitivity = 0;
  float mid_sensitivity = 0;
  float high_sensitivity = 0;
  float exposure_ratio = 1;
};

struct AeLtmExposure {
  float total_exposure_ms = 0;
  float base_gain = 0;
  float portrait_gain = 0;
  std::array<float, 2> further{};
};

// What the flash is to do. Currents in mA, one per LED.
struct AeFlashResult {
  // A preflash meters for a picture with flash. Values above kOver count as that.
  enum class Preflash : uint32_t { kNone = 0, kOn = 1, kOver = 2 };

  std::vector<float> preflash_currents;
  std::vector<float> main_flash_currents;
  std::vector<float> torch_currents;
  Preflash preflash_state = Preflash::kNone;
  bool main_flash_required = false;
};

// The result of auto-exposure for one frame. Any member may be null.
class AeFrameData : public MetadataSource {
 public:
  std::shared_ptr<AeLedInfluence> led;
  std::shared_ptr<AeBrightness> brightness;
  std::shared_ptr<AlgoResult> algo_result;
  std::shared_ptr<AeLtmExposure> ltm_exposure;
  std::shared_ptr<AeToneMapping> tone_mapping;
  std::shared_ptr<AeFlashResult> flash_result;
  std::shared_ptr<ZovaAeOutput> zova;
  std::shared_ptr<CameraMetadata> metadata;
  std::shared_ptr<const z3a::ShotLog> shots;

  std::shared_ptr<const CameraMetadata> GetMetadata() const override { return metadata; }
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override;
};

}  // namespace rezaz

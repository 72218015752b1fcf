// What the front end asks of the statistics engine for one frame.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/statistics/pdaf_types.h"
#include "rezaz/api/statistics/stats_config.h"
#include "rezaz/api/time/time.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_types.h"

namespace rezaz {

class LocalToneMappingDataV1;
class TuningBlock;
class TuningBundle;
struct NamedTuningRecord;

// What a frame asks for beyond these is cut off.
inline constexpr int32_t kZ3aaMaxCdafWindows = 8;
inline constexpr int32_t kZ3aaMaxMotionColumns = 256;

struct Z3aaRgbScalerOutput {
  bool enabled = false;
  uint16_t width = 128;
  uint16_t stride = 128;
  uint16_t height = 96;
  NormalizedCrop crop;  // of the Bayer image
};

enum class Z3aaYuvFormat : uint32_t { kRgba = 0, kYuv422 = 1, kYuv420 = 2, kMono = 3, kRgb = 4 };

struct Z3aaYuvScalerOutput {
  bool enabled = false;
  uint32_t width = 128;
  uint32_t stride = 128;  // the width rounded up to a multiple of 32
  uint32_t height = 96;
  NormalizedCrop crop;  // of the Bayer image
  Z3aaYuvFormat format = Z3aaYuvFormat::kYuv420;
  std::array<int8_t, 3> offsets{};
};

// A block whose tuning is null keeps its built-in settings.
struct Z3aaTuning {
  using Block = std::shared_ptr<const TuningBlock>;

  std::shared_ptr<const TuningBundle> bundle;  // only for the debug records
  Block blc;                                   // black level and digital gain
  Block sensor_gamma;
  Block disparity;  // green imbalance
  Block dpc;
  Block lsc;
  Block lsc_stats;  // asks for the lens-shading statistics, so it must be an enabled one
  Block ltm;
  Block gamma;
  Block csc;
};

struct Z3aaColorCorrection {
  std::array<float, 9> matrix = {1, 0, 0, 0, 1, 0, 0, 0, 1};  // row by row
  std::array<float, 3> offsets{};
};

// Statistics whose settings are absent are not measured, and corrections that are absent are off.
struct Z3aaFrame {
  // Null unless the context reads that input from memory.
  std::shared_ptr<Image> bayer_input_image;
  std::shared_ptr<Image> pdaf_input_image;

  Z3aaTuning tuning;
  float digital_gain = 1;

  AeStatsConfig ae;
  std::optional<rezaz_api::AeStatsGridBlockConfig> awb;
  std::optional<CdafStatsConfigV1> cdaf;
  std::optional<rezaz_api::PdafStatsConfig> pdaf;
  std::optional<rezaz_api::LightnessBilateralGridStatsConfig> lightness;  // asks for the bilateral grid
  bool sparse_pd_enabled = false;

  // The colours of the scaled images.
  std::optional<std::array<float, 4>> white_balance_gains;  // r, gr, gb, b
  std::optional<Z3aaColorCorrection> ccm;
  std::shared_ptr<const LocalToneMappingDataV1> ltm_data;
  bool gtm_enable = false;  // counts only without the LTM tuning or data: a flat curve

  // The RGB scaler runs even when its output is off, so its size must be within a factor of 4 of what it is fed: the
  // default fits no real sensor mode, 256 x 192 does.
  Z3aaRgbScalerOutput rgb_scaler;
  std::array<Z3aaYuvScalerOutput, kZ3aaNumYuvOutputs> yuv_scalers;
  Image::Sideband image_properties;  // of the scaled images
  int32_t framework_request_id = -1;

  // For the watchdog, which waits five frame durations unless the exposure is longer than 200 ms.
  Duration frame_duration;
  Duration exposure_time;

  // Where the blocks append their debug records while the frame is configured; null when nobody collects them.
  std::vector<NamedTuningRecord>* tuning_records = nullptr;
};

}  // namespace rezaz

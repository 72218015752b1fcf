// What the front end asks of the statistics engine for one frame.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/statistics/pdaf_types.h"
#include "rezaz/api/statistics/stats_config.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_types.h"

namespace rezaz {

struct Z3aaRgbScalerOutput {
  bool enabled = false;
  uint16_t width = 128;
  uint16_t stride = 128;
  uint16_t height = 96;
  NormalizedCrop crop;
};

enum class Z3aaYuvFormat : uint32_t { kRgba = 0, kYuv422 = 1, kYuv420 = 2, kMono = 3, kRgb = 4 };

struct Z3aaYuvScalerOutput {
  bool enabled = false;
  uint32_t width = 128;
  uint32_t stride = 128;  // the width rounded up to a multiple of 32
  uint32_t height = 96;
  NormalizedCrop crop;
  Z3aaYuvFormat format = Z3aaYuvFormat::kYuv420;
  std::array<int8_t, 3> offsets{};
};

// Statistics whose settings are absent are not measured.
struct Z3aaFrame {
  AeStatsConfig ae;
  std::optional<rezaz_api::AeStatsGridBlockConfig> awb;
  std::optional<CdafStatsConfigV1> cdaf;
  std::optional<rezaz_api::PdafStatsConfig> pdaf;
  bool lsc_stats_enabled = false;  // their grid comes from the tuning
  bool bgs_enabled = false;
  bool sparse_pd_enabled = false;

  Z3aaRgbScalerOutput rgb_scaler;
  std::array<Z3aaYuvScalerOutput, kZ3aaNumYuvOutputs> yuv_scalers;
  Image::Sideband image_properties;  // of the scaled images
  int32_t framework_request_id = -1;
};

}  // namespace rezaz

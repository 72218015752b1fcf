// What the blocks of the image pipe are programmed from.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/tuning/tuning_bundle.h"
#include "rezaz/controllers/raw_to_yuv/raw_to_yuv_settings.h"
#include "rezaz_iq/z3_shared/ruz/translators/color_inputs.h"

namespace rezaz {

class Image;
class LocalToneMappingDataV1;
struct CamDataDump;

// A block that lacks its tuning, or what that needs, runs on its defaults.
struct ItpTuningInput {
  std::shared_ptr<const TuningBundle> bundle = nullptr;
  std::optional<rezaz_api::ColorCorrectionTransformParams> color_matrix = {};
  std::optional<WhiteBalanceGainArray> white_balance_gains = {};
  float digital_gain = 1;
  const LocalToneMappingDataV1* tone_mapping = nullptr;  // read during the call only
  bool force_iq_update = false;                          // the bundle is not what the pipe has
};

struct ItpBlockInputs {
  std::shared_ptr<const TuningBlock> FindTuning(std::string_view name) const {
    return tuning.bundle != nullptr ? tuning.bundle->GetBlock(name) : nullptr;
  }

  const ItpTuningInput& tuning;
  const RawToYuvRequestSettings& settings;
  const Image& image;  // the first of the batch
  Size sensor_resolution = {};
  Point sensor_crop = {};
  CamDataDump* dump = nullptr;  // takes the translators' inputs; may be null
};

}  // namespace rezaz

// Between a capture request and the raw pre-processor: the controls that it obeys, and the result that it reports.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/controllers/front_end/raw_preprocessor_controller.h"

namespace rezaz {

// Under manual exposure the request's boost replaces the sensor's gain; either is kept within `gain_range`.
// InvalidArgument for a control that is missing or has a value that is not supported; the inputs are usable all the
// same.
Status ApplyRequestSettingsToInputs(const CameraMetadata& settings, rezaz_api::Range<float> gain_range,
                                    std::span<RawPreprocessorInputs> inputs);

struct FrontEndMetadataRecord {
  float gain = 1;
  RawRequestSettings settings;  // as applied
  std::optional<BlackLevels> dynamic_black_level;
  int32_t white_level = 0;
  const TuningBlock* lsc_tuning = nullptr;  // null: no shading map
};

std::shared_ptr<CameraMetadata> MakeFrontEndMetadata(const CameraMetadata& settings,
                                                     const FrontEndMetadataRecord& record);

}  // namespace rezaz

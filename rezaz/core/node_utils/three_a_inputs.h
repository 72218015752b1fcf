// Small steps that the nodes repeat which feed the exposure, white-balance and focus algorithms.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/utils/three_a/input_utils.h"

namespace rezaz {

class AutoExposureController;

// The window of statistics that exposure wants of that camera, made a whole number of batches. `delay` is in batches.
ThreeAInputWindowConfig MakeAeWindowConfig(AutoExposureController& controller, const CameraId& camera,
                                           int32_t batch_size, int32_t delay);

// The statistics as the parsers take them; only pointers are copied. Null for null.
std::shared_ptr<ExposureSet<std::shared_ptr<rezaz_api::ExposureStatistics>>> CopyBundledPayloads(
    const ExposureStats* stats);

}  // namespace rezaz

// Decides the key of a frame's tuning, with the overrides for debugging and the product's defaults.
#pragma once

#include "rezaz/api/tuning/use_case.h"
#include "rezaz_iq/camera_sensor.h"
#include "rezaz_iq/tuning_sensor_state.h"

namespace rezaz {

struct ResolvedTuningUsecase {
  bool overridden = false;  // forced, or a default mode or use case
  zeruzeve::TuningUsecase usecase;
};

// Each field of `forced` that is not 0 replaces the frame's.
ResolvedTuningUsecase ResolveTuningUsecase(const UseCase& use_case, const TuningSensorState& sensor_state,
                                           const zeruzeve::TuningUsecase& forced, ProductId product);

}  // namespace rezaz

// Makes tuning points for tests and benchmarks.
#pragma once

#include <memory>

#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz_iq/camera_sensor.h"
#include "rezaz_iq/tuning_sensor_state.h"

namespace rezaz {

// A still preview of the rear camera in daylight, until a test changes it.
struct TestFrame {
  std::shared_ptr<TuningPoint> MakePoint(TuningController& controller) const {
    const UseCase use_case(stream_mode, torch, false, false, first_party, color_space, profile, face_auth, false, false,
                           false, false, false);
    return controller.CreateTuningPoint(use_case, state, coordinates, {.size = state.stream_size}, /*frame_number=*/1);
  }

  rezaz_api::StreamMode stream_mode = rezaz_api::StreamMode::kStillPreview;
  bool torch = false;
  bool first_party = true;
  rezaz_api::ColorSpace color_space;
  rezaz_api::DynamicRangeProfile profile = rezaz_api::DynamicRangeProfile::kStandard;
  FaceAuthSessionType face_auth = FaceAuthSessionType::kNone;
  TuningSensorState state = {
      .sensor_mode = {.output_image_size = {3264, 2448}, .frame_rate_range = {15, 30}, .requested_fps_range = {15, 30}},
      .stream_size = {1440, 1080}};
  TuningCoordinates coordinates = {.cct = 5000, .real_gain = 1, .frame_count = 100};
};

}  // namespace rezaz

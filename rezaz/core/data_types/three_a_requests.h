// What the 3A request node makes of a capture request: one record for each algorithm, and the crops that they meter in.
// The frames of a batch share their records.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

struct ThreeARequestHead {
  // How an algorithm's input begins. It points into this record. Null `throttle_control`: nothing is throttled.
  ThreeAInputHead ToInputHead(uint32_t camera_id, const ThrottleControl* throttle_control) const {
    return {.throttle_control = throttle_control != nullptr ? *throttle_control : ThrottleControl(),
            .camera_id = camera_id,
            .frame_number = frame_number,
            .request_id = request_id,
            .stream_mode = static_cast<uint32_t>(stream_mode),
            .settings_view = settings.get(),
            .multicam_state = multicam_state.has_value() ? &*multicam_state : nullptr,
            .throttled_fps_range = throttled_fps_range};
  }

  std::shared_ptr<const CameraMetadata> settings;
  int64_t frame_number = 0;  // the first of the batch
  uint32_t request_id = 0;
  rezaz_api::StreamMode stream_mode = rezaz_api::StreamMode::kStillPreview;
  std::optional<MulticamState> multicam_state;
  std::optional<rezaz_api::Range<int32_t>> throttled_fps_range;  // in place of the request's target range
};

struct AeRequest : ThreeARequestHead {
  std::vector<MeteringRegion> regions;  // pixels of the active array
  DataSpace reference_data_space;       // of the stream that the frame is tuned for
  bool fps_range_changed = false;       // since the request before
};

struct AfRequest : ThreeARequestHead {
  std::vector<MeteringRegion> regions;  // pixels of the active array
  PowerMode power_mode = PowerMode::kUndefined;
  bool power_mode_changed = false;
};

struct AwbRequest : ThreeARequestHead {
  DataSpace reference_data_space;
};

struct AsdRequest : ThreeARequestHead {};

struct FlickerProcessingRequest : ThreeARequestHead {};

// In pixels of the active array.
struct CropRoi {
  RectF rect;
};

}  // namespace rezaz

// Requests to follow a region from frame to frame, and where it was found.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <vector>

#include "rezaz/api/math/geometry.h"

namespace rezaz_api {

enum class RoiTrackingRequest : uint32_t {
  kIdle = 0,
  kStart = 1,
  kStop = 2,
  kUpdate = 3,
  kHold = 4,
};

// Who asked for tracking.
enum class RoiTrackingInitiator : uint32_t {
  kUnknown = 0,
  kAf = 1,
  kAe = 2,
  kAiZoom = 3,
  kZirAf = 4,
  kZirAe = 5,
  kZirAfAe = 6,
  kZirAwb = 7,
};

enum class RoiTrackingMode : uint32_t {
  kOpticalFlow = 1,
  kGyro = 2,
  kTemplate = 3,
  kMachineLearning = 4,
  kHybrid = 5,
};

std::ostream& operator<<(std::ostream& os, RoiTrackingRequest request);
std::ostream& operator<<(std::ostream& os, RoiTrackingInitiator initiator);
std::ostream& operator<<(std::ostream& os, const std::optional<RoiTrackingMode>& mode);

}  // namespace rezaz_api

namespace rezaz {

struct TrackingRoi {
  uint32_t id = 0;
  std::optional<RectF> roi;  // active-array pixels
};

struct RoiTrackingConfig {
  rezaz_api::RoiTrackingRequest tracking_request = rezaz_api::RoiTrackingRequest::kIdle;
  std::vector<TrackingRoi> tracking_roi;
  std::optional<rezaz_api::RoiTrackingMode> tracking_mode;
  std::optional<uint32_t> fps;      // present: limit updates to this rate
  int64_t app_frame_timestamp = 0;  // ns, 0 = none
  std::optional<int32_t> selected_frame_index;
  rezaz_api::RoiTrackingInitiator tracking_initiator = rezaz_api::RoiTrackingInitiator::kUnknown;
};

using RoiTrackingConfigList = std::vector<std::shared_ptr<RoiTrackingConfig>>;

struct RoiTrackingResult {
  uint32_t id = 0;
  std::optional<RectF> roi;  // active-array pixels
  float confidence = 0;
  bool is_refreshed = false;
  rezaz_api::RoiTrackingInitiator initiator = rezaz_api::RoiTrackingInitiator::kUnknown;
  int64_t image_timestamp = 0;
  rezaz_api::RoiTrackingRequest request = rezaz_api::RoiTrackingRequest::kIdle;
  std::optional<rezaz_api::RoiTrackingRequest> origin;
  std::optional<float> secondary_score;
};

struct RoiTrackingOutput {
  std::vector<RoiTrackingResult> results;
  std::vector<RoiTrackingResult> previous_results;
};

using RoiTrackingOutputs = std::vector<std::shared_ptr<RoiTrackingOutput>>;

}  // namespace rezaz

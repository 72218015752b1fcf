// The small payloads that the exposure and white-balance nodes send and get, beside the algorithms' own records.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"

namespace rezaz {

// A frame without a moon is a drop.
struct MoonDetectionResult {
  uint8_t detected = 1;
};

// How far the optical stabiliser may swing in a video, from 0 on.
struct OisAngleLimit {
  uint8_t value = 0;
};

// Says that exposure is done with the parsed statistics of a frame, so that the next may be parsed.
struct ParsedAeFeedback {};

// The rate in frames a second at which exposure needs its motion calculation; read back with the next request.
struct AeThrottleHint {
  int32_t fps = 0;
};

// Whether a logical camera was switching at a request; read back with the next one.
struct StreamingStatusHistory {
  uint32_t request_id = 0;
  bool is_switching = false;
  bool is_other_camera_switching = false;
};

// What the back-end exposure node computed for the frames of its window.
struct ZovaAeResult {
  std::vector<ZovaAeOutput> outputs;
};

// Tokens by which the nodes of the cameras of a logical camera take turns. The algorithms share their state themselves.
struct AeMulticamSyncData {};
struct AwbMulticamSyncData {};

// The grids that white balance worked on, serialised. All empty when it gave none.
struct AwbBgStatsPack {
  struct Grid {
    std::string first_exposure;
    std::string last_exposure;  // empty for a single exposure
    std::array<uint32_t, 4> description{};
  };
  Grid main;
  std::vector<Grid> further;
};

struct SlsDehazeCoefficients {
  std::array<float, 3> values{};
};

}  // namespace rezaz

// Votes for what the device and the session demand: the fold, the adaptive stream, the cameras' own streams, a second
// open camera, and heat. Not thread-safe.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "rezaz/controllers/multicam/selection/electorate.h"

namespace rezaz {

// Whether the adaptive stream needs the ultra-wide now.
struct AdaptiveStreamWish {
  bool active = false;
  bool flag = false;  // goes to the cameras with the request
};
using AdaptiveStreamSource = std::function<AdaptiveStreamWish()>;

class PlatformVoter {
 public:
  struct Options {
    uint32_t max_active_cameras = 1;
    bool front_runs_several_cameras = false;
    AdaptiveStreamSource adaptive_stream_source;  // empty on a device without that feature
    // Where a camera must lead while a feature is throttled.
    std::map<ThrottleFeature, std::vector<std::pair<uint32_t, ZoomRange>>> thermal_throttle_zoom_ranges;
  };

  PlatformVoter(const Electorate& electorate, Options options);

  // Sets the result's adaptive-stream flag.
  Status Vote(const MulticamContextRequest& request, bool is_requesting_capture, MulticamConsolidatedResult& result);

  uint32_t max_active_cameras() const { return max_active_cameras_; }
  bool votes_on_heat() const { return !options_.thermal_throttle_zoom_ranges.empty(); }
  bool follows_device_state() const { return electorate_.roles.front_inner && electorate_.roles.front_outer; }
  bool enable_tele_in_pip() const { return enable_tele_in_pip_; }

 private:
  Status SetDeviceStateVotes(const MulticamContextRequest& request);
  void SetAdaptiveStreamVote(const MulticamContextRequest& request, MulticamConsolidatedResult& result);
  Status SetFrameworkRequestVotes(const MulticamContextRequest& request);
  Status RestrictTeleForPip(const MulticamContextRequest& request);
  Status SetThermalThrottlingVotes(const MulticamContextRequest& request);
  Status MergeThermalZoomRanges(std::map<uint32_t, ZoomRange>& ranges, ThrottleFeature feature) const;

  const Electorate& electorate_;
  const Options options_;
  const bool enable_tele_in_pip_;
  const bool runs_one_camera_;

  uint32_t max_active_cameras_;
  bool keeps_ultrawide_ = false;  // voted for it last, for the adaptive stream
  std::optional<uint64_t> last_device_state_;
  std::set<CameraId> last_requested_cameras_;
  std::optional<uint32_t> last_requested_lead_;
  std::vector<ThrottleFeature> last_throttled_features_;
};

}  // namespace rezaz

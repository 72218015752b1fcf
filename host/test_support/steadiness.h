// Videos of a shaking phone.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "host/test_support/loaded_device.h"

namespace host {

// A session with the preview and the video of an application that wants stabilisation with look-ahead; its requests
// switch that on or off.
inline constexpr int kPreviewStream = 0;
inline constexpr int kVideoStream = 1;
std::unique_ptr<PhotoSession> OpenVideo(LoadedDevice& device, uint32_t camera, bool stabilised,
                                        SessionOptions options = {});

// How much a stabilised picture is enlarged, which leaves room for the correction.
inline constexpr double kStabilisedZoom = 1 / 0.75;

// Its hand shakes by 20 milliradians. It runs in real time, if slowly: after a pause, which a busy computer would make
// of patience, the correction begins anew.
class ShakingDevice : public LoadedDevice {
 public:
  explicit ShakingDevice(const Device* device, std::vector<std::string> properties = {});
};

// By how much the chart wanders in 60 frames: the standard deviation, in fractions of the whole view's width.
struct Wander {
  double preview = 0;
  double video = 0;
};
Wander MeasureWander(LoadedDevice& device, uint32_t camera, bool stabilised,
                     const std::vector<std::string>& settings = {});

}  // namespace host

#include "host/test_support/steadiness.h"

#include <cmath>
#include <string>
#include <utility>
#include <vector>

#include "host/test_support/measure.h"

namespace host {

std::unique_ptr<PhotoSession> OpenVideo(LoadedDevice& device, uint32_t camera, bool stabilised,
                                        SessionOptions options) {
  constexpr char kLookaheadEis[] = "0x8300005b=1";
  const std::string mode = stabilised ? "1" : "0";
  options.request_template = hal::RequestTemplate::kVideoRecord;
  options.settings = {kLookaheadEis, "android.control.videoStabilizationMode=" + mode};
  auto session = device.Open(camera, {"yuv:640x480,preview", "yuv:640x480,video"}, std::move(options));
  session->SetExposure();
  return session;
}

ShakingDevice::ShakingDevice(const Device* device, std::vector<std::string> properties)
    : LoadedDevice(device, [&] {
        properties.insert(properties.end(), {"vendor.camera.sim.shake=20", "vendor.camera.sim.pacing=real",
                                             "vendor.camera.sim.speed=0.25"});
        return properties;
      }()) {
  warnings().TolerateLostFrames();
  warnings().Tolerate("(LATE_REQUEST)");
}

Wander MeasureWander(LoadedDevice& device, uint32_t camera, bool stabilised, const std::vector<std::string>& settings) {
  constexpr int kFrames = 60;
  constexpr int kStart = 5;  // until the first samples are there
  const auto session = OpenVideo(device, camera, stabilised);
  session->Set(settings);
  const std::vector<Photo> photos = session->TakeSeries(kStart + kFrames);
  const auto deviation = [&](int stream) {
    double sum = 0, squares = 0;
    for (int i = kStart; i < kStart + kFrames; ++i) {
      const double edge = MeasureWhiteEdge(photos[i].image(stream), stabilised ? kStabilisedZoom : 1);
      sum += edge;
      squares += edge * edge;
    }
    return std::sqrt(std::max(squares / kFrames - sum * sum / kFrames / kFrames, 0.0));
  };
  return {.preview = deviation(kPreviewStream), .video = deviation(kVideoStream)};
}

}  // namespace host

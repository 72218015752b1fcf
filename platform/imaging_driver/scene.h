// What a simulated sensor sees: a lit picture, exposed into noisy Bayer pixels. The same calls give the same frames.
//
//   pixel = 64 + 959 x min(1, reflectance x illuminant x lux x seconds x gains / 26.7) + noise
//
// So at 400 lux a white surface just saturates with 1/60 s and gain 4. The noise has the variance
// 0.05 x signal x gains + gains^2.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/imaging_driver/chart.h"
#include "platform/imaging_driver/machine.h"

namespace imaging_driver {

inline constexpr int kBlackLevel = 64;
inline constexpr int kWhiteLevel = 1023;

struct Exposure {
  float seconds = 0.01f;
  float analog_gain = 1;
  float digital_gain = 1;
};

struct SensorWindow {
  int x = 0;  // these four on the full pixel array, which shows the whole picture
  int y = 0;
  int width = 0;
  int height = 0;
  int out_width = 0;
  int out_height = 0;
  int array_width = 3280;
  int array_height = 2464;

  bool operator==(const SensorWindow&) const = default;
};

// How strongly each colour of the sensor answers a white surface under a black body's light. Green is 1.
Rgb IlluminantResponse(float color_temperature);

// The colour, as an index of Rgb, of the pixel of a BGGR sensor.
constexpr int BayerColor(int x, int y) { return 2 - (x & 1) - (y & 1); }

// Not thread-safe; its frames may go anywhere and outlive it.
class Scene {
 public:
  // A picture file that cannot be read is logged, and the chart is shown in its place.
  explicit Scene(const MachineOptions& options);

  // Changes the light for the frames from now on.
  void SetLight(float lux, float color_temperature);

  // On the chart a white square moves one step with each `number`. A new window costs a further pass.
  RawFramePtr Capture(const SensorWindow& window, const Exposure& exposure, uint32_t number, Nanoseconds start,
                      Nanoseconds end);

 private:
  class PixelPool;

  void Resample(const SensorWindow& window);

  Picture picture_;
  bool has_moving_square_ = false;
  float lux_ = 0;
  Rgb illuminant_ = {};
  SensorWindow window_;
  std::vector<uint16_t> reflectances_;  // the mosaic of window_; 0xFFFF is 1
  const std::shared_ptr<PixelPool> pool_;
};

}  // namespace imaging_driver

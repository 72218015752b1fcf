// What a simulated sensor sees: a lit picture, through a lens, exposed into noisy Bayer pixels. The same calls under
// the same properties give the same frames.
//
//   pixel = 64 + 959 x min(1, reflectance x illuminant x lux x seconds x gains / 26.7) + noise
//
// So at 400 lux a white surface in the centre just saturates with 1/60 s and gain 4. The noise has the variance
// 0.05 x signal x gains + 0.1 x gains^2 + digital_gain^2. On its way the picture meets, in this order: the filters'
// crosstalk, what moves in it, the texture that shows the focus, shake and OIS, flicker and flash, the aperture, and
// the lens's falloff and tint.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/android/simulated_world.h"
#include "platform/imaging_driver/camera_module.h"
#include "platform/imaging_driver/chart.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/row_loops/bayer_order.h"
#include "platform/imaging_driver/row_loops/scene_rows.h"

namespace imaging_driver {

struct Exposure {
  float seconds = 0.01f;
  float analog_gain = 1;
  float digital_gain = 1;
};

struct SensorWindow {
  // On the active array.
  int x = 0;
  int y = 0;
  int width = 0;
  int height = 0;

  int out_width = 0;
  int out_height = 0;
  int array_width = CameraModuleSpec().array_width;
  int array_height = CameraModuleSpec().array_height;
  float magnification = 1;   // at 1 the array shows the whole picture; beyond its edge the edge continues
  BayerOrder order = kBggr;  // of the output
  bool is_mirrored = false;  // the output's first column is the last one of the array

  bool operator==(const SensorWindow&) const = default;
};

// What a scene is made for. Another needs a new one.
struct SceneOptions {
  std::string content = "chart";  // as MachineOptions::scene
  bool shading = true;            // crosstalk and falloff
  float tint = 0;                 // red is multiplied by exp(-tint x r^2)
  float texture = 0.4f;           // the depth of the checker that a lens in focus shows

  // The properties "scene", "shading", "tint" and "texture" under "vendor.camera.sim." win over the machine's options.
  static SceneOptions FromProperties(const MachineOptions& machine);

  bool operator==(const SceneOptions&) const = default;
};

// The module as it is while one frame is taken. The defaults are a module of the product.
struct Optics {
  float focal_length_pixels = CameraModuleSpec().FocalLengthInPixels();
  std::array<int, 4> black_levels = CameraModuleSpec().black_levels;
  bool has_phase_detection = false;
  bool measures_phase = false;  // in the sensor itself
  LensState lens;
  float flash_milliamps = 0;
};

// How strongly each colour of the sensor answers a white surface under a black body's light. Green is 1.
Rgb IlluminantResponse(float color_temperature);

// "vendor.camera.sim.subject_diopters": where the lens must be for a sharp picture.
float SubjectDiopters();

// Not thread-safe; its frames may go anywhere and outlive it.
class Scene {
 public:
  // "chart", "grey", "spiral" and "portrait"; any other content names a file.
  static bool IsBuiltIn(std::string_view content);

  // A picture file that cannot be read is logged, and the chart is shown in its place.
  explicit Scene(const MachineOptions& machine) : Scene(machine, SceneOptions::FromProperties(machine)) {}
  Scene(const MachineOptions& machine, SceneOptions options);

  const SceneOptions& options() const { return options_; }

  // Changes the light for the frames from now on. The light's properties win over it.
  void SetLight(float lux, float color_temperature);

  // With each `number` the chart's white square and the portrait's person move a step. `start` and `end` are those of
  // the readout. A new window costs a further pass.
  RawFramePtr Capture(const SensorWindow& window, const Exposure& exposure, uint32_t number, Nanoseconds start,
                      Nanoseconds end, const Optics& optics = {});

 private:
  struct Shot;
  enum class Content { kChart, kGrey, kSpiral, kPortrait, kFile };

  // The person's part of a row in the middle of their swing. They may be beyond the window, and swing into it.
  struct PersonRow {
    int column = 0;  // of the first pixel
    std::vector<uint16_t> reflectances;
  };

  static Content ContentNamed(std::string_view name);
  void Resample();
  void ResamplePerson();
  void ComputeLensGains();
  void PlaceMovingThing(uint32_t number, Shot& shot) const;
  void ExposeRows(const Shot& shot, int first_row, int end_row, uint16_t* pixels) const;

  const SceneOptions options_;
  Content content_;
  Picture picture_;  // none for the spiral
  Picture person_;   // only for the portrait
  platform::Light light_;

  SensorWindow window_;
  Pixels reflectances_;                 // for each pixel of window_
  std::vector<PersonRow> person_rows_;  // for each row of window_; none when nobody is there
  Pixels lens_gains_;                   // for each pixel of window_; none when all would be 1
};

}  // namespace imaging_driver

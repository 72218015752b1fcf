// A camera of few pixels that auto-exposure controls. It clips and is late as real ones are.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "platform/algorithms/z3a/auto_exposure.h"
#include "platform/algorithms/z3a/metadata_access.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"

namespace rezaz::z3a {

// The statistics of one frame.
struct MeteredFrame {
  static constexpr int kColumns = 8, kRows = 6;  // of cells, each of which has two by two dots

  // How bright it is at a place, in cells. A grey wall of 1 needs the exposure 55.
  using View = std::function<float(float column, float row)>;

  // How much of that the sensor's red, green and blue pixels see.
  using Color = std::array<float, 3>;
  using Colors = std::function<Color(float column, float row)>;

  // The first dot of each cell is `speck` times as bright as the view. Without colours, all is grey to the sensor.
  MeteredFrame(const View& view, float exposure, float speck = 1, const Colors& colors = nullptr);

  std::unique_ptr<ParsedSpatialStats> stats;
  std::shared_ptr<AeAlgoInput> input = std::make_shared<AeAlgoInput>();
};

class ExposureCamera {
 public:
  struct Frame {
    double total = 0;  // that its request asked for
    uint8_t state = 0;
    bool fires = false;
    float brightness = 0;
    double shown_total = 0;  // that its picture is to look as if it had
  };

  ExposureCamera();

  void Open(CameraPosition position = CameraPosition::kRear);

  template <typename T>
  void Set(uint32_t tag, T value) {
    CameraMetadata* const settings[] = {&settings_};
    WriteValue(settings, tag, value);
  }
  void SetFps(std::array<int32_t, 2> range);

  Frame Step();
  Frame Run(int frames);

  // What the view as it is wants of the next request, whatever came before: a frame with less exposure would ask for
  // more, and one with more for less.
  double FindRightTotal() const;

  MeteredFrame::View view = [](int, int) { return 1; };
  MeteredFrame::Colors colors;
  WhiteBalanceConfig white_balance;
  float light = 1;
  float speck = 1;          // as for MeteredFrame
  float ambient_light = 0;  // on the phone; 0 where no sensor tells
  float led_light = 0.05F;  // of the torch and the preflash; a pulse has 1
  int pulse_outlasts = 0;   // its frame, by so many
  std::optional<RectF> touched;
  std::optional<RectF> head;

 private:
  static constexpr int kDelay = 3;  // frames, from a request to the statistics of its frame

  MeteredFrame Measure(double total, float flash) const;

  rezaz_api::SensorModeInfo mode_;
  CameraCharacteristics characteristics_;
  AutoExposure exposure_{std::make_shared<LeadLens<AutoExposure::Scene>>()};
  CameraMetadataImplementation settings_;
  std::array<double, 8> totals_ = {};
  std::optional<MeteredFrame> measured_;
  int64_t number_ = 8, first_ = 8;
  int64_t pulse_frame_ = -100;
  bool is_lit_ = false, was_lit_ = false;
};

}  // namespace rezaz::z3a

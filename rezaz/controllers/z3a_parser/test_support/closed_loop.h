// A small camera without a graph, for tests of any exposure, white-balance and focus controllers. Each step exposes the
// simulated scene, measures it into buffers of the hardware's layout, parses those with the chip's parsers and runs the
// controllers, whose results reach the sensor and the lens two frames late.
//
//   ClosedLoop loop({.ae = &controller});
//   loop.SetLight(/*lux=*/50, /*kelvin=*/3000);
//   loop.Set<uint8_t>(ANDROID_CONTROL_AE_LOCK, ANDROID_CONTROL_AE_LOCK_OFF);
//   EXPECT_NEAR(loop.Run(30).mean_level, 4000, 400);
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "platform/imaging_driver/scene.h"
#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/controllers/auto_focus_controller.h"
#include "rezaz/api/controllers/auto_white_balance_controller.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/z3a_parser/z3a_parser_controller.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/test_support/stats_writer.h"

namespace rezaz {

// An error of a controller is fatal.
class ClosedLoop {
 public:
  static constexpr uint32_t kCameraId = 0;
  static constexpr Size kImageSize = {512, 384};  // also the active array
  static constexpr int kSensorDelay = 2;          // frames between the one measured and the first that shows the result
  static constexpr double kMaxGain = 128;
  static constexpr float kClosestDiopters = 10;

  // Each controller may be null, and must outlive the loop. Without one for exposure, frames get 30 ms at gain 2.
  struct Options {
    AutoExposureController* ae = nullptr;
    AutoWhiteBalanceController* awb = nullptr;
    AutoFocusController* af = nullptr;
    std::string scene = "chart";  // or "grey"
    ChipRevision chip = ChipRevision::kRuzProA0;
  };

  struct Frame {
    // How it was taken.
    int64_t number = 0;
    ExposureConfig exposure;
    float lens_position = 1;
    BayerImage image;
    double mean_level = 0;  // of all pixels, of BayerImage::kFullScale

    // What the controllers made of it.
    AeControllerResult ae;
    AwbControllerResult awb;
    AutoFocusResult af;
    std::shared_ptr<CameraMetadata> metadata;

    double total_exposure() const { return exposure.exposure_time_ns / 1e6 * exposure.total_gain; }  // ms x gain

    // Fatal when the controllers did not write the tag.
    template <typename T = uint8_t>
    T Get(uint32_t tag) const {
      return metadata->GetEntryData<T>(tag)[0];
    }

    // Red over green and blue over green of a patch of the chart, after the gains in `awb`.
    std::array<float, 2> BalancedPatchRatios(int patch) const;
  };

  // Sets the process's chip revision. The light starts at 400 lux and 5000 K, the request with automatic exposure and
  // white balance at 30 frames a second.
  explicit ClosedLoop(const Options& options);

  void SetLight(float lux, float kelvin = 5000) { scene_.SetLight(lux, kelvin); }

  // From now on the scene has a fine texture, whose contrast is highest with the lens at this position.
  void SetSharpestPosition(float position) { sharpest_position_ = position; }

  // What flicker detection tells exposure from now on.
  void SetDetectedMains(std::optional<int32_t> mains_hz) { flicker_->mains_hz = mains_hz; }

  // For all requests from now on. Takes what UpdateMetadata does.
  template <typename T>
  void Set(uint32_t tag, const T& value) {
    UpdateMetadataOrDie(tag, value, &settings_);
  }

  // One step with this trigger in the request.
  const Frame& Trigger(uint32_t tag, uint8_t value);

  // The last frame, good until the next step.
  const Frame& Run(int frames);
  const Frame& Step();

  // The second half of a step, again on the last frame's statistics; for benchmarks.
  void ParseAndProcess();

  // Called for each frame, when set: the first before it is measured, the second after.
  std::function<void(BayerImage&)> alter_image;
  std::function<void(MeasuredExposure&)> alter_statistics;

 private:
  struct Commands {
    ExposureConfig exposure = {.exposure_time_ns = 30'000'000, .total_gain = 2};
    float lens_position = 1;
    AeStatsConfig ae_stats;
    AwbStatsConfig awb_stats;
    std::optional<CdafStatsConfigV1> contrast_stats;
  };

  void DescribeCamera();
  void Expose(const Commands& commands);
  void Measure(const Commands& commands);
  ThreeAInputHead MakeHead() const;
  void RunExposure(ResultMetadata metadata);
  void RunWhiteBalance(ResultMetadata metadata);
  void RunFocus(ResultMetadata metadata);

  CameraCharacteristics characteristics_;
  rezaz_api::SensorStaticProperties sensor_;
  rezaz_api::SensorModeInfo mode_;
  imaging_driver::Scene scene_;
  std::optional<float> sharpest_position_;
  const std::shared_ptr<FlickerDetectionResult> flicker_ = std::make_shared<FlickerDetectionResult>();
  CameraMetadataImplementation settings_;
  const NodePerformanceAnalyzer performance_{nullptr, {}};

  HeapAllocator allocator_{"closed-loop"};
  const std::unique_ptr<AeStatsWorkRecord> work_record_ = std::make_unique<AeStatsWorkRecord>();
  std::unique_ptr<AeInputParser> ae_parser_;
  std::unique_ptr<AwbInputParser> awb_parser_;
  std::unique_ptr<AutoExposureContext> ae_;
  std::unique_ptr<AutoWhiteBalanceContext> awb_;
  std::unique_ptr<AutoFocusContext> af_;

  Commands newest_commands_;
  std::deque<Commands> pending_commands_;  // for the next frames, the nearest first
  Frame frame_;
  std::shared_ptr<rezaz_api::SensorPerFrameProperties> properties_;
  std::shared_ptr<ExposureSet<std::shared_ptr<rezaz_api::ExposureStatistics>>> statistics_;
  std::shared_ptr<ExposureSet<std::shared_ptr<rezaz_api::CdafCommonStatistics>>> contrast_;
};

}  // namespace rezaz

// The request, parsing, exposure and white-balance nodes, wired as in a camera's graph but without threads, around a
// node that stands for sensor and statistics engine. That one exposes a grey wall as the others tell it, and measures
// the picture into buffers of the hardware's layout.
//
//   ThreeALoop loop({});
//   loop.light.lux = 100;
//   loop.Set(ANDROID_CONTROL_AE_LOCK, uint8_t{ANDROID_CONTROL_AE_LOCK_OFF});
//   EXPECT_NEAR(loop.Run(60).level, 4000, 400);
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/manual_graph.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {

class ThreeALoop {
 public:
  struct Options {
    int32_t batch_size = 1;
    bool decider = false;  // whose deadlines lie far ahead
    ThreeADevice::Options device;
  };

  struct Light {
    float lux = 400;
    float red = 0.5F;  // over green
    float blue = 0.6F;
    float flash_lux = 400;  // added while the exposure algorithm wants the LED on
  };

  // The last frame of a request.
  struct Result {
    template <typename T = uint8_t>
    T Get(Tag<T> tag) const {
      return (ae_data->metadata->Exists(tag) ? *ae_data->metadata : *awb_metadata).GetEntryData(tag)[0];
    }
    uint8_t ae_state() const { return Get<uint8_t>(ANDROID_CONTROL_AE_STATE); }
    uint8_t awb_state() const { return Get<uint8_t>(ANDROID_CONTROL_AWB_STATE); }

    ExposureConfig exposure;
    WhiteBalanceConfig gains;
    float level = 0;  // of green, in 15 bits
    std::shared_ptr<AeFrameData> ae_data;
    std::shared_ptr<const CameraMetadata> awb_metadata;
  };

  explicit ThreeALoop(const Options& options);
  ~ThreeALoop();

  // For all requests from now on.
  template <typename T>
  void Set(uint32_t tag, const T& value) {
    auto changed = std::make_shared<CameraMetadataImplementation>();
    CHECK_EQ(CopyAllMetadata(*settings_, changed.get()), OkStatus());
    UpdateMetadataOrDie(tag, value, changed.get());
    settings_ = std::move(changed);
  }

  // Each request must get its answer; the last is good until the next run.
  const Result& Run(int requests = 1);
  // One request with that value, after which the tag is 0.
  const Result& RunWith(uint32_t tag, uint8_t value);

  void Flush();

  ThreeADevice device;
  Light light;
  bool lose_statistics = false;
  bool repeat_statistics = false;  // measures nothing new; for benchmarks

 private:
  class CameraNode;
  class RequestNode;

  void AddNodes(const Options& options);

  ManualGraph graph_;
  std::shared_ptr<const CameraMetadata> settings_ = MakeAutoSettings();
  std::shared_ptr<RequestNode> requests_;
  std::shared_ptr<CameraNode> camera_;
};

}  // namespace rezaz

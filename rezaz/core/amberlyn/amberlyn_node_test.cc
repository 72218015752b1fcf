#include "rezaz/core/amberlyn/amberlyn_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/utils/actuator_base/sampled_history.h"

namespace rezaz {
namespace {

// Has the stops 2 and 4. Every move takes 40 ms, and ends when the test says so.
class Aperture : public AmberlynController {
 public:
  std::string GetName() const override { return "Aperture"; }
  StatusOr<std::unique_ptr<AmberlynContext>> CreateContext() override { return std::make_unique<Context>(*this); }
  void AddTimestampPair(const TimestampPair& pair) override { times.push_back(pair); }

  float value = 2;
  PowerMode mode = PowerMode::kUndefined;
  std::shared_ptr<Fence> start;  // that the last move waits for
  std::shared_ptr<SoftwareFence> settled = std::make_shared<SoftwareFence>();
  Status outcome;
  std::vector<TimestampPair> times;

 private:
  struct Context : AmberlynContext {
    explicit Context(Aperture& owner) : aperture(owner) {}
    StatusOr<AmberlynSetValueResult> SetValueWithFence(std::shared_ptr<Fence> start, float value) override {
      RETURN_IF_ERROR(aperture.outcome);
      aperture.start = std::move(start);
      aperture.value = value;
      return AmberlynSetValueResult{Milliseconds(40), aperture.settled};
    }
    std::optional<float> GetCurrentValue() const override { return aperture.value; }
    bool IsValidValue(float value) const override { return value == 2 || value == 4; }
    Status UpdatePowerMode(PowerMode mode) override {
      aperture.mode = mode;
      return OkStatus();
    }
    StatusOr<std::shared_ptr<AmberlynSamplePacket>> QuerySamples(int64_t, int64_t) override {
      return UnimplementedError("");
    }
    Aperture& aperture;
  };
};

class AmberlynNodeTest : public testing::Test {
 protected:
  std::shared_ptr<AmberlynNode> MakeNode(const AmberlynNodeSpec& spec = {}) {
    return std::make_shared<AmberlynNode>("amberlyn", aperture_, device_.camera, spec);
  }

  static RequestPayload AskFor(float value) {
    return MakeRequest(1, Settings().With(ANDROID_LENS_APERTURE, value).metadata);
  }

  // What the sensor gives for every frame.
  static void PutFrame(FedNode& fed, AmberlynNode& node) {
    fed.Put(node.sensor_properties(), MakeSensorProperties())
        .Put(node.sensor_properties_metadata(), MakeSensorProperties())
        .Put(node.shutter_notification_metadata(), MakeShutter(1000))
        .Put(node.shutter_notification_vsync(), MakeShutter(1000))
        .Put(node.request_metadata(), AskFor(2));
  }

  ThreeADevice device_;
  const std::shared_ptr<Aperture> aperture_ = std::make_shared<Aperture>();
};

TEST_F(AmberlynNodeTest, AnswersEveryFrame) {
  aperture_->settled->Signal(OkStatus());
  for (const int32_t batch_size : {1, 4}) {
    const auto node = MakeNode({.batch_size = batch_size});
    const auto request = [](int64_t) { return AskFor(4); };
    const auto sensor = [](int64_t) { return MakeSensorProperties(); };
    const auto shutter = [](int64_t) { return MakeShutter(1000); };
    ExpectAnswersEveryFrame(
        node, {Feed(node->request(), request), Feed(node->request_metadata(), request),
               Feed(node->exposure_config(), [](int64_t) { return ExposureConfig{.exposure_control_mode = 1}; }),
               Feed(node->sensor_properties(), sensor), Feed(node->sensor_properties_metadata(), sensor),
               Feed(node->previous_shutter_notification(), shutter),
               Feed(node->shutter_notification_metadata(), shutter), Feed(node->shutter_notification_vsync(), shutter),
               Feed(node->amberlyn_settling_fence_input(), [](int64_t) { return AmberlynSettlingFence{nullptr, 2}; })});
  }
}

TEST_F(AmberlynNodeTest, TheResultHasWhatTheApertureTook) {
  const struct {
    const char* name;
    float asked;
    ExposureConfig exposure;
    Status outcome;
    float result;  // 0: none
    Duration settling;
  } kFrames[] = {
      {"the session's first frame", 4, {.exposure_control_mode = 1}, {}, 4, Milliseconds(40)},
      {"automatic exposure that leaves it alone", 2, {}, {}, 4, {}},
      {"manual", 2, {.exposure_control_mode = 1}, {}, 2, Milliseconds(40)},
      {"no such stop", 3, {.exposure_control_mode = 1}, {}, 2, {}},
      {"the exposure's choice", 2, {.aperture = 4}, {}, 4, Milliseconds(40)},
      {"a failing aperture", 2, {.exposure_control_mode = 1}, InternalError("broken"), 0, {}},
      {"after it", 2, {.exposure_control_mode = 1}, {}, 2, Milliseconds(40)},
  };
  const LogCapture log(android::base::WARNING);
  const auto node = MakeNode();
  FedNode fed(node, {{node->amberlyn_settling_fence_input(), node->amberlyn_settling_fence_output()}});
  for (const auto& frame : kFrames) {
    SCOPED_TRACE(frame.name);
    aperture_->outcome = frame.outcome;
    aperture_->settled = std::make_shared<SoftwareFence>();
    PutFrame(fed, *node);
    fed.Put(node->request(), AskFor(frame.asked)).Put(node->exposure_config(), frame.exposure).Advance();
    const auto* const duration = fed.Last<LensSettlingDuration>(node->settling_duration());
    EXPECT_EQ(duration != nullptr ? duration->value : ZeroDuration(), frame.settling);
    const auto* const result = fed.Last<AmberlynMetadataPayload>(node->aperture_metadata());
    ASSERT_EQ(result != nullptr, frame.result != 0);
    if (result == nullptr) continue;
    EXPECT_EQ(result->GetMetadata()->GetFirst<float>(ANDROID_LENS_APERTURE), frame.result);
    EXPECT_EQ(result->IsDone(), frame.settling == ZeroDuration()) << "ready once the blades are at rest";
    aperture_->settled->Signal(OkStatus());
    EXPECT_TRUE(result->IsDone());
  }
  EXPECT_THAT(log.text(), testing::AllOf(testing::HasSubstr("Invalid value: 3"), testing::HasSubstr("broken")));
  ASSERT_FALSE(aperture_->times.empty());
  EXPECT_EQ(aperture_->times.back().vsync_time, *MakeShutter(1000)->GetTimestamp());
}

TEST_F(AmberlynNodeTest, AMoveWaitsForTheNewestFrameBeforeItsOwn) {
  const auto node = MakeNode();
  FedNode fed(node);
  std::vector<std::shared_ptr<ShutterNotification>> shutters;
  for (const bool is_lost : {false, false, true, false}) {
    const auto& shutter = shutters.emplace_back(
        is_lost ? nullptr
                : std::make_shared<ShutterNotification>(0, std::nullopt, Duration(), SensorFrameTiming(), 0, 0));
    PutFrame(fed, *node);
    if (shutter != nullptr) fed.Put(node->previous_shutter_notification(), shutter);
    fed.Put(node->request(), AskFor(4)).Put(node->exposure_config(), ExposureConfig{.exposure_control_mode = 1});
    fed.Advance();
    const size_t count = shutters.size();
    const auto* const awaited = count < 2 ? nullptr : shutters[count == 4 ? 1 : count - 2].get();
    EXPECT_EQ(aperture_->start.get(), awaited != nullptr ? awaited->GetFence() : nullptr) << count;
  }
  for (const auto& shutter : shutters) {
    if (shutter != nullptr) shutter->SignalWithCurrentTimeIfPending();
  }
}

// Whose own node sets the mode and the value.
TEST_F(AmberlynNodeTest, ACameraThatHandsOverToItsVirtualSiblingLeavesItTheAperture) {
  const auto node = MakeNode();
  FedNode fed(node, {{node->amberlyn_settling_fence_input(), node->amberlyn_settling_fence_output()}});
  fed.Advance(1, PowerMode::kNormal);
  const auto with = [](uint8_t handover) {
    return MakeRequest(1, Settings().With(rezaz_vendor_tags::kVirtualTransition, handover).metadata);
  };
  fed.Put(node->request(), with(1)).Advance(1, PowerMode::kStandby);
  EXPECT_EQ(aperture_->mode, PowerMode::kNormal);
  fed.Put(node->request(), with(0)).Advance(1, PowerMode::kStandby);
  EXPECT_EQ(aperture_->mode, PowerMode::kStandby);

  aperture_->value = 4;  // moved by the sibling
  PutFrame(fed, *node);
  fed.Put(node->request(), AskFor(2)).Put(node->exposure_config(), ExposureConfig()).Advance(1, PowerMode::kNormal);
  const auto* const result = fed.Last<AmberlynMetadataPayload>(node->aperture_metadata());
  ASSERT_NE(result, nullptr);
  EXPECT_EQ(result->GetMetadata()->GetFirst<float>(ANDROID_LENS_APERTURE), 4);
}

TEST_F(AmberlynNodeTest, AModeThatIsAnnouncedWithADroppedFrameHolds) {
  const auto node = MakeNode();
  FedNode fed(node);
  for (const PowerMode mode : {PowerMode::kStandby, PowerMode::kLowPowerLight}) {
    fed.Advance(2, mode);
    EXPECT_EQ(aperture_->mode, mode);
  }
}

}  // namespace
}  // namespace rezaz

/*
 * Checks how session settings become sensor parameters, and how the node behaves against a fake
 * sensor. The fake hands out contexts that count themselves, return whatever results the test has
 * stored and answer a configuration with a status the test picks. Tests change those fields
 * between steps to drive the node through success, failure and different measurements.
 */
#include "rezaz/core/tof/tof_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

using enum TofSensorKind;

TEST(LdafParamsTest, FollowThePresetAndRefuseWhatTheSensorCannotDo) {
  ASSERT_OK_AND_ASSIGN(const auto params, MakeLdafParams({.zone_mode = 3, .value_a_override = 25}, kConfigurableZones));
  EXPECT_EQ(params->zone_config->preset_index, 2);
  EXPECT_EQ(params->zone_config->value_a, 25);
  EXPECT_EQ(params->zone_config->value_b, 5000);
  // Mode 7 has no preset, yet it still gives parameters, only without a preset index.
  EXPECT_FALSE((*MakeLdafParams({.zone_mode = 7}, kConfigurableZones))->zone_config->preset_index.has_value());

  EXPECT_FALSE(MakeLdafParams({.zone_mode = 0}, kConfigurableZones)->has_value());
  EXPECT_FALSE(MakeLdafParams({.zone_mode = 5}, kFixedZones)->has_value());
  // The mode and the kind of sensor must agree in both directions, and a fixed sensor refuses an
  // override even in its own mode 5.
  EXPECT_FALSE(MakeLdafParams({.zone_mode = 5}, kConfigurableZones).ok());
  EXPECT_FALSE(MakeLdafParams({.zone_mode = 1}, kFixedZones).ok());
  EXPECT_FALSE(MakeLdafParams({.zone_mode = 5, .value_b_override = 1}, kFixedZones).ok());
}

struct RangingSensor : TofController {
  // Its lifetime is what users counts: up on construction, down on destruction. It refers to the
  // sensor without owning it, so the sensor has to outlive it.
  struct Context : TofContext {
    explicit Context(RangingSensor& owner) : sensor(owner) { ++sensor.users; }
    ~Context() override { --sensor.users; }
    std::shared_ptr<RangingResults> GetRangingResults() override { return sensor.results; }
    Status SetTofConfig(const LdafParams&) override { return sensor.configured; }
    RangingSensor& sensor;
  };

  std::string GetName() const override { return "RangingSensor"; }
  Status PowerUp() override { return OkStatus(); }
  Status Initialize() override { return OkStatus(); }
  StatusOr<std::shared_ptr<TofContext>> AcquireContext(TofContextOptions) override {
    return std::shared_ptr<TofContext>(std::make_shared<Context>(*this));
  }
  Status Uninitialize() override { return OkStatus(); }
  Status PowerDown() override { return OkStatus(); }
  TofSensorKind GetRangingCapability() const override { return kConfigurableZones; }
  bool IsPowerThrottleApplicable() const override { return false; }
  Status SetRangingMode(TofRangingMode) override { return OkStatus(); }
  Status SetRangingRateLimit(std::optional<int32_t>) override { return OkStatus(); }

  std::shared_ptr<RangingResults> results;
  Status configured;
  int users = 0;
};

class TofNodeTest : public testing::Test {
 protected:
  // The parameters are empty but present, which is what makes the node call SetTofConfig on start.
  // With none, the refused configuration below would never be reached.
  std::shared_ptr<TofNode> MakeNode() {
    return std::make_shared<TofNode>("tof", CameraId(&characteristics_, 2, 2), sensor_, LdafParams(),
                                     /*experimental_usage=*/false);
  }

  CameraCharacteristics characteristics_;
  const std::shared_ptr<RangingSensor> sensor_ = std::make_shared<RangingSensor>();
};

TEST_F(TofNodeTest, AnswersEveryFrameAndLetsTheSensorGo) {
  const auto node = MakeNode();
  ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t number) { return MakeRequest(number); })});
  // Back to zero only if the node gave up its context when it stopped.
  EXPECT_EQ(sensor_->users, 0);
  // The context is acquired before the configuration is refused, so this start fails while holding
  // one, and the count shows that it was released.
  sensor_->configured = ResourceExhaustedError("taken");
  EXPECT_THAT(MakeNode()->Start(false), StatusIs(StatusCode::kResourceExhausted));
  EXPECT_EQ(sensor_->users, 0);
}

TEST_F(TofNodeTest, ReportsTheTargetsThatTheDriverChose) {
  RangingResults grid;
  grid.multi_target = {.valid = true, .targets = std::vector<RangingResults::MultiTarget::Target>(136)};
  // Each distance equals its index, so the reported values show directly which targets were
  // picked.
  for (size_t i = 0; i < grid.multi_target.targets.size(); ++i) grid.multi_target.targets[i].distance = i;
  RangingResults both = grid;
  both.multi_target.metadata_payload_size = 4;
  both.multi_target.skip = 2;
  // A negative distance cannot come from the grid, so -7 proves that the single target was used.
  // In the case where both are valid it must not appear.
  both.single_target = {.valid = true, .zones = {{.distance = -7}}};
  RangingResults single = both;
  single.multi_target.valid = false;
  // Both limits are exceeded: 100 targets are asked for, and with a stride of 100 the third index,
  // 200, is past the 136 present. Only 0 and 100 remain.
  RangingResults too_many = grid;
  too_many.multi_target.metadata_payload_size = 100;
  too_many.multi_target.skip = 100;
  const struct {
    std::optional<RangingResults> results;
    std::vector<float> distances;
  } kCases[] = {{std::nullopt, {}}, {RangingResults(), {}}, {both, {0, 2, 4, 6}}, {single, {-7}}, {too_many, {0, 100}}};

  const auto node = MakeNode();
  FedNode fed(node);
  for (const auto& test : kCases) {
    // The node reads the results anew for each request, so one running node serves all cases. A
    // null pointer stands for a sensor that has no results yet.
    sensor_->results = test.results ? std::make_shared<RangingResults>(*test.results) : nullptr;
    fed.Put(node->request(), MakeRequest(1)).Advance();
    const auto* const source = fed.Last<SharedMetadataSource>(node->response_metadata());
    // Metadata must arrive even in the cases without distances, where the tag then reads as empty.
    ASSERT_NE(source, nullptr);
    const auto metadata = source->GetMetadata();
    const auto distances = metadata->GetEntryData<float>(rezaz_vendor_tags::kRangingDistances);
    EXPECT_THAT(distances, testing::ElementsAreArray(test.distances));
  }
}

}  // namespace
}  // namespace rezaz

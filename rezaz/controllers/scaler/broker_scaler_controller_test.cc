#include "rezaz/controllers/scaler/broker_scaler_controller.h"

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

// Its contexts tell by their number of outputs where they came from.
class FakeScaler : public ScalerController {
 public:
  explicit FakeScaler(uint32_t outputs) : outputs_(outputs) {}

  std::string GetName() const override { return "fake"; }
  std::vector<ScalerSpec> GetScalerSpecs() const override { return {{.output_count = outputs_}}; }
  StatusOr<std::shared_ptr<ScalerContext>> AcquireContext(const ScalerRequirement& requirement) override {
    if (requirement.num_outputs > outputs_) return OutOfRangeError("too many");
    return std::make_shared<Context>(outputs_);
  }

 private:
  struct Context : ScalerContext {
    explicit Context(int32_t outputs) : outputs(outputs) {}
    Status Process(bool, int64_t, const ScalerProcessRequest&, ScalerProcessOutputs&) override { return OkStatus(); }
    Status Flush() override { return OkStatus(); }
    Status UpdatePowerMode(PowerMode) override { return OkStatus(); }
    int32_t GetMaxOutputsForScalerContext() const override { return outputs; }
    const int32_t outputs;
  };

  const uint32_t outputs_;
};

class BrokerScalerControllerTest : public testing::Test {
 protected:
  int32_t Acquire(const ScalerRequirement& requirement = {}) {
    return held_.emplace_back(*broker_.AcquireContext(requirement))->GetMaxOutputsForScalerContext();
  }

  BrokerScalerController broker_{{std::make_shared<FakeScaler>(5), std::make_shared<FakeScaler>(2)}};
  std::vector<std::shared_ptr<ScalerContext>> held_;
};

TEST_F(BrokerScalerControllerTest, TheLeastLoadedScalerComesFirstAndAReleaseCounts) {
  EXPECT_EQ(Acquire(), 2);
  EXPECT_EQ(Acquire(), 5);
  held_.pop_back();
  EXPECT_EQ(Acquire(), 5);
  EXPECT_EQ(Acquire(), 2);
}

TEST_F(BrokerScalerControllerTest, ASynchronisedInputTakesTheSmallestScalerThatAccepts) {
  ScalerRequirement linked{.input_connections = {{.hw_dma_sync_enabled = true}}};
  EXPECT_EQ(Acquire(linked), 2);
  EXPECT_EQ(Acquire(linked), 2);
  linked.num_outputs = 3;
  EXPECT_EQ(Acquire(linked), 5);
  linked.num_outputs = 6;
  EXPECT_THAT(broker_.AcquireContext(linked),
              StatusIs(StatusCode::kResourceExhausted, testing::HasSubstr("any of the 2 scaler controllers.")));
}

}  // namespace
}  // namespace rezaz

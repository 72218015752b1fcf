#include "rezaz/controllers/ltc/ltc_controller.h"

#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

TEST(LtcTest, TheLinearModelStartsAtItsThresholdAndTruncates) {
  const auto model = MakeLtcController({LtcLinearParams{-0.5F, 9, 25, std::nullopt}});
  for (const auto& [celsius, offset] : {std::pair{24.9F, 0}, {25.0F, -3}, {40.0F, -11}}) {
    EXPECT_OK(model->UpdateTemperature(0, {}, celsius));
    EXPECT_EQ(model->GetLensPositionOffset(), offset) << celsius;
  }
}

TEST(LtcTest, TheTemporalModelFollowsHeatingAndCooling) {
  const auto model = MakeLtcController({LtcTemporalParams{2, 30, 1000, 1, 1, 0.5F, 100, std::nullopt}});
  const struct {
    const char* what;
    int time_ms, streamed_ms;
    float celsius;
    int offset;
  } kReadings[] = {
      {"starts on the anchor's line", 0, 0, 35, 10},       {"holds while the bucket fills", 500, 500, 40, 10},
      {"anchors when it is full", 1000, 1000, 44, 10},     {"follows from there", 1500, 1500, 50, 13},
      {"a short pause does not cool", 1650, 1600, 52, 14}, {"a longer one keeps the sum", 2150, 1600, 45, 14},
      {"drained, it starts anew", 2650, 1600, 31, 2},
  };
  for (const auto& r : kReadings) {
    EXPECT_OK(model->UpdateTemperature(r.time_ms * int64_t{1'000'000}, Milliseconds(r.streamed_ms), r.celsius));
    EXPECT_EQ(model->GetLensPositionOffset(), r.offset) << r.what;
  }
  EXPECT_FALSE(model->UpdateTemperature(0, Seconds(2), 90).ok());
  EXPECT_EQ(model->GetLensPositionOffset(), 2);
  model->Reset();
  EXPECT_EQ(model->GetLensPositionOffset(), 0);
}

}  // namespace
}  // namespace rezaz

#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/utils.h"

namespace rezaz {
namespace {

using ::testing::Each;
using ::testing::FloatNear;
using ::testing::Pointwise;

std::array<float, 5> GlobalGains(const LocalToneMappingDataV1& data) {
  std::array<float, 5> gains{};
  EXPECT_EQ(data.GetGlobalToneMap(gains.size(), gains.data()), OkStatus());
  return gains;
}

TEST(LocalToneMappingDataTest, IdentityHasGainOneUnlessScaledDown) {
  const auto data = *HeapAllocateLocalToneMappingDataV1({.allocate_post_global_tone_curve = true});
  EXPECT_EQ(data->grid().GetDesc().GetBufferSize(), 6144);
  EXPECT_THAT(GlobalGains(*data), Each(0));
  data->SetIdentity();
  EXPECT_THAT(GlobalGains(*data), Each(FloatNear(1, 1e-5F)));
  data->SetScaledDownDezoriEnabled(true);
  EXPECT_THAT(GlobalGains(*data), Each(FloatNear(8, 1e-4F)));
}

TEST(LocalToneMappingDataTest, GlobalMapAveragesCellsAndInterpolatesBins) {
  const auto data = *HeapAllocateLocalToneMappingDataV1({XylGridSizes{.x = 2, .y = 1, .l = 2}});
  data->SetIdentity();
  auto* entries = static_cast<android::half*>(data->grid().GetData());
  entries[0] = 5;   // the dark bin's slopes average 3
  entries[5] = -2;  // the bright bin's biases average -1
  EXPECT_THAT(GlobalGains(*data), Pointwise(FloatNear(1e-4F), {3.0F, 3.0F, 1.0F, 0.0F, 0.0F}));
}

TEST(LocalToneMappingDataTest, RefusesImpossibleGrids) {
  EXPECT_EQ(GetGridDescFromOptions({XylGridSizes{4, 0, 4}}).status().message(),
            "XYL grid sizes must be greater than 0");
  EXPECT_EQ(GetGridDescFromOptions({XylGridSizes{65536, 65536, 1}}).status().message(), "Grid size is too large");
  auto desc = LocalToneMappingDataV1::GridDesc::FromXyl(2, 2, 2);
  EXPECT_TRUE(GetGridDescFromOptions({desc}).ok());
  ++desc.strides[2];
  EXPECT_FALSE(GetGridDescFromOptions({desc}).ok());
}

}  // namespace
}  // namespace rezaz

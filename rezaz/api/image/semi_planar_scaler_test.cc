#include "rezaz/api/image/semi_planar_scaler.h"

#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace rezaz {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;

TEST(SemiPlanarScalerTest, CropsToTheMiddleInsteadOfDistortingAndConvertsTheChromaOrder) {
  // A bright square between two dark ones.
  std::vector<uint8_t> luma;
  std::vector<uint8_t> chroma;
  for (int i = 0; i < 24 * 8; ++i) luma.push_back(i % 24 / 8 == 1 ? 200 : 0);
  for (int i = 0; i < 24 * 4; ++i) chroma.push_back(i % 24 / 8 == 1 ? 10 + i % 2 * 10 : 0);

  std::vector<uint8_t> small_luma(5 * 5);
  std::vector<uint8_t> small_chroma(4 * 2);
  ScaleSemiPlanar({{24, 8}, luma.data(), chroma.data(), 24, 24, false},
                  {{5, 5}, small_luma.data(), small_chroma.data(), 5, 4, true});
  EXPECT_THAT(small_luma, Each(::testing::AllOf(::testing::Ge(198), ::testing::Le(200))));
  EXPECT_THAT(small_chroma, ElementsAre(20, 10, 20, 10, 20, 10, 20, 10));
}

}  // namespace
}  // namespace rezaz

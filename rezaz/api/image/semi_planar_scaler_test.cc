#include "rezaz/api/image/semi_planar_scaler.h"

#include <random>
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

TEST(SemiPlanarScalerTest, AveragesAllChromaSamplesOfAMuchLargerPicture) {
  constexpr int kSide = 640;
  std::vector<uint8_t> luma(kSide * kSide);
  std::vector<uint8_t> chroma(kSide * kSide / 2);
  std::minstd_rand random;
  for (uint8_t& sample : chroma) sample = 128 + (random() % 2 != 0 ? 64 : -64);
  std::vector<uint8_t> small_luma(32 * 32);
  std::vector<uint8_t> small_chroma(32 * 16);
  ScaleSemiPlanar({{kSide, kSide}, luma.data(), chroma.data(), kSide, kSide, false},
                  {{32, 32}, small_luma.data(), small_chroma.data(), 32, 32, false});
  EXPECT_THAT(small_chroma, Each(::testing::AllOf(::testing::Ge(108), ::testing::Le(148))));
}

}  // namespace
}  // namespace rezaz

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <span>

#include "rezaz/api/util/chip_revision.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_scaler_chain/z3aa_lmp_crop_coordinator.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class ScalerChainTest : public testing::Test {
 protected:
  static constexpr Size kSensor = {3280, 2464};

  ScalerChainTest() { kChipRevision = ChipRevision::kRuzProA0; }

  // The sizes become known after the coordinator is made.
  std::unique_ptr<CropCoordinator> MakeCoordinator(bool use_dds_crop) {
    Deferrable<Size> rgb;
    std::array<Deferrable<Size>, 3> general{Deferrable<Size>(), Deferrable<Size>(), Deferrable<Size>()};
    auto coordinator = std::make_unique<Z3aaLmpCropCoordinator>(kSensor, rgb, general, use_dds_crop);
    rgb.Set({256, 192});
    general[0].Set({640, 480});
    return coordinator;
  }
};

TEST_F(ScalerChainTest, ChoosesTheRatiosThatServeAllOutputs) {
  EXPECT_EQ(*FindYuvDownsample({2000, 1500}, {{{1920, 1080}, {}}}, false), 1);
  EXPECT_EQ(*FindYuvDownsample({2000, 1500}, {{{400, 300}, {}}}, false), 2);
  EXPECT_FALSE(FindYuvDownsample({2000, 1500}, {{{1920, 1080}, {}}, {{400, 300}, {}}}, false).ok());
  EXPECT_EQ(DefaultBdsDownsampleRatio({4000, 3000}), 1);
  EXPECT_EQ(DefaultBdsDownsampleRatio({20000, 15000}), 3);

  ScalerChainRequest request = {{{256, 192}, {}}, {{{640, 480}, {}}}};
  EXPECT_EQ(ComputeBdsDownsampleRatio(request, kSensor, false), 1);
  request.yuv[0].crop = {0.25, 0.25, 0.5, 0.5};  // needs the finer ratio, and the RGB branch its divisor
  EXPECT_EQ(ComputeBdsDownsampleRatio(request, kSensor, false), 0);
  EXPECT_TRUE(ValidateBdsConfig(request, kSensor, false).ok());
  request.yuv[0].crop = {0.4, 0.4, 0.2, 0.2};
  EXPECT_FALSE(ValidateBdsConfig(request, kSensor, false).ok());

  kChipRevision = static_cast<ChipRevision>(10);
  EXPECT_EQ(DefaultBdsDownsampleRatio({4000, 3000}), 0);
}

TEST_F(ScalerChainTest, TapsFollowTheCubicKernelWidenedByTheScale) {
  const ScalerCoefficients table =
      ComputeScalerCoefficients({kScalerUnitStep, 2 * kScalerUnitStep, {100, 200}, {100, 100}});
  EXPECT_THAT(std::span(table).subspan(0, 4), ElementsAre(0, 32768, 0, 0));
  EXPECT_THAT(std::span(table).subspan(32, 4), ElementsAre(65536 - 2458, 18842, 18842, 65536 - 2458));
  EXPECT_THAT(std::span(table).subspan(64, 4), ElementsAre(8764, 15241, 8763, 0));
}

TEST_F(ScalerChainTest, EveryProcessedCropCanBeServedAndKeepsItsCentre) {
  for (const bool use_dds_crop : {false, true}) {
    const auto coordinator = MakeCoordinator(use_dds_crop);
    EXPECT_EQ(*coordinator->GetMaxSupportedCropSize(kSensor), (Size{1280, 960}));
    for (int32_t margin = 0; margin < 1600; margin += 37) {
      const Rect asked(margin, margin * 3 / 4, kSensor.width - margin, kSensor.height - margin * 3 / 4);
      const StatusOr<Rect> crop = coordinator->Process(asked, kSensor, {});
      ASSERT_TRUE(crop.ok()) << asked << crop.status();
      EXPECT_TRUE(coordinator->GetAlignment(*crop, kSensor).ok()) << *crop;
      EXPECT_NEAR(crop->left() + crop->right(), kSensor.width, 16);
      EXPECT_NEAR(crop->width(), std::max(asked.width(), 1280), 128);
    }
  }
}

TEST_F(ScalerChainTest, RefusesCropsThatCannotGrow) {
  const auto coordinator = MakeCoordinator(false);
  EXPECT_THAT(coordinator->GetAlignment(Rect(0, 0, 1279, 960), kSensor).status().ToString(),
              HasSubstr("supported maximum crop 1280X960"));
  EXPECT_THAT(coordinator->Process(Rect(0, 0, 400, 300), kSensor, {}).status().ToString(), HasSubstr("outside sensor"));
  EXPECT_FALSE(coordinator->Process(Rect(), kSensor, {}).ok());
}

}  // namespace
}  // namespace rezaz

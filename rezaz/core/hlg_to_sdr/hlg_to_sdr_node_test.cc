#include "rezaz/core/hlg_to_sdr/hlg_to_sdr_node.h"

#include <gmock/gmock.h>

#include "rezaz/controllers/hlg_to_sdr/sw_hlg_to_sdr_controller.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"

namespace rezaz {
namespace {

constexpr Size kSize = {16, 4};

// Four cells of four by four: a grey of 38 %, which is 26 nits, SDR white at 75 %, the brightest that the tone curve
// makes, and a red.
std::shared_ptr<Image> MakeHlgImage() {
  constexpr float kCells[4][3] = {{0.38, 0.5, 0.5}, {0.75, 0.5, 0.5}, {0.895, 0.5, 0.5}, {0.3, 0.46, 0.65}};
  const auto image = OutputAllocator().MakeFinishedImage(*ImageFormat::Make(kSize, HalPixelFormat::YCBCR_P010));
  for (int i = 0; i < 3 * kSize.area(); ++i) {
    const int x = i % 16, y = i / 16 % 4, component = i / 64, step = component == 0 ? 1 : 2;
    SampleOf<uint16_t>(*image, component, x / step, y / step) = std::lround(kCells[x / 4][component] * 1023) << 6;
  }
  return image;
}

TEST(HlgToSdrNode, TheGainMapRestoresWhatTheSdrPictureLacks) {
  const auto allocator = std::make_shared<OutputAllocator>();
  allocator->failing_call = 2;
  const auto node = std::make_shared<HlgToSdrNode>("split", std::make_shared<SwHlgToSdrController>(), allocator, kSize);
  FedNode fed(node);
  for (int i = 0; i < 2; ++i) fed.Put(node->hlg_image(), MakeHlgImage()).Advance();
  ASSERT_EQ(fed.Pattern(node->sdr_image()), "-x");
  EXPECT_TRUE(allocator->buffers.front()->IsSignaled());

  const Image& sdr = *fed.Last<Image>(node->sdr_image());
  const Image& gainmap = *fed.Last<Image>(node->gainmap());
  const auto& metadata = *fed.Last<GainmapMetadata>(node->gainmap_metadata());
  constexpr double kNits[] = {26.2, 203, 507};
  for (int cell = 0; cell < 3; ++cell) {
    const double light = std::pow((SampleOf(sdr, 0, 4 * cell, 0) / 255. + 0.055) / 1.055, 2.4);
    const double boost = std::pow(metadata.max_content_boost, SampleOf(gainmap, 0, cell, 0) / 255.);
    EXPECT_NEAR(203 * ((light + metadata.offset_sdr) * boost - metadata.offset_hdr), kNits[cell], 0.03 * kNits[cell]);
  }
  EXPECT_EQ(SampleOf(gainmap, 0, 0, 0), 0);
  EXPECT_GT(SampleOf(sdr, 2, 7, 0), 160);
  EXPECT_LT(SampleOf(sdr, 1, 7, 0), 128);
}

}  // namespace
}  // namespace rezaz

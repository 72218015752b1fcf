/*
 * Runs RotateNode and MirrorNode on small pictures whose top left quarter is coloured, and samples
 * a few pixels to see where that quarter went. FedNode puts one frame at a time into the input
 * ports, and Advance lets the node work before the output is read. The allocator can be told to
 * fail one call, which shows that a frame with an error yields no output.
 */
#include "rezaz/sw_nodes/geometry/rotate_node.h"

#include <gmock/gmock.h>

#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/sw_nodes/geometry/mirror_node.h"

namespace rezaz {
namespace {

using enum ImageFormat::InterleavedChromaOrder;
using Color = std::array<int, 3>;

// The two chroma values of kMark differ, so a mix-up of Cb and Cr makes a comparison fail.
constexpr Color kGrey = {128, 128, 128}, kMark = {200, 60, 180};

Color ColorAt(const Image& image, Point at) {
  // Chroma has half the resolution: the point (38, 2) reads its chroma at (19, 1).
  return {SampleOf(image, 0, at.x, at.y), SampleOf(image, 1, at.x / 2, at.y / 2),
          SampleOf(image, 2, at.x / 2, at.y / 2)};
}

// Its top left quarter is coloured.
std::shared_ptr<Image> MakeMarkedImage(const ImageFormat& format) {
  const auto image = OutputAllocator().MakeFinishedImage(format);
  for (int component = 0; component < 3; ++component) {
    const auto [width, height] = format.components()[component].size;
    for (int i = 0; i < width * height; ++i) {
      // The quarter is measured in each plane's own size. For 64 x 32 that is 32 x 16 in luma and
      // 16 x 8 in chroma, which cover the same area.
      const int x = i % width, y = i / width;
      SampleOf(*image, component, x, y) = (x < width / 2 && y < height / 2 ? kMark : kGrey)[component];
    }
  }
  return image;
}

TEST(RotateNode, PutsTheMarkedCornerWhereItBelongs) {
  const auto allocator = std::make_shared<OutputAllocator>();
  const auto node = *RotateNode::Make("rotate", {.use_zoom_ratio = true}, allocator);
  FedNode fed(node);
  // In the first case 64 x 32 shrinks to 32 x 16 and turns into 16 x 32, placed at x = 24 to 39.
  // The mark moves to the top right, so x = 38 is marked, 26 is grey and 22 lies in the black bar.
  // The zoom of 2 in the second case counts as 1.
  const struct {
    Size size;
    uint32_t degrees;
    float zoom;
    Point mark, grey;
    std::optional<Point> black;
  } kCases[] = {
      {{64, 32}, 90, 1, {38, 2}, {26, 2}, {{22, 2}}},     {{64, 32}, 180, 2, {62, 30}, {2, 2}},
      {{64, 32}, 270, 1, {26, 30}, {38, 30}, {{40, 30}}}, {{64, 32}, 0, 0.5, {18, 10}, {46, 22}, {{14, 10}}},
      {{32, 64}, 90, 1, {30, 26}, {2, 26}, {{30, 22}}},
  };
  for (const auto order : {kCbCr, kCrCb}) {
    for (const auto& c : kCases) {
      SCOPED_TRACE(testing::Message() << c.size << " by " << c.degrees);
      fed.Put(node->request(), Settings().With(ANDROID_CONTROL_ZOOM_RATIO, c.zoom).Request())
          .Put(node->image_input(), MakeMarkedImage(Yuv420(c.size, order)))
          .Put(node->scaler_request(), ScalerRequest{.rotation = c.degrees})
          .Advance();
      const Image& turned = *fed.Last<Image>(node->image());
      EXPECT_EQ(ColorAt(turned, c.mark), kMark);
      EXPECT_EQ(ColorAt(turned, c.grey), kGrey);
      // Video range black has a luma of 16, full range black 0; both pass.
      if (c.black) EXPECT_LE(ColorAt(turned, *c.black)[0], 16);
    }
  }
}

TEST(RotateNode, PassesOnWhatNeedsNoTurnAndDropsWhatFails) {
  const auto allocator = std::make_shared<OutputAllocator>();
  allocator->failing_call = 1;
  const auto node = *RotateNode::Make("rotate", {.use_zoom_ratio = true}, allocator);
  FedNode fed(node);
  const auto image = MakeMarkedImage(Yuv420({64, 32}));
  // The first frame meets the failing allocation. The second shrinks to nothing, yet still sends a
  // black picture. The third has a senseless ratio that counts as 1, so with no turn the input is
  // passed on.
  for (const auto& [degrees, zoom] : {std::pair(90u, 1.f), {90, 1e-9f}, {0, -1}}) {
    fed.Put(node->request(), Settings().With(ANDROID_CONTROL_ZOOM_RATIO, zoom).Request())
        .Put(node->image_input(), image)
        .Put(node->scaler_request(), ScalerRequest{.rotation = degrees})
        .Advance();
  }
  EXPECT_EQ(fed.Pattern(node->image()), "-xx");
  // The same pointer shows that the image was forwarded and not copied.
  EXPECT_EQ(fed.Last<Image>(node->image()), image.get());
}

TEST(MirrorNode, MirrorsBothChromaOrdersAndDropsWhatFails) {
  const auto allocator = std::make_shared<OutputAllocator>();
  allocator->failing_call = 1;
  const auto node = *MirrorNode::Make("mirror", allocator, /*mirror_enabled=*/true);
  FedNode fed(node);
  fed.Put(node->input(), MakeMarkedImage(Yuv420({64, 32}))).Advance();
  // The frame before fails in the allocator; this one is refused because YV12 keeps its chroma in
  // separate planes.
  fed.Put(node->input(), MakeMarkedImage(*ImageFormat::Make({64, 32}, HalPixelFormat::YV12))).Advance();
  EXPECT_EQ(fed.Pattern(node->output()), "--");
  for (const auto order : {kCbCr, kCrCb}) {
    fed.Put(node->input(), MakeMarkedImage(Yuv420({64, 32}, order))).Advance();
    // Columns 0 to 31 land in 32 to 63, so the mark is now on the right.
    EXPECT_EQ(ColorAt(*fed.Last<Image>(node->output()), {62, 0}), kMark);
    EXPECT_EQ(ColorAt(*fed.Last<Image>(node->output()), {0, 0}), kGrey);
  }
}

}  // namespace
}  // namespace rezaz

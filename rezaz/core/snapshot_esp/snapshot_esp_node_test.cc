/*
 * Runs the still picture node on a tiny image with a single bright sample, and the video
 * controller on its own. The smoothing turns that sample into a patch of known value, so a test
 * can tell from one sample whether a picture was filtered, and how often. The node test makes
 * three runs on one node and then reads the pattern of sent and dropped frames for each output.
 */
#include "rezaz/core/snapshot_esp/snapshot_esp_node.h"

#include <gmock/gmock.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/esp/video_esp_controller.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"

namespace rezaz {
namespace {

constexpr Size kSize = {64, 48};
constexpr int32_t kJpegStream = 9;

// Black but for one sample, which a mean of three by three spreads as 20.
std::shared_ptr<Image> MakeSpeck(Size size) {
  const auto image = OutputAllocator().MakeFinishedImage(Yuv420(size));
  // The mean is 180 / 9 = 20 for columns and rows 9 to 11, and 0 outside them.
  SampleOf(*image, 0, 10, 10) = 180;
  return image;
}

TEST(SnapshotEspNode, EnhancesIntoWhatTheRequestNeeds) {
  const auto allocator = std::make_shared<OutputAllocator>();
  allocator->streams = {{3, Yuv420(kSize)}, {5, Yuv420(kSize)}};
  // The JPEG has the size of the input, so no buffer of its own is allocated for it.
  const SnapshotEspNodeConfig config = {{{3, kSize}, {5, kSize}}, /*has_jpeg_outputs=*/true, kJpegStream, kSize};
  const auto node = std::make_shared<SnapshotEspNode>("esp", allocator, std::make_shared<SnapshotEspController>(),
                                                      config, CameraId());
  FedNode fed(node);
  // Feeds one frame and hands back its picture, so that the caller can compare it with what came
  // out.
  const auto take = [&](absl::flat_hash_set<int32_t> streams, int32_t thumbnail_side) {
    const std::shared_ptr<Image> image = MakeSpeck(kSize);
    fed.Put(node->request(),
            Settings().With(ANDROID_JPEG_THUMBNAIL_SIZE, std::array{thumbnail_side, thumbnail_side}).Request(streams))
        .Put(node->image(), image)
        .Put(node->metadata(), Metadata(CameraId(), Settings().metadata))
        .Advance();
    return image;
  };
  const std::shared_ptr<Image> input = take({3, kJpegStream}, 16);
  EXPECT_EQ(fed.Last<Image>(node->jpeg_image()), input.get());
  EXPECT_EQ(SampleOf(*input, 0, 11, 11), 20);
  // A second pass would find four samples of 20 around this corner and leave 80 / 9, about 9.
  EXPECT_EQ(SampleOf(*fed.Last<Image>(node->yuv(3)), 0, 9, 11), 20) << "smoothed once, not twice";
  EXPECT_EQ(fed.Last<Image>(node->thumbnail())->GetWidth(), 16);

  // A side of 0 asks for no thumbnail, but the JPEG still comes.
  take({kJpegStream}, 0);
  // The next run allocates for stream 3 and then for stream 5, so the second call from here is
  // that of stream 5. Its failure takes the JPEG down too.
  allocator->failing_call = allocator->calls + 2;
  take({3, 5, kJpegStream}, 16);
  // One row for each output and one column for each of the three runs, with x for an image and -
  // for a drop.
  EXPECT_EQ(fed.Pattern(node->jpeg_image()) + fed.Pattern(node->thumbnail()) + fed.Pattern(node->yuv(5)),
            "xx-"
            "x--"
            "---");
  // Holds for the failed run as well, which had a buffer for stream 3 before it gave up.
  for (const auto& buffer : allocator->buffers) EXPECT_TRUE(buffer->IsSignaled());
}

TEST(VideoEspController, EnhancesInPlaceAtTheSizesThatItKnows) {
  VideoEspController controller;
  EXPECT_FALSE(controller.GetContext({3840, 2160}, CameraId()).ok());
  const auto context = *controller.GetContext({1280, 720}, CameraId());
  // Both known sizes share one context, so the picture's own size has to be checked in Process.
  EXPECT_EQ(*controller.GetContext({1920, 1080}, CameraId()), context);
  EXPECT_EQ(context->Process({.image = MakeSpeck(kSize)}).code(), StatusCode::kFailedPrecondition);
  const auto image = MakeSpeck({1280, 720});
  ASSERT_OK(context->Process({.image = image}));
  EXPECT_EQ(SampleOf(*image, 0, 11, 9), 20);
  // Column 12 is two away from the bright sample, just beyond the reach of the filter.
  EXPECT_EQ(SampleOf(*image, 0, 12, 9), 0);
}

}  // namespace
}  // namespace rezaz

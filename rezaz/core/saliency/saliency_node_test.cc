#include "rezaz/core/saliency/saliency_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/controllers/external_3a/external_saliency_controller_proxy.h"
#include "rezaz/controllers/face_detection/test_support/face_image.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/memory/make_image.h"

namespace rezaz {
namespace {

constexpr Size kImageSize = {640, 480};
const NormalizedCrop kFace(0.1875f, 0.25f, 0.125f, 0.4667f);  // of the array
const NormalizedCrop kLeftHalf(0, 0, 0.5f, 1);

struct Device : ThreeADevice {
  Device() {
    AddController<SaliencyController>(std::make_shared<ExternalSaliencyControllerProxy>(
        z3a_coordinator::CreateExternal3aAlgorithms({}, {}).saliency, /*enable_dsp=*/false));
  }
};

std::shared_ptr<Image> MakePortrait(const NormalizedCrop& shown = kLeftHalf) {
  const RectF face = kFace.RelativeTo(shown).ToRectF(kImageSize);
  return MakeFaceImage(kImageSize,
                       FaceBox{static_cast<int>(face.left()), static_cast<int>(face.top()),
                               static_cast<int>(face.width()), static_cast<int>(face.height())},
                       {.crop_region = shown});
}

class SaliencyNodeTest : public testing::TestWithParam<int32_t> {
 protected:
  std::shared_ptr<SaliencyNode> MakeNode() {
    const auto node = *SaliencyNode::Make("saliency", device_, std::make_shared<HeapAllocator>("saliency"),
                                          {.batch_size = GetParam(),
                                           .use_scaler_crop = true,
                                           .use_auto_focus_request = true,
                                           .use_ae_saliency_config = true,
                                           .use_aizoom_saliency_config = true},
                                          device_.camera);
    node->sensor_mode().Set(device_.mode);
    node->scaled_yuv_image_size().Set(kImageSize);
    return node;
  }

  void RunBatch(SaliencyNode& node, FedNode& fed, PowerMode mode = PowerMode::kUndefined,
                const NormalizedCrop& shown = kLeftHalf) {
    for (int i = 0; i < GetParam(); ++i) fed.Put(node.yuv_image(), MakePortrait(shown)).Advance(1, mode);
  }

  Device device_;
};
INSTANTIATE_TEST_SUITE_P(BatchSizes, SaliencyNodeTest, testing::Values(1, 4));

TEST_P(SaliencyNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  ExpectAnswersEveryFrame(node, {Feed(node->yuv_image(), [](int64_t) { return MakePortrait(); }),
                                 Feed(node->af_saliency_config(), [](int64_t) { return SaliencyConfig(); })});
}

TEST_P(SaliencyNodeTest, TellsReadersAndApplicationWhereTheEyeIsDrawnTo) {
  const auto node = MakeNode();
  FedNode fed(node);
  RunBatch(*node, fed, PowerMode::kNormal);
  RunBatch(*node, fed);
  RunBatch(*node, fed, PowerMode::kStandby);
  RunBatch(*node, fed);
  RunBatch(*node, fed, PowerMode::kNormal, NormalizedCrop(0.125f, 0.25f, 0.375f, 0.75f));
  const std::string skipped(GetParam(), '-');
  const std::string answered = "x" + std::string(GetParam() - 1, '-');
  EXPECT_EQ(fed.Pattern(node->saliency_data()), skipped + answered + skipped + skipped + answered);
  EXPECT_EQ(fed.Pattern(node->saliency_metadata()), fed.Pattern(node->saliency_data()));

  std::shared_ptr<SaliencyData> data;
  for (const int batch : {4, 1}) {
    SCOPED_TRACE(batch);
    data = *fed.Sent(node->saliency_data())[batch * GetParam()]->GetSharedPayload<SaliencyData>();
    EXPECT_EQ(Fence::GetStatus(*data), OkStatus());
    ASSERT_EQ(data->GetRegionsOfInterest().size(), 3u);
    const Size array = device_.mode.active_array_size;
    const RectF box = data->GetRegionsOfInterest().front().rect;
    EXPECT_NEAR((box.left() + box.right()) / 2 / array.width, 0.25, 0.01);
    EXPECT_NEAR((box.top() + box.bottom()) / 2 / array.height, 0.5, 0.02);
  }

  const auto metadata =
      (*fed.Sent(node->saliency_metadata())[GetParam()]->GetPayload<SharedMetadataSource>())->GetMetadata();
  const auto mask = metadata->GetEntryData<uint8_t>(rezaz_vendor_tags::kSaliencySegmentationMask);
  ASSERT_EQ(mask.size(), 96u);
  EXPECT_EQ(mask[12 * 4 + 2], 0x0F) << "of the middle row, columns 12 to 19 are on the face";
  EXPECT_EQ(metadata->GetEntryData<uint8_t>(rezaz_vendor_tags::kSaliencyHeatMap).size(), 384u);
  EXPECT_THAT(metadata->GetEntryData<float>(rezaz_vendor_tags::kSaliencyFloats),
              testing::ElementsAreArray(data->summary));
}

// The session is over, so the algorithm refuses.
TEST_P(SaliencyNodeTest, AFailureReleasesTheReaders) {
  const auto node = MakeNode();
  FedNode fed(node);
  RunBatch(*node, fed, PowerMode::kNormal);
  (*device_.GetController<SaliencyController>())->EndSession(device_.camera.GetVorivuCameraHalIdDeprecated());
  RunBatch(*node, fed);
  const auto data = *fed.Sent(node->saliency_data())[GetParam()]->GetSharedPayload<SaliencyData>();
  EXPECT_TRUE(data->IsSignaled());
  EXPECT_FALSE(Fence::GetStatus(*data).ok());
  EXPECT_EQ(fed.Pattern(node->saliency_metadata()), std::string(2 * GetParam(), '-'));
}

}  // namespace
}  // namespace rezaz

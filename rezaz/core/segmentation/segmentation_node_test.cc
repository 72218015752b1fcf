#include "rezaz/core/segmentation/segmentation_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/algo/proto/portrait_segmentation_mask.pb.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/segmentation/segmentation_metadata.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/memory/make_image.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/segmentation/ruz_segmentation_controller.h"

namespace rezaz {
namespace {

constexpr Size kImageSize = {320, 240};

// In pixels of the image; by its chroma alone the segmenter knows a person.
bool IsPerson(int x, int y) {
  const float dx = (x - 100) / 38.0f;
  const float dy = (y - 120) / 53.0f;
  return dx * dx + dy * dy < 1;
}

std::shared_ptr<Image> MakePortrait() {
  auto buffer = std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), kImageSize.area() * 3 / 2,
                                                      BufferCompression::kNone, GetDoneFenceFactory());
  auto image = *MakeYuv420Image(kImageSize, {.crop_region = NormalizedCrop(0, 0, 1, 1)}, std::move(buffer));
  const auto mapped = *Image::MappedImage::Make(*image, BufferAccessMode::kWrite);
  std::fill_n(mapped->GetPointer(0), kImageSize.area(), 100);
  uint8_t* const chroma = mapped->GetPointer(1);
  for (int y = 0; y < kImageSize.height / 2; ++y) {
    for (int x = 0; x < kImageSize.width; ++x)
      chroma[y * kImageSize.width + x] = IsPerson(x, 2 * y) ? (x % 2 == 0 ? 160 : 100) : 128;
  }
  return image;
}

struct Device : ThreeADevice {
  Device() { AddController<SegmentationController>(*RuzSegmentationController::Create()); }
};

class SegmentationNodeTest : public testing::TestWithParam<int32_t> {
 protected:
  std::shared_ptr<SegmentationNode> MakeNode() {
    const auto node = *SegmentationNode::Make(
        "segmentation", device_, allocator_,
        {.use_face_detection = true, .print_masks = true, .window_skip = GetParam()}, device_.camera);
    node->active_array_size().Set({1600, 1200});
    return node;
  }

  // One batch, whose pictures are of the same request.
  static void Run(FedNode& fed, SegmentationNode& node, uint32_t request_id) {
    for (int i = 0; i < GetParam(); ++i) {
      fed.Put(node.request(), MakeRequest(request_id)).Put(node.yuv_image(), MakePortrait());
      fed.Advance(1, PowerMode::kNormal);
    }
  }

  const std::shared_ptr<OutputAllocator> allocator_ = std::make_shared<OutputAllocator>();
  Device device_;
};
INSTANTIATE_TEST_SUITE_P(BatchSizes, SegmentationNodeTest, testing::Values(1, 4));

TEST_P(SegmentationNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t frame) { return MakeRequest(frame); }),
                                 Feed(node->yuv_image(), [](int64_t) { return MakePortrait(); })});
}

TEST_P(SegmentationNodeTest, MarksThePerson) {
  const auto node = MakeNode();
  FedNode fed(node);
  {
    const LogCapture log;
    Run(fed, *node, 0);
    EXPECT_THAT(log.text(), testing::HasSubstr(" 255 255 255 ")) << "the mask is printed when it is filled";
  }

  const Image* const mask = fed.Sent(node->segmentation_mask()).at(0)->GetPayload<Image>().value_or(nullptr);
  ASSERT_NE(mask, nullptr);
  ASSERT_EQ(mask->GetSize(), SegmentationNode::kMaskSize);
  rezaz_api::PortraitSegmentationMask message;
  const auto metadata =
      BuildSegmentationMetadata({.write_portrait_mask = true, .mask = mask}, device_.camera).GetMetadata();
  const auto bytes = metadata->GetEntryData<uint8_t>(rezaz_vendor_tags::kPortraitSegmentationMask);
  ASSERT_TRUE(message.ParseFromArray(bytes.data(), static_cast<int>(bytes.size())));
  ASSERT_EQ(message.mask().size(), SegmentationNode::kMaskSize.area());
  int wrong = 0;
  int marked = 0;
  for (int y = 0; y < 32; ++y) {
    for (int x = 0; x < 32; ++x) {
      const bool is_marked = message.mask()[y * 32 + x] != 0;
      marked += is_marked;
      wrong += is_marked != IsPerson(x * 10 + 5, y * 15 / 2 + 4);
    }
  }
  EXPECT_GT(marked, 60);
  EXPECT_LT(wrong, marked / 5);
}

TEST_P(SegmentationNodeTest, WhatCannotBeMarkedCostsOneMask) {
  const auto node = MakeNode();
  FedNode fed(node);
  Run(fed, *node, 1);
  allocator_->failing_call = allocator_->calls + 1;
  Run(fed, *node, 2);
  Run(fed, *node, 1);  // refused, as it is older
  device_.throttle[ThrottleFeature::kSegmentation] = ThrottleDecision::Bypass();
  Run(fed, *node, 4);
  device_.throttle.clear();
  Run(fed, *node, 5);
  std::vector<StatusCode> outcomes;
  for (size_t i = 0; i < 5; ++i) {
    const auto& mask = fed.Sent(node->segmentation_mask()).at(i * GetParam());
    outcomes.push_back(mask->IsFrameDrop() ? StatusCode::kUnknown : Fence::GetStatus(*mask).code());
  }
  using enum StatusCode;
  EXPECT_THAT(outcomes, testing::ElementsAre(kOk, kUnknown, kInternal, kUnknown, kOk));
}

TEST(RuzSegmentationControllerTest, RefusesFramesThatDoNotAdvanceAndPicturesThatFailed) {
  const auto context = *(*RuzSegmentationController::Create())->CreateContext({1600, 1200});
  const auto portrait = MakePortrait();
  HeapAllocator allocator("masks");
  const auto run = [&](uint32_t request_id, const Image& image) {
    const auto mask = *AllocateImage(allocator, GetSoftwareFenceFactory(), {},
                                     {*ImageFormat::Make({32, 32}, HalPixelFormat::Y8), kAllocHeap}, {"test"});
    const SegmentationInput input = {.request_id = request_id, .yuv_image = &image};
    EXPECT_EQ(context->Process(std::array{input}, std::array{mask}), OkStatus());
    return Fence::GetStatus(*mask);
  };
  EXPECT_EQ(run(7, *portrait), OkStatus());
  EXPECT_EQ(run(7, *portrait).code(), StatusCode::kInternal);
  EXPECT_EQ(run(3, *portrait).code(), StatusCode::kInternal);
  const auto lost = *AllocateImage(allocator, GetSoftwareFenceFactory(), portrait->GetSideband(),
                                   {portrait->format(), kAllocHeap}, {"test"});
  lost->SignalFences(AbortedError("lost"));
  EXPECT_EQ(run(8, *lost).code(), StatusCode::kAborted);
  EXPECT_EQ(run(9, *portrait), OkStatus());
}

}  // namespace
}  // namespace rezaz

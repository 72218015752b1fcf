#include "rezaz/core/segmentation/segmentation_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/algo/proto/portrait_segmentation_mask.pb.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/controllers/face_detection/test_support/face_image.h"
#include "rezaz/core/data_types/face_detect_data_impl.h"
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

constexpr FaceBox kFace = {62, 67, 76, 106};

std::shared_ptr<Image> MakePortrait() {
  return MakeFaceImage(kImageSize, kFace, {.crop_region = NormalizedCrop(0, 0, 1, 1)});
}

// In the array, which has five times as many pixels each way.
std::shared_ptr<rezaz_api::FaceDetectData> FindFace() {
  auto faces = std::make_shared<FaceDetectDataImpl>();
  faces->Complete({.faces = {{.rectangle = RectF(310, 440, 690, 820)}}});
  return faces;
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
      fed.Put(node.face_detection_for_segmentation(), FindFace());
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
  Run(fed, *node, 0);
  {
    const LogCapture log;
    Run(fed, *node, 1);  // knows the faces of the batch before
    EXPECT_THAT(log.text(), testing::HasSubstr(" 255 255 255 ")) << "the mask is printed when it is filled";
  }

  const Image* const mask = fed.Sent(node->segmentation_mask()).at(GetParam())->GetPayload<Image>().value_or(nullptr);
  ASSERT_NE(mask, nullptr);
  ASSERT_EQ(mask->GetSize(), SegmentationNode::kMaskSize);
  rezaz_api::PortraitSegmentationMask message;
  const auto metadata =
      BuildSegmentationMetadata({.write_portrait_mask = true, .mask = mask}, device_.camera).GetMetadata();
  const auto bytes = metadata->GetEntryData<uint8_t>(rezaz_vendor_tags::kPortraitSegmentationMask);
  ASSERT_TRUE(message.ParseFromArray(bytes.data(), static_cast<int>(bytes.size())));
  ASSERT_EQ(message.mask().size(), SegmentationNode::kMaskSize.area());
  const struct {
    const char* place;
    int x, y;
    bool is_marked;
  } cases[] = {{"face", 10, 16, true},
               {"shoulders", 6, 30, true},
               {"left of the head", 1, 12, false},
               {"right of the head", 20, 12, false},
               {"above", 10, 2, false},
               {"far right", 30, 30, false}};
  for (const auto& c : cases) EXPECT_EQ(message.mask()[c.y * 32 + c.x] != 0, c.is_marked) << c.place;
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

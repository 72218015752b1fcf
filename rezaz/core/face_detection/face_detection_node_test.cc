#include "rezaz/core/face_detection/face_detection_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/memory/make_image.h"

namespace rezaz {
namespace {

using rezaz_api::FaceDetectData;

constexpr Size kImageSize = {64, 48};
constexpr RectF kFaceInImage = {16, 12, 32, 24};

// Finds one face, at the same place in every image.
class SteadyDetector : public FaceDetectionController {
 public:
  std::string GetName() const override { return "SteadyDetector"; }
  StatusOr<std::unique_ptr<FaceDetectionContext>> AcquireContext(const FaceDetectionContextOptions&) override {
    return std::make_unique<Context>(*this);
  }
  Size GetExpectedScaledImageSize(Size) const override { return kImageSize; }
  Size GetFdInferenceScaledImageSize() const override { return kImageSize; }

  Status outcome;
  int calls = 0;

 private:
  class Context : public FaceDetectionContext {
   public:
    explicit Context(SteadyDetector& detector) : detector_(detector) {}
    StatusOr<std::shared_ptr<const FaceDetections>> Process(const FaceDetectionContextInput& input) override {
      ++detector_.calls;
      RETURN_IF_ERROR(detector_.outcome);
      return std::make_shared<FaceDetections>(FaceDetections{.faces = {{.id = 1, .rectangle = kFaceInImage}},
                                                             .shutter_notification = input.shutter_notification});
    }
    void ReportDetectorStatistics() override {}

   private:
    SteadyDetector& detector_;
  };
};

struct Device : ThreeADevice {
  Device() { AddController<FaceDetectionController>(detector); }
  const std::shared_ptr<SteadyDetector> detector = std::make_shared<SteadyDetector>();
};

// The image shows the left half of the array.
std::shared_ptr<Image> MakeHalfImage() {
  auto buffer = std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), kImageSize.area() * 3 / 2,
                                                      BufferCompression::kNone, GetDoneFenceFactory());
  return *MakeYuv420Image(kImageSize, {.crop_region = NormalizedCrop(0, 0, 0.5f, 1)}, std::move(buffer));
}

RequestPayload MakeFaceRequest(uint32_t id, std::optional<uint8_t> mode = ANDROID_STATISTICS_FACE_DETECT_MODE_FULL) {
  auto settings = std::make_shared<CameraMetadataImplementation>();
  if (mode) settings->InsertOrUpdateRaw(ANDROID_STATISTICS_FACE_DETECT_MODE, RawValues::Of(std::array{*mode}));
  return MakeRequest(id, std::move(settings));
}

class FaceDetectionNodeTest : public testing::TestWithParam<int32_t> {
 protected:
  std::shared_ptr<FaceDetectionNode> MakeNode(bool produces_fake_results = false) {
    const auto node = *FaceDetectionNode::Make("faces", device_,
                                               {.camera_id = device_.camera,
                                                .batch_size = GetParam(),
                                                .produce_fake_results = produces_fake_results,
                                                .enable_dump_output = true,
                                                .use_ae_frame_data = true});
    node->output_size().Set({1600, 1200});
    node->active_array_size().Set({1600, 1200});
    return node;
  }

  Device device_;
};
INSTANTIATE_TEST_SUITE_P(BatchSizes, FaceDetectionNodeTest, testing::Values(1, 4));

TEST_P(FaceDetectionNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t frame) { return MakeFaceRequest(frame); }),
                                 Feed(node->shutter(), [](int64_t frame) { return MakeShutter(frame * 33'000'000); }),
                                 Feed(node->image(), [](int64_t) { return MakeHalfImage(); }),
                                 Feed(node->ae_frame_data(), [](int64_t) { return AeFrameData(); })});
}

TEST_P(FaceDetectionNodeTest, FakeResultsComeInStandbyToo) {
  const auto node = MakeNode(/*produces_fake_results=*/true);
  FedNode fed(node);
  for (int i = 0; i < GetParam(); ++i) fed.Put(node->request(), MakeFaceRequest(i)).Advance(1, PowerMode::kStandby);
  EXPECT_EQ(fed.Pattern(node->face_detect_data()), std::string(GetParam(), 'x'));
  EXPECT_EQ(device_.detector->calls, 0);
}

TEST_P(FaceDetectionNodeTest, SaysWhatItKnowsWhenItCannotDetect) {
  const auto node = MakeNode();
  FedNode fed(node);
  struct Batch {
    std::optional<uint8_t> mode = ANDROID_STATISTICS_FACE_DETECT_MODE_FULL;
    bool has_image = true;
  };
  const auto run_batch = [&](const Batch& batch, PowerMode power_mode = PowerMode::kUndefined) {
    for (int i = 0; i < GetParam(); ++i) {
      if (batch.has_image) fed.Put(node->image(), MakeHalfImage());
      fed.Put(node->request(), MakeFaceRequest(i, batch.mode))
          .Put(node->shutter(), MakeShutter(1))
          .Advance(1, power_mode);
    }
  };
  const auto last = [&]() -> const FaceDetectData* { return fed.Last<FaceDetectData>(node->face_detect_data()); };

  run_batch({.has_image = false}, PowerMode::kNormal);
  EXPECT_EQ(last(), nullptr) << "nothing is known yet";
  run_batch({});
  const FaceDetectData* const found = last();
  ASSERT_NE(found, nullptr);
  // 16 x 12 pixels of the image are 200 x 300 of the array.
  EXPECT_EQ(found->face_data().at(0).rectangle, RectF(175, 325, 425, 575));
  for (const Batch& batch : {Batch{.has_image = false}, Batch{.mode = std::nullopt}}) {
    run_batch(batch);
    EXPECT_EQ(last(), found) << "the last result serves again";
  }
  EXPECT_EQ(device_.detector->calls, 1);

  device_.detector->outcome = InternalError("broken");
  run_batch({});
  const auto& failed = fed.Sent(node->face_detect_data()).back();
  EXPECT_EQ(Fence::GetStatus(*failed).code(), StatusCode::kInternal);
  run_batch({.has_image = false});
  EXPECT_EQ(last(), found) << "a failure is not remembered";

  device_.throttle[ThrottleFeature::kFaceDetection] = ThrottleDecision::Bypass();
  run_batch({});
  ASSERT_NE(last(), nullptr);
  EXPECT_TRUE(last()->face_data().empty());
  device_.throttle.clear();

  run_batch({}, PowerMode::kStandby);
  EXPECT_EQ(last(), nullptr);
  run_batch({.has_image = false}, PowerMode::kNormal);
  EXPECT_EQ(last(), nullptr) << "what was seen before the standby is stale";
}

}  // namespace
}  // namespace rezaz

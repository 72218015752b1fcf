#include "rezaz/controllers/aizoom/aizoom_controller_impl.h"

#include "rezaz/api/algo/data_types/test_support/fake_face_detect_data.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using rezaz_api::RoiTrackingInitiator;

class AiZoomTest : public testing::Test {
 protected:
  std::unique_ptr<AiZoomContext> MakeContext() { return *controller_.CreateContext({camera_, {2560, 1920}}); }

  // The region that the tracker is told to follow; none when there is nothing to follow.
  std::optional<RectF> Process(AiZoomContext& context, const AiZoomInput& input) {
    std::shared_ptr<RoiTrackingConfig> config;
    EXPECT_OK(context.ProcessFrame(input, config));
    if (config == nullptr) return std::nullopt;
    EXPECT_EQ(config->tracking_request, rezaz_api::RoiTrackingRequest::kStart);
    return config->tracking_roi.at(0).roi;
  }

  static std::shared_ptr<const CameraMetadata> Request(std::vector<int32_t> regions, int32_t tracking_request = 0) {
    auto request = std::make_shared<CameraMetadataImplementation>();
    EXPECT_OK(UpdateMetadata(ANDROID_CONTROL_AF_REGIONS, regions, request.get()));
    EXPECT_OK(UpdateMetadata(rezaz_vendor_tags::kAfRoiTrackingRequest, std::vector{tracking_request}, request.get()));
    return request;
  }

  static auto TrackedFor(RoiTrackingInitiator initiator) {
    auto outputs = std::make_shared<FencedPayload<RoiTrackingOutputs>>();
    auto output = std::make_shared<RoiTrackingOutput>();
    output->results = {{.roi = RectF(0, 0, 10, 10), .initiator = initiator}};
    outputs->payload = std::make_shared<RoiTrackingOutputs>(RoiTrackingOutputs{output});
    outputs->fence.Signal(OkStatus());
    return outputs;
  }

  const CameraCharacteristics tele_ = {.module_spec = {.lens_type = LensType::kTele}};
  const CameraId camera_{&tele_, 4, 4};
  AiZoomControllerImpl controller_;
};

TEST_F(AiZoomTest, FollowsAFaceOrWhatTheApplicationFocusesOn) {
  const auto context = MakeContext();
  const auto other = MakeContext();
  const RectF middle(1248, 928, 1312, 992);
  const auto touched = Request({10, 10, 90, 90, 1});
  EXPECT_EQ(Process(*context, {.request_id = 0, .request_metadata = Request({0, 0, 100, 100, 1000})}), std::nullopt);
  EXPECT_EQ(Process(*context, {.request_id = 1, .request_metadata = touched}), middle);
  EXPECT_EQ(Process(*other, {.request_id = 1, .request_metadata = Request({})}), std::nullopt);
  const RectF box(100, 200, 300, 500);
  const auto faces = std::make_shared<FakeFaceDetectData>();
  faces->face_data().push_back(FakeFaceDetectData::Face(1, box));
  EXPECT_EQ(Process(*other, {.request_id = 2, .request_metadata = touched, .faces = faces}), box);
  // The tracker has a task of its own, or follows what was touched already.
  EXPECT_EQ(Process(*context, {.request_id = 2, .request_metadata = Request({10, 10, 90, 90, 1}, 1)}), std::nullopt);
  EXPECT_EQ(Process(*context, {.request_id = 3,
                               .request_metadata = touched,
                               .roi_tracking_outputs = TrackedFor(RoiTrackingInitiator::kZirAf)}),
            std::nullopt);
  EXPECT_EQ(Process(*context, {.request_id = 4,
                               .request_metadata = touched,
                               .roi_tracking_outputs = TrackedFor(RoiTrackingInitiator::kAiZoom)}),
            middle);
}

TEST_F(AiZoomTest, NeedsToKnowTheArray) {
  EXPECT_THAT(controller_.CreateContext({camera_, {}}), StatusIs(StatusCode::kAborted));
}

}  // namespace
}  // namespace rezaz

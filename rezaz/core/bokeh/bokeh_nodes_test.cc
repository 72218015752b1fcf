#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/bokeh/portrait_blur_node.h"
#include "rezaz/core/bokeh/video_bokeh_node.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/node_utils/test_support/frame_of.h"
#include "rezaz/core/node_utils/test_support/vote_recorder.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

constexpr Size kSize = {128, 96};
constexpr Size kArray = {4000, 3000};
constexpr uint32_t kMain = 2;
constexpr uint32_t kUltraWide = 3;
constexpr int64_t kFrameNs = 33'000'000;

// What the nodes give to the library, and what that answers.
struct Blurs {
  Status outcome;
  std::vector<Rect> crops;
  std::vector<bool> with_second;
};

struct RecordingContext : BokehContext {
  explicit RecordingContext(Blurs& blurs) : blurs(blurs) {}
  Status Process(const BokehContextInput& input, const BokehContextOutput&) override {
    blurs.crops.push_back(input.main.sensor_crop);
    blurs.with_second.push_back(input.second.has_value());
    return blurs.outcome;
  }
  Blurs& blurs;
};

struct Portraits : PortraitBlurController {
  std::string GetName() const override { return "Portraits"; }
  StatusOr<std::unique_ptr<BokehContext>> CreateContext(const BokehCamera&) override {
    return std::make_unique<RecordingContext>(blurs);
  }
  StatusOr<Size> GetSizeForAspectRatio(bool) const override { return kSize; }
  PortraitBlurVoteSettings GetActivationVoteSettings() const override { return {}; }
  Blurs blurs;
};

struct Videos : VideoBokehController {
  std::string GetName() const override { return "Videos"; }
  StatusOr<std::unique_ptr<BokehContext>> CreateContext(const CameraId&, const BokehCamera&, Size) override {
    return std::make_unique<RecordingContext>(blurs);
  }
  StatusOr<Size> GetInputSize(const CameraId&, Size) const override { return kSize; }
  StatusOr<Size> GetDepthMapSize(Size) const override { return kSize; }
  bool IsInputYuvPassThroughEnabled() const override { return false; }
  Blurs blurs;
};

RequestPayload MakeRequestLedBy(uint32_t lead, uint32_t id) {
  MulticamState state;
  state.current_camera_id = kMain;
  state.lead_camera_id = lead;
  auto settings = MakeAutoSettings();
  UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, state.bytes(), settings.get());
  return MakeRequest(id, settings);
}

class BokehNodesTest : public testing::Test {
 protected:
  std::shared_ptr<Image> MakeImage(std::optional<NormalizedCrop> crop = std::nullopt) {
    return *AllocateImage(*allocator_, GetDoneFenceFactory(), {.crop_region = crop},
                          {*ImageFormat::Make(kSize, kBokehImageFormat), kAllocDefault}, {"test"});
  }
  std::shared_ptr<PortraitBlurNode> MakePortraitNode() {
    const PortraitBlurNodeSpec spec = {
        .camera_id = device_.camera, .camera = {.active_array_size = kArray}, .sensor_mode_crop = {0, 0, 4000, 3000}};
    return std::make_shared<PortraitBlurNode>("portrait_blur", portraits_, spec, allocator_);
  }
  std::shared_ptr<VideoBokehNode> MakeVideoNode() {
    const VideoBokehNodeSpec spec = {
        .camera_id = device_.camera, .camera = {.active_array_size = kArray}, .sensor_mode_crop = {0, 0, 4000, 3000}};
    const VideoBokehNode::Controllers controllers = {
        .bokeh = videos_, .multicam = votes_, .throttle = *device_.GetController<PowerThrottleController>()};
    return std::make_shared<VideoBokehNode>("video_bokeh", controllers, spec, ultrawide_, allocator_);
  }

  const std::shared_ptr<OutputAllocator> allocator_ = std::make_shared<OutputAllocator>();
  const std::shared_ptr<Portraits> portraits_ = std::make_shared<Portraits>();
  const std::shared_ptr<Videos> videos_ = std::make_shared<Videos>();
  const std::shared_ptr<VoteRecorder> votes_ = std::make_shared<VoteRecorder>();
  ThreeADevice device_;
  CameraCharacteristics ultrawide_characteristics_;
  const CameraId ultrawide_{&ultrawide_characteristics_, kUltraWide, kUltraWide};
};

TEST_F(BokehNodesTest, EveryPortraitIsAnswered) {
  const auto node = MakePortraitNode();
  ExpectAnswersEveryFrame(
      node, {Feed(node->request(), [](int64_t frame) { return MakeRequestLedBy(kMain, frame); }),
             Feed(node->shutter_notification(), [](int64_t frame) { return MakeShutter((frame + 1) * kFrameNs); }),
             Feed(node->yuv_image_input(), [&](int64_t) { return MakeImage(); })});
}

TEST_F(BokehNodesTest, OnlyTheLeadsPortraitsAreBlurredAndAFailureCostsOneFrame) {
  const auto node = MakePortraitNode();
  FedNode fed(node);
  const auto put = [&](uint32_t lead, std::optional<NormalizedCrop> crop = std::nullopt) {
    fed.Put(node->request(), MakeRequestLedBy(lead, 0)).Put(node->yuv_image_input(), MakeImage(crop)).Advance();
  };
  put(kMain, NormalizedCrop(0.25f, 0, 0.5f, 1));
  put(kUltraWide);
  {
    const LogCapture log(android::base::WARNING);
    portraits_->blurs.outcome = InternalError("broken");
    put(kMain);
    EXPECT_THAT(log.text(), testing::HasSubstr("broken"));
  }
  portraits_->blurs.outcome = OkStatus();
  allocator_->failing_call = allocator_->calls + 2;  // after the test's own
  put(kMain);
  put(kMain);
  EXPECT_EQ(fed.Pattern(node->yuv_image()), "x---x");
  EXPECT_THAT(portraits_->blurs.crops, testing::Each(Rect(1000, 0, 3000, 3000)));  // kept from the first frame
}

TEST_F(BokehNodesTest, TheUltraWideCameraHelpsUntilThePhoneIsTooHot) {
  votes_->votes = {{kUltraWide, ActivationVoteClientId::kVideoBokeh, 99}};  // an earlier session has left it behind
  const auto node = MakeVideoNode();
  ASSERT_EQ(node->Start(/*allow_no_ready_observers=*/true), OkStatus());
  const auto put = [&](uint32_t lead, bool hot) {
    device_.throttle[ThrottleFeature::kVideoBokeh] = hot ? ThrottleDecision::Bypass() : ThrottleDecision::NoThrottle();
    InputFrameMap inputs({0, node->GetInstanceName(), std::string(VideoBokehNode::kProcessGroup)});
    const auto add = [&](const InputProxy& input, auto payload) {
      inputs.frames[input.port()] = {FrameOf(std::make_shared<decltype(payload)>(std::move(payload)))};
    };
    const auto camera = std::make_shared<RoutedCamera>(
        RoutedCamera{.camera_id = ultrawide_, .active_array_size = kArray, .sensor_mode_crop = {0, 0, 10, 10}});
    add(node->request(), MakeRequestLedBy(lead, 0));
    add(node->multicam_yuv_image(), MulticamFrameBundle{FrameOf(MakeImage()), FrameOf(MakeImage())});
    add(node->multicam_data_input(), MulticamFrameBundle{FrameOf(camera), FrameOf(camera)});
    inputs.frames[node->dpm_mode().port()] = {FrameOf(PowerMode::kNormal)};
    EXPECT_EQ(node->ProcessInput(inputs), OkStatus());
    return votes_->votes.size();
  };
  EXPECT_EQ(put(kMain, false), 1u);
  EXPECT_EQ(votes_->votes[0].role, ActivationCameraRole::kFollower);
  EXPECT_EQ(put(kUltraWide, true), 1u);  // another camera's frame decides nothing
  EXPECT_EQ(put(kMain, true), 0u);
  EXPECT_EQ(put(kMain, true), 0u);
  EXPECT_EQ(put(kMain, false), 1u);
  EXPECT_THAT(videos_->blurs.with_second, testing::ElementsAre(true, false, false, true));
  EXPECT_EQ(node->Stop(), OkStatus());
  EXPECT_TRUE(votes_->votes.empty());
}

}  // namespace
}  // namespace rezaz

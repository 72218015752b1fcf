#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/controllers/actuator/test_support/fake_actuator_controller.h"
#include "rezaz/controllers/ois/test_support/fake_ois_controller.h"
#include "rezaz/core/bokeh/portrait_blur_node.h"
#include "rezaz/core/bokeh/video_bokeh_node.h"
#include "rezaz/core/data_types/face_detect_data_impl.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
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

// A lens that never moved.
struct Lens : FakeActuatorController {
  StatusOr<std::shared_ptr<ActuatorReadoutPacket>> QueryPositionSamples(int64_t, int64_t) override {
    auto packet =
        std::make_shared<ActuatorReadoutPacket>(ActuatorReadoutPacket{.fence = std::make_shared<SoftwareFence>()});
    packet->fence->Signal(OkStatus());
    return packet;
  }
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
    return *AllocateImage(*pictures_, GetDoneFenceFactory(), {.crop_region = crop},
                          {*ImageFormat::Make(kSize, kBokehImageFormat), kAllocDefault}, {"test"});
  }
  std::shared_ptr<PortraitBlurNode> MakePortraitNode() {
    const PortraitBlurNodeSpec spec = {
        .camera_id = device_.camera, .camera = {.active_array_size = kArray}, .sensor_mode_crop = {0, 0, 4000, 3000}};
    return std::make_shared<PortraitBlurNode>("portrait_blur", portraits_, spec, allocator_);
  }
  std::shared_ptr<VideoBokehNode> MakeVideoNode(bool with_all_inputs = false) {
    const VideoBokehNodeSpec spec = {.camera_id = device_.camera,
                                     .camera = {.active_array_size = kArray},
                                     .sensor_mode_crop = {0, 0, 4000, 3000},
                                     .has_dual_pd_input = with_all_inputs,
                                     .has_af_input = with_all_inputs,
                                     .has_ois_input = with_all_inputs,
                                     .has_face_detection_input = with_all_inputs};
    const VideoBokehNode::Controllers controllers = {.bokeh = videos_,
                                                     .multicam = votes_,
                                                     .throttle = *device_.GetController<PowerThrottleController>(),
                                                     .actuator = with_all_inputs ? lens_ : nullptr,
                                                     .ois = ois_};
    return std::make_shared<VideoBokehNode>("video_bokeh", controllers, spec, ultrawide_, allocator_);
  }

  const std::shared_ptr<OutputAllocator> pictures_ = std::make_shared<OutputAllocator>();
  const std::shared_ptr<OutputAllocator> allocator_ = std::make_shared<OutputAllocator>();  // of the nodes
  const std::shared_ptr<Portraits> portraits_ = std::make_shared<Portraits>();
  const std::shared_ptr<Videos> videos_ = std::make_shared<Videos>();
  const std::shared_ptr<Lens> lens_ = std::make_shared<Lens>();
  const std::shared_ptr<FakeOisController> ois_ = std::make_shared<FakeOisController>();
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

TEST_F(BokehNodesTest, EveryFrameOfAVideoIsAnswered) {
  const auto node = MakeVideoNode(/*with_all_inputs=*/true);
  const auto make_request = [](int64_t frame) { return MakeRequestLedBy(kMain, frame); };
  const auto make_shutter = [](int64_t frame) { return MakeShutter((frame + 1) * kFrameNs); };
  const auto make_properties = [](int64_t) { return MakeSensorProperties(); };
  const auto make_image = [&](int64_t) { return MakeImage(); };
  const auto make_faces = [](int64_t) -> std::shared_ptr<rezaz_api::FaceDetectData> {
    auto faces = std::make_shared<FaceDetectDataImpl>();
    faces->Complete({});
    return faces;
  };
  ExpectAnswersEveryFrame(
      node,
      {Feed(node->query_request(), make_request), Feed(node->query_sensor_properties(), make_properties),
       Feed(node->query_shutter_notification(), make_shutter), Feed(node->request(), make_request),
       Feed(node->sensor_properties(), make_properties), Feed(node->shutter_notification(), make_shutter),
       Feed(node->pd_raw_buf(), make_image), Feed(node->face_detection(), make_faces),
       Feed(node->ois_sample_packet(), [](int64_t) { return OisSamplePacket::MakeReady({}); }),
       Feed(node->multicam_yuv_image(), make_image),
       Feed(node->multicam_af_data(), [](int64_t) { return AfFrameData(); }),
       Feed(node->multicam_actuator_readout_packet(), [&](int64_t) { return *lens_->QueryPositionSamples(0, 0); }),
       Feed(node->multicam_data_input(), [&](int64_t) { return RoutedCamera{.camera_id = ultrawide_}; })});
  ASSERT_FALSE(videos_->blurs.with_second.empty());
  EXPECT_TRUE(videos_->blurs.with_second.back());
}

TEST_F(BokehNodesTest, WhatTheLensDidWhileTheCameraRestedBelongsToNoFrame) {
  const auto node = MakeVideoNode(/*with_all_inputs=*/true);
  FedNode fed(node);
  for (int64_t frame = 0; frame < 4; ++frame) {
    fed.Put(node->query_request(), MakeRequestLedBy(kMain, frame));
    if (frame != 2) {
      fed.Put(node->query_sensor_properties(), MakeSensorProperties())
          .Put(node->query_shutter_notification(), MakeShutter((frame + 1) * kFrameNs));
    }
    fed.Advance(1, PowerMode::kNormal);
  }
  ASSERT_EQ(ois_->queries.size(), 3u);
  EXPECT_EQ(ois_->queries[1].first, ois_->queries[0].second + 1);
  EXPECT_EQ(ois_->queries[2].first, ois_->queries[0].first + 3 * kFrameNs);
}

TEST_F(BokehNodesTest, OnlyTheLeadsPicturesAreBlurredAndAFailureCostsOneFrame) {
  const auto portrait = MakePortraitNode();
  const auto video = MakeVideoNode();
  struct Row {
    std::shared_ptr<Node> node;
    InputProxy request, image;
    OutputProxy output;
    Blurs& blurs;
  };
  const Row rows[] = {
      {portrait, portrait->request(), portrait->yuv_image_input(), portrait->yuv_image(), portraits_->blurs},
      {video, video->request(), video->multicam_yuv_image(), video->yuv_image(), videos_->blurs}};
  for (const Row& row : rows) {
    SCOPED_TRACE(row.node->GetClassName());
    FedNode fed(row.node);
    const auto put = [&](uint32_t lead, std::optional<NormalizedCrop> crop = std::nullopt) {
      fed.Put(row.request, MakeRequestLedBy(lead, 0)).Put(row.image, MakeImage(crop)).Advance();
    };
    put(kMain, NormalizedCrop(0.25f, 0, 0.5f, 1));
    put(kUltraWide);
    {
      const LogCapture log(android::base::WARNING);
      row.blurs.outcome = InternalError("broken");
      put(kMain);
      EXPECT_THAT(log.text(), testing::HasSubstr("broken"));
    }
    row.blurs.outcome = OkStatus();
    allocator_->failing_call = allocator_->calls + 1;
    put(kMain);
    put(kMain);
    EXPECT_EQ(fed.Pattern(row.output), "x---x");
    EXPECT_THAT(row.blurs.crops, testing::Each(Rect(1000, 0, 3000, 3000)));  // kept from the first frame
  }
}

TEST_F(BokehNodesTest, TheUltraWideCameraHelpsUntilThePhoneIsTooHot) {
  votes_->votes = {{kUltraWide, ActivationVoteClientId::kVideoBokeh, 99}};  // an earlier session has left it behind
  {
    const auto node = MakeVideoNode();
    FedNode fed(node);
    const auto put = [&](uint32_t lead, bool hot) {
      device_.throttle[ThrottleFeature::kVideoBokeh] =
          hot ? ThrottleDecision::Bypass() : ThrottleDecision::NoThrottle();
      fed.Put(node->request(), MakeRequestLedBy(lead, 0))
          .Put(node->multicam_yuv_image(), MakeImage())
          .Put(node->multicam_data_input(), RoutedCamera{.camera_id = ultrawide_})
          .Advance();
      return votes_->votes.size();
    };
    EXPECT_EQ(put(kMain, false), 1u);
    EXPECT_EQ(votes_->votes[0].role, ActivationCameraRole::kFollower);
    EXPECT_EQ(put(kUltraWide, true), 1u);  // another camera's frame decides nothing
    EXPECT_EQ(put(kMain, true), 0u);
    EXPECT_EQ(put(kMain, true), 0u);
    EXPECT_EQ(put(kMain, false), 1u);
    EXPECT_EQ(fed.Pattern(node->yuv_image()), "x-xxx");
    EXPECT_THAT(videos_->blurs.with_second, testing::ElementsAre(true, false, false, true));
  }
  EXPECT_TRUE(votes_->votes.empty());
}

}  // namespace
}  // namespace rezaz

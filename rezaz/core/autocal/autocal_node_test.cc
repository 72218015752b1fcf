#include "rezaz/core/autocal/autocal_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/controllers/actuator/test_support/fake_actuator_controller.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/node_utils/test_support/frame_of.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr uint32_t kTele = 4;
constexpr int64_t kMillisecond = 1'000'000;

struct Recorder : AutocalController {
  struct Context : AutocalContext {
    explicit Context(Recorder& recorder) : recorder(recorder) {}
    void Process(const AutocalInputData& input, std::string*) override { recorder.inputs.push_back(input); }
    Recorder& recorder;
  };
  std::string GetName() const override { return "Recorder"; }
  StatusOr<std::unique_ptr<AutocalContext>> AcquireContext(const AutocalContextOptions&) override {
    return std::make_unique<Context>(*this);
  }
  std::vector<AutocalInputData> inputs;
};

// Moves by one code for each ms.
struct MovingLens : FakeActuatorController {
  std::vector<TargetPositionRecord> GetRecentSetFocusRecords(int64_t, int32_t) override {
    return {{.applied_time_ns = 100 * kMillisecond, .target_position = 0.1F}};
  }
  StatusOr<std::vector<TargetPositionRecord>> GetSetFocusRecords(int64_t start, int64_t end) override {
    if (broken) return UnavailableError("broken");
    intervals.emplace_back(start, end);
    return std::vector{TargetPositionRecord{end, 0.2F}, TargetPositionRecord{end, -1}};
  }
  StatusOr<RawFocusTarget> ConvertFocusRequest(const FocusRequest& request) override {
    if (request.position < 0) return InvalidArgumentError("no such position");
    return RawFocusTarget{.code = static_cast<int32_t>(std::lround(request.position * 1000))};
  }
  std::vector<std::pair<int64_t, int64_t>> intervals;
  bool broken = false;
};

RequestPayload MakeRequestOf(uint32_t lead, uint32_t cameras, uint32_t id) {
  MulticamState state;
  state.lead_camera_id = lead;
  state.num_active_cameras = cameras;
  state.num_followers = cameras - 1;
  if (cameras > 1) state.followers[0].camera_id = kTele;
  auto settings = MakeAutoSettings();
  UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, state.bytes(), settings.get());
  return MakeRequest(id, settings);
}

class AutocalNodeTest : public testing::Test {
 protected:
  AutocalNodeTest() {
    device_.AddController<ActuatorController>(lens_, device_.camera);
    tele_characteristics_.module_spec.lens_type = LensType::kTele;
  }

  std::shared_ptr<AutocalNode> MakeNode(bool multicam) {
    const AutocalNodeSpec spec = {.camera_id = device_.camera,
                                  .use_ois = true,
                                  .use_af = true,
                                  .skew_band_numerator = 1,
                                  .skew_band_denominator = 4,
                                  .multicam = multicam};
    auto node = std::make_shared<AutocalNode>("autocal", device_, recorder_, spec);
    if (multicam) node->SetCameraSpecs({spec, {.camera_id = tele_, .multicam = true}});
    EXPECT_EQ(node->OnGraphFinalize(), OkStatus());
    return node;
  }

  std::shared_ptr<Image> MakeImage(std::optional<NormalizedCrop> crop = std::nullopt) {
    return *AllocateImage(*heap_, GetDoneFenceFactory(), {.crop_region = crop},
                          {*ImageFormat::Make({64, 48}, HalPixelFormat::YCBCR_420_888), kAllocHeap}, {"test"});
  }
  static std::shared_ptr<SensorProperties> MakeProperties() {
    auto properties = MakeSensorProperties(Milliseconds(4));
    properties->rolling_shutter_skew = Milliseconds(10);
    properties->temperature = 31.9F;
    return properties;
  }
  static std::shared_ptr<AfFrameData> MakeAfData() {
    auto metadata = std::make_shared<CameraMetadataImplementation>();
    UpdateMetadataOrDie(ANDROID_LENS_FOCUS_DISTANCE, 2.5F, metadata.get());
    UpdateMetadataOrDie(rezaz_vendor_tags::kObjectDistanceRange, std::vector<float>{1, 2, 3}, metadata.get());
    UpdateMetadataOrDie(rezaz_vendor_tags::kTofTargetDistance, std::vector<float>{1, 2}, metadata.get());
    return std::make_shared<AfFrameData>(metadata);
  }
  static std::shared_ptr<OisSamplePacket> MakeOisSamples() { return OisSamplePacket::MakeReady({{.dac = {3, 4}}}); }

  const std::shared_ptr<HeapAllocator> heap_ = std::make_shared<HeapAllocator>("heap");
  ThreeADevice device_;
  CameraCharacteristics tele_characteristics_;
  const CameraId tele_{&tele_characteristics_, kTele, kTele};
  const std::shared_ptr<Recorder> recorder_ = std::make_shared<Recorder>();
  const std::shared_ptr<MovingLens> lens_ = std::make_shared<MovingLens>();
};

TEST_F(AutocalNodeTest, WorksAgainAfterDropsStandbyAndFlush) {
  const auto node = MakeNode(false);
  ExpectAnswersEveryFrame(
      node, {Feed(node->request(), [](int64_t frame) { return MakeRequest(frame); }),
             Feed(node->yuv_image(), [&](int64_t) { return MakeImage(); }),
             Feed(node->ois(), [](int64_t) { return MakeOisSamples(); }),
             Feed(node->af(), [](int64_t) { return MakeAfData(); }),
             Feed(node->sensor_properties(), [](int64_t) { return MakeProperties(); }),
             Feed(node->shutter_notification(), [](int64_t frame) { return MakeShutter((frame + 9) * 33'000'000); })});
}

TEST_F(AutocalNodeTest, GathersWhatIsKnownOfAFrameAndWhereItsLensWas) {
  const auto node = MakeNode(false);
  FedNode fed(node);
  int64_t start_of_exposure = 0;
  const auto put = [&](uint32_t id, int64_t start_of_frame_ms) {
    const auto shutter = MakeShutter(start_of_frame_ms * kMillisecond, Milliseconds(4));
    start_of_exposure = *shutter->GetStartOfExposureTimestamp() - shutter->GetOptionalTimeOrZero();
    fed.Put(node->request(), MakeRequest(id))
        .Put(node->yuv_image(), MakeImage(NormalizedCrop(0.5F, 0.5F, -0.25F, 0.25F)))
        .Put(node->ois(), MakeOisSamples())
        .Put(node->af(), MakeAfData())
        .Put(node->sensor_properties(), MakeProperties())
        .Put(node->shutter_notification(), shutter)
        .Advance();
  };
  put(7, 150);
  ASSERT_THAT(recorder_->inputs, SizeIs(1));
  const AutocalInputData& first = recorder_->inputs.front();
  EXPECT_EQ(first.framework_request_id, 7u);
  EXPECT_EQ(first.camera_id, ThreeADevice::kCameraId);
  EXPECT_EQ(first.crop, NormalizedCrop(0.25F, 0.5F, 0.25F, 0.25F));
  EXPECT_EQ(first.focus_distance, 2.5F);
  EXPECT_EQ(first.object_distance_range, (std::array<float, 3>{1, 2, 3}));
  EXPECT_FALSE(first.tof_target_distance);  // too short
  EXPECT_EQ(first.sensor_temperature, 31);
  EXPECT_EQ(first.ois_samples->samples()[0].dac.x, 3);
  EXPECT_THAT(first.raw_lens_positions, ElementsAre(100));

  // The middle quarter of the rows at the middle of their exposure, and all since the last position.
  put(8, 200);
  const int64_t end = start_of_exposure + 8'250'000;
  EXPECT_THAT(lens_->intervals, ElementsAre(std::pair(100 * kMillisecond + 1, end)));
  EXPECT_THAT(recorder_->inputs.back().raw_lens_positions, ElementsAre(200));
  put(9, 250);
  EXPECT_EQ(lens_->intervals.back().first, end + 1);

  lens_->broken = true;
  put(10, 300);
  EXPECT_THAT(recorder_->inputs, SizeIs(3));
  lens_->broken = false;
  fed.Put(node->request(), MakeRequest(11)).Advance();  // the controller must know of incomplete frames
  EXPECT_EQ(recorder_->inputs.back().framework_request_id, 11u);
  EXPECT_EQ(recorder_->inputs.back().yuv_image, nullptr);
}

TEST_F(AutocalNodeTest, TheLeadsNodeBringsTheFollowersFrame) {
  const auto node = MakeNode(true);
  ASSERT_EQ(node->Start(/*allow_no_ready_observers=*/true), OkStatus());
  const auto put = [&](uint32_t lead, uint32_t cameras, bool with_ois = true) {
    const std::string group = node->GetPortGroups().begin()->first;
    InputFrameMap inputs({0, node->GetInstanceName(), group});
    const auto add = [&](const InputProxy& input, auto payload) {
      inputs.frames[input.port()] = {FrameOf(std::make_shared<decltype(payload)>(std::move(payload)))};
    };
    const auto image = FrameOf(MakeImage());
    add(node->request(), MakeRequestOf(lead, cameras, 5));
    add(node->yuv_image(), MulticamFrameBundle{image, FrameOf(MakeImage(NormalizedCrop(0, 0, 1, 0.5F)))});
    add(node->af(), MulticamFrameBundle{FrameOf(MakeAfData())});
    add(node->ois(), with_ois ? MulticamFrameBundle{FrameOf(MakeOisSamples())} : MulticamFrameBundle());
    add(node->sensor_properties(), MulticamFrameBundle{FrameOf(MakeProperties())});
    add(node->shutter_notification(), MulticamFrameBundle{FrameOf(MakeShutter(150 * kMillisecond))});
    EXPECT_EQ(node->ProcessInput(inputs), OkStatus());
  };
  put(kTele, 2);
  put(ThreeADevice::kCameraId, 1);
  put(ThreeADevice::kCameraId, 2, /*with_ois=*/false);
  EXPECT_THAT(recorder_->inputs, IsEmpty());
  put(ThreeADevice::kCameraId, 2);
  ASSERT_THAT(recorder_->inputs, SizeIs(1));
  const AutocalInputData& lead = recorder_->inputs.front();
  EXPECT_EQ(lead.camera_id, ThreeADevice::kCameraId);
  EXPECT_NE(lead.ois_samples, nullptr);
  EXPECT_THAT(lead.raw_lens_positions, ElementsAre(100)) << "not taken by the frame without samples of the stabiliser";
  ASSERT_NE(lead.follower, nullptr);
  EXPECT_EQ(lead.follower->camera_id, kTele);
  EXPECT_EQ(lead.follower->crop, NormalizedCrop(0, 0, 1, 0.5F));
  EXPECT_EQ(node->Stop(), OkStatus());
}

}  // namespace
}  // namespace rezaz

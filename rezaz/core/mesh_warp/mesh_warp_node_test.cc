// The node over the real controller and the simulated engines.
#include "rezaz/core/mesh_warp/mesh_warp_node.h"

#include <cerrno>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/power_throttle/generic_power_throttle_controller.h"
#include "rezaz/core/mesh_warp/generate_test_mesh_node.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/mesh_warp/ruz_mesh_warp_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/common_gdc_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"

namespace rezaz {
namespace {

constexpr Size kSize{320, 240};
constexpr char kTimeoutScale[] = "vendor.camera.sim.timeout_scale";

class MeshWarpNodeTest : public testing::Test, public BackEndRig {
 protected:
  MeshWarpNodeTest() {
    std::vector<std::shared_ptr<CommonGdcDriver>> drivers;
    for (const char* const name : {"gdc0", "gdc1"}) {
      drivers.push_back(std::make_shared<CommonGdcDriver>(OpenClientWithEventThread(name), dpm(),
                                                          ChipRevision::kRuzProA0, drivers.size()));
    }
    const auto links = std::make_shared<RuzStreamInterfaceController>(
        std::make_unique<VotfDriver>(OpenClient("votf"), ChipRevision::kRuzProA0),
        std::make_shared<SlcDriver>(OpenClient("slc")), std::vector<LinkableBlock>(), ChipRevision::kRuzProA0);
    device_.AddController<MeshWarpController>(
        std::make_shared<RuzMeshWarpController>(drivers, links, std::make_shared<GenericPowerThrottleController>()));
  }

  void MakeNode() {
    node_ = *MeshWarpNode::Make("video_mesh_warp", device_, memory_, spec_);
    node_->max_fps().Set(30);
    node_->input_size().Set(kSize);
  }

  RequestPayload Request() const {
    const auto settings = std::make_shared<CameraMetadataImplementation>();
    EXPECT_OK(UpdateMetadata(rezaz_vendor_tags::kMirrorType, static_cast<uint8_t>(mirror_), settings.get()));
    return RequestPayload(std::make_shared<GraphRequestParam>(GraphRequestParam{.request_settings = settings}));
  }

  // Null for a drop or a failure.
  std::shared_ptr<Image> Warp(FedNode& fed) {
    fed.Put(node_->request(), Request()).Put(node_->image_input(), input_).Put(node_->warp_mesh(), mesh_);
    if (spec_.result_roi_enabled) fed.Put(node_->result_roi_input(), PixelCropRect(1, 2, 30, 40));
    fed.Put(node_->scaler_request(), plan_).Advance(1, PowerMode::kNormal);
    const auto image = fed.Sent(node_->image()).back()->GetSharedPayload<Image>().value_or(nullptr);
    return image != nullptr && WaitFor(image).ok() ? image : nullptr;
  }

  // Where the output's pixel comes from.
  static Point SourceOf(const std::shared_ptr<Image>& image, int x, int y) {
    const Yuv color = YuvReader(*image).At(x, y);
    return {2 * color.u, color.y};
  }

  const platform::ScopedProperty patience_{kTimeoutScale, "500"};
  const std::shared_ptr<QmisClient> memory_ = OpenClient("top");
  DeviceContext device_;
  MeshWarpNodeSpec spec_ = {.camera = {nullptr, 0, 0}};
  std::shared_ptr<MeshWarpNode> node_;

  const std::shared_ptr<Image> input_ = PaintYuv(kSize, [](int x, int y) { return Yuv{y, x / 2, 128}; });
  std::shared_ptr<WarpMesh> mesh_ = std::make_shared<WarpMesh>(Size{2, 2}, std::vector<float>(8));
  ScalerRequest plan_ = {.requested_outputs = {ScalerOutputSpec()}};
  MirrorType mirror_ = MirrorType::kNoMirror;
};

MATCHER_P2(IsAbout, x, y, "") {
  *result_listener << arg.x << ", " << arg.y;
  return std::abs(arg.x - x) <= 2 && std::abs(arg.y - y) <= 2;
}

TEST_F(MeshWarpNodeTest, ThePictureFollowsAMeshOfAnySizeAndIsTurnedAndMirrored) {
  const platform::ScopedProperty by_mesh("vendor.camera.debug.mirror_stream.hw_acceleration_enabled", "false");
  spec_.mirror_enabled = true;
  MakeNode();
  FedNode fed(node_);
  plan_.rotation = 180;
  EXPECT_THAT(SourceOf(Warp(fed), 100, 60), IsAbout(220, 180));
  plan_.rotation = 0;
  mirror_ = MirrorType::kMirrorAlongHeight;
  EXPECT_THAT(SourceOf(Warp(fed), 100, 60), IsAbout(220, 60));
  mirror_ = MirrorType::kNoMirror;
  mesh_ = std::make_shared<WarpMesh>(Size{2, 2}, std::vector<float>{0, -4096, 0, -4096, 512, 512, 512, 512});
  EXPECT_THAT(SourceOf(Warp(fed), 100, 60), IsAbout(50, 80));

  mesh_ = std::make_shared<WarpMesh>(Size{1, 1}, std::vector<float>(2));
  EXPECT_EQ(Warp(fed), nullptr);
}

TEST_F(MeshWarpNodeTest, CropsToTheRequestButNeverBelowWhatTheEngineTakes) {
  spec_.roi_crop_enabled = spec_.result_roi_enabled = spec_.dump_options.proto = true;
  MakeNode();
  FedNode fed(node_);
  plan_.crop = {0.25, 0.5, 0.5, 0.5};
  const auto half = Warp(fed);
  ASSERT_NE(half, nullptr);
  EXPECT_EQ(half->GetSize(), (Size{160, 120}));
  EXPECT_THAT(SourceOf(half, 0, 0), IsAbout(80, 120));
  EXPECT_EQ(half->GetSideband().crop_region, plan_.crop);
  EXPECT_TRUE(half->GetSideband().warp_crop_applied);
  EXPECT_EQ(fed.Last<ScalerCrop>(node_->result_roi_output())->region(), Rect(1, 2, 30, 40));
  const auto dump = fed.Last<CamDataDump>(node_->dump_data());
  ASSERT_EQ(dump->metadata.size(), 1);
  const auto& record = *GetCamDataDumpMetadataProto<zeruzeve::ZweWarpSetting>(dump->metadata[0].get());
  EXPECT_EQ(record.output_crop().left(), 80);
  EXPECT_EQ(record.output_crop().top(), 120);
  EXPECT_EQ(record.output_resolution().width(), 160);
  EXPECT_EQ(record.port_connection_info().node_type(), zeruzeve::NODE_VIDEO);

  plan_.crop = {0.875, 0, 0.125, 0.125};  // 40 x 30, in a corner
  const auto least = Warp(fed);
  ASSERT_NE(least, nullptr);
  EXPECT_EQ(least->GetSize(), (Size{128, 96}));
  EXPECT_THAT(SourceOf(least, 0, 0), IsAbout(192, 0));
  EXPECT_FALSE(least->GetSideband().warp_crop_applied);

  plan_.requested_outputs = {std::nullopt};
  EXPECT_EQ(Warp(fed), nullptr);
}

TEST_F(MeshWarpNodeTest, AFaultOfAnEngineOrTheAllocatorCostsOneFrame) {
  MakeNode();
  FedNode fed(node_);
  for (const auto& [device, command] :
       {std::pair("gdc0", QMIS_CMD_ID_REGISTER_IO), {"top", QMIS_CMD_ID_BUFFER_ALLOCATE}}) {
    machine().FailCommand(device, command, -EIO);
    EXPECT_EQ(Warp(fed), nullptr) << device;
  }
  {
    for (int k = 0; k < 3; ++k) ASSERT_NE(Warp(fed), nullptr);
    const platform::ScopedProperty impatient(kTimeoutScale, "1");
    for (const char* const engine : {"gdc0", "gdc1"}) machine().HoldEvent(engine, /*code=*/1);
    EXPECT_EQ(Warp(fed), nullptr);
    EXPECT_THAT(Fence::GetStatus(*fed.Sent(node_->image()).back()), StatusIs(StatusCode::kDeadlineExceeded));
  }
  for (const char* const engine : {"gdc0", "gdc1"}) machine().HoldEvent(engine, /*code=*/1, /*times=*/0);
  for (int k = 0; k < 3; ++k) EXPECT_NE(Warp(fed), nullptr);
}

TEST_F(MeshWarpNodeTest, ARefusedReleaseIsLoggedAndLeavesTheEnginesFree) {
  const LogCapture log;
  MakeNode();
  {
    FedNode fed(node_);
    ASSERT_NE(Warp(fed), nullptr);
    machine().FailCommand("dpm", QMIS_CMD_ID_UPDATE_QOS, -EIO);
  }
  node_.reset();
  EXPECT_THAT(log.text(), testing::HasSubstr("Failed to release a context of ruz-common-gdc"));
  for (const char* const engine : {"gdc0", "gdc1"}) EXPECT_FALSE(IsPowered(engine)) << engine;
  MakeNode();
  FedNode next(node_);
  EXPECT_NE(Warp(next), nullptr);
}

TEST_F(MeshWarpNodeTest, ADroppedTriggerStillGetsATestMesh) {
  ASSERT_OK_AND_ASSIGN(const auto node, GenerateTestMeshNode::Make(device_, "test_mesh"));
  FedNode fed(node);
  fed.Advance();
  EXPECT_EQ(fed.Last<WarpMesh>(node->test_mesh())->mesh(), std::vector<float>(2 * 33 * 33));
  EXPECT_FALSE(GenerateTestMeshNode::Make(DeviceContext(), "test_mesh").ok());
}

TEST_F(MeshWarpNodeTest, AnswersEveryFrame) {
  spec_.dump_options.yuv = true;
  MakeNode();
  ExpectAnswersEveryFrame(
      node_,
      {Feed(node_->request(), [&](int64_t) { return Request(); }),
       Feed(node_->image_input(), [&](int64_t) { return PaintYuv(kSize, [](int, int) { return Yuv(); }); }),
       Feed(node_->warp_mesh(), [&](int64_t) { return mesh_; }),
       Feed(node_->scaler_request(), [&](int64_t) { return plan_; })},
      [] { imaging_driver::WaitUntilIdle(); });
}

}  // namespace
}  // namespace rezaz

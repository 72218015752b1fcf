// The nodes over the chip's controllers and the simulated capture-pipeline library.
#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/algorithms/z3a/algo_records.h"
#include "platform/android/utils.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/data_types/feature_dump_metadata.h"
#include "rezaz/core/ltm/local_tone_mapping_node.h"
#include "rezaz/core/ltm/local_tone_mapping_post_processing_node.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/ruz_adaptive_lens_shading_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/ruz_local_tone_mapping_controller.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"
#include "rezaz_iq/ruz/controllers/test_support/tinted_stats.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"

namespace rezaz {
namespace {

using Data = LocalToneMappingDataV1;

// Fills both parts, since the node looks for each of them: the last test takes one away at a time
// and expects a drop. Each call makes new objects, so a test may change its own without touching
// another frame's.
std::shared_ptr<AeFrameData> MakeAe() {
  auto ae = std::make_shared<AeFrameData>();
  ae->zova = std::make_shared<ZovaAeOutput>();
  ae->algo_result = std::make_shared<AlgoResult>();
  return ae;
}

AppliedGainSet MakeGains() {
  return AppliedGainSet(ExposureSetBase<float>(rezaz_api::ExposureMode::kSingleExposure, {1}));
}

// Reads the first half float of the grid and gives 0 for missing data, so that a dropped output
// shows up as a failed comparison with 1 or 1.25 instead of a crash.
float FirstSlope(const Data* data) {
  return data != nullptr ? static_cast<float>(*static_cast<const android::half*>(data->grid().GetData())) : 0;
}

// Puts both controllers on a simulated device, where the nodes find them through their Make. The
// tone mapping controller is built from the motion sensor controller of the device, so the device
// has to hold one before the constructor's body runs.
class LtmNodesTest : public testing::Test {
 protected:
  LtmNodesTest() {
    device_.AddController<LocalToneMappingV1Controller>(std::make_shared<RuzLocalToneMappingController>(
        files_.MakeController(), *device_.GetController<MotionSensorController>(), nullptr));
    device_.AddController<LocalToneMappingPostProcessingV1Controller>(
        std::make_shared<RuzAdaptiveLensShadingController>());
  }

  // Takes the value out of the result without a check, so it suits configurations that are
  // expected to work.
  std::shared_ptr<LocalToneMappingNode> MakeNode(const LocalToneMappingNodeConfig& config) {
    return *LocalToneMappingNode::Make("ltm", device_, device_.camera, GraphConfiguration(), allocator_, config);
  }

  // Signalled here because no producer in the test will do it later: whoever waits for the
  // picture's fence would otherwise wait in vain.
  std::shared_ptr<Image> MakeBlackThumbnail() {
    const ImageFormat format = *ImageFormat::Make({256, 192}, HalPixelFormat::RGB_PLANAR_16);
    auto image = *AllocateImage(*allocator_, {}, AllocationSpec(format, kAllocHeap), {"test"});
    image->Signal(OkStatus());
    return image;
  }

  // Puts one complete set of inputs but leaves the advance to the caller, who chooses the power
  // mode there. The default argument is evaluated at each call, so frames do not share exposure
  // data.
  FedNode& PutFrame(FedNode& fed, LocalToneMappingNode& node, std::shared_ptr<const CameraMetadata> settings,
                    std::shared_ptr<AeFrameData> ae = MakeAe()) {
    return fed.Put(node.request(), MakeRequest(0, std::move(settings)))
        .Put(node.ae_data(), std::move(ae))
        .Put(node.scaled_image(), MakeBlackThumbnail())
        .Put(node.sensor_properties(), MakeSensorProperties())
        .Put(node.post_sensor_gain_set(), MakeGains());
  }

  const TuningFiles files_;
  ThreeADevice device_;
  const std::shared_ptr<Allocator> allocator_ = std::make_shared<HeapAllocator>("test");
};

// Batches of 1 and 4 go through the same feeds, which number the requests and make the other
// inputs anew for each frame. Dumps are enabled so that the dump path runs as well.
TEST_F(LtmNodesTest, BothAnswerEveryFrameOfEveryBatch) {
  for (const int32_t batch_size : {1, 4}) {
    const auto node = MakeNode({.batch_size = batch_size, .enable_dump = true});
    ExpectAnswersEveryFrame(node, {
                                      Feed(node->request(), [](int64_t number) { return MakeRequest(number); }),
                                      Feed(node->ae_data(), [](int64_t) { return MakeAe(); }),
                                      Feed(node->scaled_image(), [this](int64_t) { return MakeBlackThumbnail(); }),
                                      Feed(node->sensor_properties(), [](int64_t) { return MakeSensorProperties(); }),
                                      Feed(node->post_sensor_gain_set(), [](int64_t) { return MakeGains(); }),
                                  });
    const auto post_processing = *LocalToneMappingPostProcessingNode::Make(
        "post_ltm", device_, allocator_, {.batch_size = batch_size, .enable_dump = true});
    ExpectAnswersEveryFrame(
        post_processing,
        {
            Feed(post_processing->request(), [](int64_t number) { return MakeRequest(number); }),
            Feed(post_processing->grid_input(),
                 [](int64_t) { return std::shared_ptr<Data>(*HeapAllocateLocalToneMappingDataV1()); }),
            Feed(post_processing->lsc_stats(),
                 [](int64_t) -> std::shared_ptr<LscStats> { return std::make_shared<TintedStats>(0.1f); }),
            Feed(post_processing->factored_lsc_residual(),
                 [](int64_t) {
                   // The vector has to match the grid: 16 * 12 = 192 values.
                   return std::make_shared<FactoredLscResidual>(Size{16, 12}, true, std::vector<float>(192, 1));
                 }),
            Feed(post_processing->white_balance_config(), [](int64_t) { return WhiteBalanceConfig(); }),
            Feed(post_processing->ae_data(), [](int64_t) { return MakeAe(); }),
        });
  }
}

// Tells the outcomes apart by the first slope: 1.25 where the controller has toned the picture, 1
// where the identity went out. One node serves all the frames, so their order matters to the
// pattern checked further down.
TEST_F(LtmNodesTest, TonesStayWhereTheRequestOrTheHeatWantsIt) {
  const auto node = MakeNode({.enable_dump = true});
  FedNode fed(node);
  const auto with_curve = MakeAutoSettings();
  ASSERT_TRUE(
      UpdateMetadata(ANDROID_TONEMAP_MODE, uint8_t{ANDROID_TONEMAP_MODE_CONTRAST_CURVE}, with_curve.get()).ok());

  PutFrame(fed, *node, MakeAutoSettings()).Advance();
  EXPECT_EQ(FirstSlope(fed.Last<Data>(node->local_tone_mapping())), 1.25);
  const CamDataDump& dump = *fed.Last<CamDataDump>(node->dump_data());
  EXPECT_EQ(dump.metadata.at(0)->dump_type, 0x100u);
  EXPECT_EQ(dump.tuning_records.back().name, LtmControllerOutputMetadata::kName);

  // The request brings a contrast curve of its own, so the node must answer with the identity and
  // not with a drop.
  PutFrame(fed, *node, with_curve).Advance();
  EXPECT_EQ(FirstSlope(fed.Last<Data>(node->local_tone_mapping())), 1);
  // The settings are automatic again, so the bypass alone can be the reason for the slope of 1.
  device_.throttle[ThrottleFeature::kLocalToneMapping] = ThrottleDecision::Bypass();
  PutFrame(fed, *node, MakeAutoSettings()).Advance();
  EXPECT_EQ(FirstSlope(fed.Last<Data>(node->local_tone_mapping())), 1);

  // The throttle is lifted first, so that standby is the one thing that can hold the fourth frame
  // back: three answers, then a drop.
  device_.throttle.clear();
  PutFrame(fed, *node, MakeAutoSettings()).Advance(1, PowerMode::kStandby);
  EXPECT_EQ(fed.Pattern(node->local_tone_mapping()), "xxx-");
  PutFrame(fed, *node, MakeAutoSettings()).Advance(1, PowerMode::kNormal);
  EXPECT_EQ(FirstSlope(fed.Last<Data>(node->local_tone_mapping())), 1.25);
}

// The node has to bear a rest before it has toned anything. The first frame gets a request alone
// and the second nothing, and both are drops; the complete frame in normal mode is answered.
TEST_F(LtmNodesTest, ACameraMayBeginWithARest) {
  const auto node = MakeNode({});
  FedNode fed(node);
  fed.Put(node->request(), MakeRequest(0, MakeAutoSettings())).Advance(1, PowerMode::kStandby);
  fed.Advance();
  PutFrame(fed, *node, MakeAutoSettings()).Advance(1, PowerMode::kNormal);
  EXPECT_EQ(fed.Pattern(node->local_tone_mapping()), "--x");
}

// Refuses the next power mode.
struct StubbornTones : LocalToneMappingV1Controller {
  struct Context : LocalToneMappingContext {
    StatusOr<std::shared_ptr<Data>> Process(Allocator&, const LocalToneMappingControllerInput&, CamDataDump*) override {
      return std::shared_ptr<Data>(*HeapAllocateLocalToneMappingDataV1());
    }
    // Gives the error once: the exchange leaves OkStatus behind, so later changes of the power
    // mode succeed.
    Status UpdatePowerMode(PowerMode) override { return std::exchange(outcome, OkStatus()); }
    Status outcome = InternalError("injected");
  };
  std::string GetName() const override { return "StubbornTones"; }
  StatusOr<std::shared_ptr<LocalToneMappingContext>> CreateContext() override { return std::make_shared<Context>(); }
  Size GetScaledImageSize() const override { return {}; }
};

// Each fault is followed by a healthy frame that the same node must answer, which shows that no
// fault leaves a lasting mark.
TEST_F(LtmNodesTest, WhatGoesWrongCostsOneFrame) {
  const auto with_curve = MakeAutoSettings();
  UpdateMetadataOrDie(ANDROID_TONEMAP_MODE, uint8_t{ANDROID_TONEMAP_MODE_CONTRAST_CURVE}, with_curve.get());
  // Generic in the member pointer because the two parts differ in type. It empties a fresh object,
  // so no other row loses its part.
  const auto without = [](auto AeFrameData::* part) {
    auto ae = MakeAe();
    (ae.get()->*part) = nullptr;
    return ae;
  };
  // The defaults describe a healthy frame, so a row names just what departs from it.
  const struct {
    const char* name;
    std::shared_ptr<AeFrameData> ae = MakeAe();
    std::shared_ptr<const CameraMetadata> settings = MakeAutoSettings();
    bool lacks_memory = false;
    PowerMode mode = PowerMode::kUndefined;
  } kFaults[] = {
      {.name = "no exposure", .ae = without(&AeFrameData::zova)},
      {.name = "no result of the algorithm", .ae = without(&AeFrameData::algo_result)},
      {.name = "no memory for the identity", .settings = with_curve, .lacks_memory = true},
      {.name = "the power mode is refused", .mode = PowerMode::kNormal},
  };
  const auto memory = std::make_shared<OutputAllocator>();
  // Built directly and not through Make, because the stub controller is not registered with the
  // device.
  const auto node = std::make_shared<LocalToneMappingNode>(
      "ltm", LocalToneMappingNode::Controllers{.tone_mapping = std::make_shared<StubbornTones>()}, device_.camera,
      GraphConfiguration(), memory, LocalToneMappingNodeConfig());
  FedNode fed(node);
  PutFrame(fed, *node, MakeAutoSettings()).Advance();
  std::string expected = "x";
  for (const auto& fault : kFaults) {
    SCOPED_TRACE(fault.name);
    // Counted from the calls made so far, so that the next allocation fails: after 3 calls it is
    // the fourth. The curve in the settings is needed here, as it makes the node allocate the
    // identity; the stub's own output does not come from this allocator.
    if (fault.lacks_memory) memory->failing_call = memory->calls + 1;
    PutFrame(fed, *node, fault.settings, fault.ae).Advance(1, fault.mode);
    PutFrame(fed, *node, MakeAutoSettings()).Advance();
    // The pattern covers every frame since the node was made and grows by two for each fault:
    // "x-x" after the first, "x-x-x-x-x" after the fourth.
    EXPECT_EQ(fed.Pattern(node->local_tone_mapping()), expected += "-x");
  }
}

}  // namespace
}  // namespace rezaz

#include "rezaz/core/backend_ae/backend_auto_exposure_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/products/bench/tone/bench_tone_adjustment.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"

namespace rezaz {
namespace {

struct Device : ThreeADevice {
  Device() { AddController<ToneAdjustmentController>(std::make_shared<bench::BenchToneAdjustment>()); }

  std::shared_ptr<BackendAutoExposureNode> MakeNode(BackendAutoExposureNodeOptions options) {
    options.stats_image_size = kImageSize;
    const auto node =
        *BackendAutoExposureNode::Make("backend_ae", *this, nullptr, camera, GraphConfiguration(), options);
    node->sensor_mode().Set(mode);
    node->sensor_properties().Set(sensor);
    return node;
  }
};

std::shared_ptr<LocalToneMappingDataV1> Identity() {
  std::shared_ptr<LocalToneMappingDataV1> data =
      *HeapAllocateLocalToneMappingDataV1({.allocate_post_global_tone_curve = true});
  data->SetIdentity();
  return data;
}

float MidTone(const void* curve) {
  return static_cast<const float*>(curve)[kLtmPostGlobalToneCurveDesc.num_entries / 2];
}

TEST(BackendAutoExposureNodeTest, AdjustsACopyOfTheCurveAndDumpsTheOriginal) {
  for (const ToneAdjustmentMode mode : {ToneAdjustmentMode::kAdjusted, ToneAdjustmentMode::kOff}) {
    Device device;
    const auto node =
        device.MakeNode({.tone_adjustment_mode = mode, .min_iso = 50, .enable_tone_adjustment_dump = true});
    FedNode fed(node);
    const auto settings = MakeAutoSettings();
    ASSERT_TRUE(UpdateMetadata(rezaz_vendor_tags::kNibbeAura, 0.5F, settings.get()).ok());
    const auto original = Identity();
    fed.Put(node->request(), MakeRequest(0, settings)).Put(node->ltm_data_input(), original).Advance();

    const bool on = mode == ToneAdjustmentMode::kAdjusted;
    const auto* const sent = fed.Last<LocalToneMappingDataV1>(node->ltm_data_output());
    ASSERT_NE(sent, nullptr);
    EXPECT_FLOAT_EQ(MidTone(sent->post_global_tone_curve().GetData()), on ? 0.25 : 0.5);
    EXPECT_FLOAT_EQ(MidTone(original->post_global_tone_curve().GetData()), 0.5);

    const auto& record = *GetCamDataDumpMetadataProto<zeruzeve::LtmToneAdjustmentControllerInputs>(
        fed.Last<CamDataDump>(node->ltm_tone_adjustment_dump_data())->metadata.at(0).get());
    EXPECT_EQ(record.has_driver_bypassed(), !on);
    EXPECT_EQ(record.min_iso(), on ? 50 : 0);
    EXPECT_FALSE(record.has_normalized_brightness_value());
    if (on) EXPECT_FLOAT_EQ(MidTone(record.post_curve().buffer().data()), 0.5);
  }
}

TEST(BackendAutoExposureNodeTest, ThrottledItPassesTheToneMappingOn) {
  Device device;
  device.throttle[ThrottleFeature::kLocalToneMapping] = ThrottleDecision::Bypass();
  const auto node = device.MakeNode({.tone_adjustment_mode = ToneAdjustmentMode::kAdjusted});
  FedNode fed(node);
  const auto original = Identity();
  fed.Put(node->request(), MakeRequest(0)).Put(node->ltm_data_input(), original).Advance();
  EXPECT_EQ(fed.Last<LocalToneMappingDataV1>(node->ltm_data_output()), original.get());
}

TEST(BackendAutoExposureNodeTest, AFailingControllerGivesDropsOnEveryOutput) {
  struct Broken : ToneAdjustmentController, ToneAdjustmentContext {
    std::string GetName() const override { return "Broken"; }
    StatusOr<std::unique_ptr<ToneAdjustmentContext>> CreateContext(const ContextOptions&) override {
      return std::unique_ptr<ToneAdjustmentContext>(std::make_unique<Broken>());
    }
    StatusOr<std::shared_ptr<LocalToneMappingDataV1>> Process(const ToneAdjustmentInput&) override {
      return InternalError("broken");
    }
  };
  ThreeADevice device;
  device.AddController<ToneAdjustmentController>(std::make_shared<Broken>());
  const auto node = *BackendAutoExposureNode::Make(
      "backend_ae", device, nullptr, device.camera, GraphConfiguration(),
      {.tone_adjustment_mode = ToneAdjustmentMode::kAdjusted, .enable_tone_adjustment_dump = true});
  FedNode fed(node);
  fed.Put(node->request(), MakeRequest(0)).Put(node->ltm_data_input(), Identity()).Advance();
  EXPECT_EQ(fed.Pattern(node->ltm_data_output()), "-");
  EXPECT_EQ(fed.Pattern(node->ltm_tone_adjustment_dump_data()), "-");
}

TEST(BackendAutoExposureNodeTest, AFollowerRunsNoLearnedExposure) {
  Device device;
  const auto node = device.MakeNode({.enable_ml_ae = true, .is_multicam = true});
  FedNode fed(node);
  for (const uint32_t follower : {MulticamState::kNoCamera, Device::kCameraId, Device::kCameraId + 1}) {
    AeRequest request;
    request.multicam_state = MulticamState{.num_followers = 1, .followers = {{{follower}, {}}}};
    fed.Put(node->ml_request(), request).Put(node->ml_sensor_properties(), MakeSensorProperties()).Advance();
  }
  EXPECT_EQ(fed.Pattern(node->ml_ae_result_output()), "x-x");
}

TEST(BackendAutoExposureNodeTest, AnswersEveryFrameOfEveryBatch) {
  for (const int32_t batch_size : {1, 4}) {
    Device device;
    const auto node = device.MakeNode({.decimation = batch_size,
                                       .tone_adjustment_mode = ToneAdjustmentMode::kAdjusted,
                                       .enable_tone_adjustment_dump = true,
                                       .enable_ml_ae = true});
    ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t number) { return MakeRequest(number); }),
                                   Feed(node->ltm_data_input(), [](int64_t) { return Identity(); }),
                                   Feed(node->ml_request(), [](int64_t) { return AeRequest(); })});
  }
}

}  // namespace
}  // namespace rezaz

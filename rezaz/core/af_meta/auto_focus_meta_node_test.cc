#include "rezaz/core/af_meta/auto_focus_meta_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/controllers/actuator/test_support/fake_actuator_controller.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using testing::ElementsAre;

// Knows the distance of every code, or of none.
struct ScaledLens : FakeActuatorController {
  StatusOr<RawFocusTarget> ConvertFocusRequest(const FocusRequest& request) override {
    if (!is_calibrated) return NotFoundError("no calibration");
    return RawFocusTarget{.code = request.code, .focus_distance = request.code / 10.F};
  }

  bool is_calibrated = true;
};

struct Metadata {
  template <typename T>
  Metadata With(uint32_t tag, const T& value) const {
    UpdateMetadataOrDie(tag, value, metadata.get());
    return *this;
  }
  operator AfFrameData() const { return AfFrameData(metadata); }

  std::shared_ptr<CameraMetadata> metadata = std::make_shared<CameraMetadataImplementation>();
};

ActuatorReadoutPacket MakeSamples(int count) {
  ActuatorReadoutPacket packet;
  for (int i = 0; i < count; ++i) {
    packet.readout_samples.push_back({.vsync_aligned_timestamp_ns = 1000 + i, .dac = static_cast<uint32_t>(i)});
  }
  return packet;
}

std::shared_ptr<PdafStatsPayload> MakePhase(const std::string& debug_text) {
  auto phase = std::make_shared<PdafStatsPayload>();
  phase->payload = std::make_shared<rezaz_api::PdafStatsResults>();
  phase->payload->debug_text = debug_text;
  phase->fence.Signal(OkStatus());
  return phase;
}

template <typename T>
std::vector<T> Read(const AfFrameData& result, Tag<T> tag) {
  const auto entry = result.metadata->GetEntryData(tag);
  return {entry.begin(), entry.end()};
}

class AutoFocusMetadataNodeTest : public testing::Test {
 protected:
  std::shared_ptr<AutoFocusMetadataNode> Make(const AutoFocusMetadataNode::Spec& spec) {
    return std::make_shared<AutoFocusMetadataNode>("af_meta", lens_, spec, device_.camera);
  }

  ThreeADevice device_;
  const std::shared_ptr<ScaledLens> lens_ = std::make_shared<ScaledLens>();
};

TEST_F(AutoFocusMetadataNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 4}) {
    const auto node = Make({.batch_size = batch_size,
                            .sensor_pipeline_delay = 2,
                            .enable_pd_debug_blob = true,
                            .enable_hw_pdaf = true,
                            .enable_sw_pdaf = true});
    const auto focus = [](int64_t) { return AfFrameData(Metadata()); };
    ExpectAnswersEveryFrame(
        node, {Feed(node->request(), [](int64_t number) { return MakeRequest(number); }),
               Feed(node->af_algorithm_early_metadata(), focus), Feed(node->lens_movement_early_metadata(), focus),
               Feed(node->af_metering_early_metadata(), focus),
               Feed(node->synced_generic_af_actuator_dac_samples(), [](int64_t) { return MakeSamples(3); }),
               Feed(node->hw_pdaf(), [](int64_t) { return MakePhase("phase"); })});
  }
}

TEST_F(AutoFocusMetadataNodeTest, TheLensOverrulesTheAlgorithmAndSecretsStay) {
  const auto node = Make({});
  FedNode fed(node);
  AfFrameData metering = Metadata().With(tags::kAfFrameBlob, std::vector<uint8_t>{7});
  metering.metering_rois = {{RectF(10, 30, 20, 40), 1}, {RectF(0, 0, 1, 1), 2}};
  const Metadata algorithm = Metadata()
                                 .With(ANDROID_LENS_FOCUS_DISTANCE, 1.F)
                                 .With(ANDROID_CONTROL_AF_MODE, uint8_t{4})
                                 .With(tags::kAfDebugInfo, std::vector<uint8_t>{1, 2});
  fed.Put(node->request(), MakeRequest(0))
      .Put(node->af_algorithm_early_metadata(), AfFrameData(algorithm))
      .Put(node->lens_movement_early_metadata(), AfFrameData(Metadata().With(ANDROID_LENS_FOCUS_DISTANCE, 2.F)))
      .Put(node->af_metering_early_metadata(), metering)
      .Advance();
  const auto* const result = fed.Last<AfFrameData>(node->response_metadata());
  ASSERT_NE(result, nullptr);
  EXPECT_EQ(result->focus_distance(), 2);
  EXPECT_THAT(Read<uint8_t>(*result, ANDROID_CONTROL_AF_MODE), ElementsAre(4));
  EXPECT_THAT(Read<uint8_t>(*result, tags::kAfFrameBlob), ElementsAre(7));
  EXPECT_THAT(Read<int32_t>(*result, tags::kAfMeteringRegion), ElementsAre(10, 30, 20, 40, 1));
  EXPECT_FALSE(result->metadata->Exists(tags::kAfDebugInfo));
  EXPECT_EQ(result->metering_rois.size(), 2);
}

TEST_F(AutoFocusMetadataNodeTest, AtMostSevenSamplesOfTheLensGoToThoseWhoAsk) {
  const auto node = Make({});
  FedNode fed(node);
  const auto take = [&](int samples, bool asks) -> const AfFrameData& {
    const Metadata settings = asks ? Metadata().With(tags::kSyncedDacSamples, uint8_t{0}) : Metadata();
    fed.Put(node->request(), MakeRequest(0, settings.metadata))
        .Put(node->af_algorithm_early_metadata(), AfFrameData(Metadata()))
        .Put(node->synced_generic_af_actuator_dac_samples(), MakeSamples(samples))
        .Advance();
    return *fed.Last<AfFrameData>(node->response_metadata());
  };
  EXPECT_FALSE(take(7, false).metadata->Exists(tags::kSyncedDacSamples));
  EXPECT_THAT(Read<int32_t>(take(7, true), tags::kDacSampleCodes), ElementsAre(0, 1, 2, 3, 4, 5, 6));
  EXPECT_THAT(Read<int32_t>(take(8, true), tags::kDacSampleCodes), ElementsAre(0, 2, 4, 6));
  const AfFrameData& result = take(15, true);
  EXPECT_THAT(Read<int64_t>(result, tags::kDacSampleTimestamps), ElementsAre(1000, 1003, 1006, 1009, 1012));
  EXPECT_THAT(Read<float>(result, tags::kDacSampleValues), ElementsAre(0, 0.3F, 0.6F, 0.9F, 1.2F));

  lens_->is_calibrated = false;
  const AfFrameData& unknown = take(7, true);
  EXPECT_THAT(Read<int32_t>(unknown, tags::kDacSampleCodes), ElementsAre());
  EXPECT_THAT(Read<uint8_t>(unknown, tags::kSyncedDacSamples), ElementsAre(1));
}

TEST_F(AutoFocusMetadataNodeTest, ThePhaseIsExplainedByTheImagesOrElseByTheEngine) {
  const auto node = Make({.enable_pd_debug_blob = true, .enable_hw_pdaf = true, .enable_sw_pdaf = true});
  FedNode fed(node);
  const struct {
    bool asks, by_images;
    const char* text;
  } kCases[] = {{true, true, "images"}, {true, false, "engine"}, {false, true, ""}};
  for (const auto& [asks, by_images, text] : kCases) {
    if (by_images) fed.Put(node->sw_pdaf(), MakePhase("images"));
    fed.Put(node->hw_pdaf(), MakePhase("engine"))
        .Put(node->request(), MakeRequest(0, Metadata().With(tags::kPdDebugRequest, uint8_t{asks}).metadata))
        .Put(node->af_algorithm_early_metadata(), AfFrameData(Metadata()))
        .Advance();
    const auto blob = Read<uint8_t>(*fed.Last<AfFrameData>(node->response_metadata()), tags::kPdDebugData);
    EXPECT_EQ(std::string(blob.begin(), blob.end()), text);
  }
}

}  // namespace
}  // namespace rezaz

#include "rezaz/core/raw_preprocessor/raw_preprocessor_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/fe/test_support/fake_front_end.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/raw_preprocessor/raw_request_settings.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz_iq/z3_shared/protos/lsc_tables.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"

namespace rezaz {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatEq;

template <typename T>
std::shared_ptr<CameraMetadata> SettingsWith(Tag<T> tag, std::type_identity_t<T> value) {
  const auto settings = MakeFrontEndSettings();
  UpdateMetadataOrDie(tag, value, settings.get());
  return settings;
}

class RawPreprocessorNodeTest : public testing::Test, public FakeFrontEndRig {
 protected:
  // Gives what the camera interface hears; DeadlineExceeded for nothing.
  Status Send(std::optional<RequestPayload> request, PowerMode mode = PowerMode::kUndefined,
              std::shared_ptr<SensorProperties> properties = Properties()) {
    const RawImageSet images = OnTheFlyImages(GetTwoStageFenceFactory());
    if (request.has_value()) fed_.Put(node_->request(), *request);
    if (properties != nullptr) fed_.Put(node_->sensor_properties(), std::move(properties));
    fed_.Put(node_->raw_otf_image_set(), images).Advance(1, mode);
    const Status heard =
        Fence::WaitWithTimeout(images.GetPrimaryExposure()->GetSingleBuffer().GetReadyToStartFence(), ZeroDuration());
    images.GetPrimaryExposure()->SignalFences(OkStatus());
    return heard;
  }
  Status SendSettings(std::shared_ptr<CameraMetadata> settings) {
    return Send(MakeFrontEndRequest(0, {0}, std::move(settings)));
  }

  const CameraMetadata& Result() const { return *fed_.Last<Metadata>(node_->metadata())->GetMetadata(); }

  const RequestPayload request_ = MakeFrontEndRequest(0, {0});
  const std::shared_ptr<RawPreprocessorNode> node_ =
      MakeRawPreprocessor({.bypass_allowed = true, .post_raw_sensitivity_boost_range = {100, 400}});
  FedNode fed_{node_};
};

TEST_F(RawPreprocessorNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 4}) {
    const auto node = MakeRawPreprocessor({.dump_options = {.crc = true}, .batch_size = batch_size});
    ExpectAnswersEveryFrame(
        node, {Feed(node->request(), [&](int64_t) { return request_; }),
               Feed(node->sensor_properties(), [](int64_t) { return Properties(); }),
               Feed(node->raw_otf_image_set(), [](int64_t) { return OnTheFlyImages(GetTwoStageFenceFactory()); })});
  }
}

TEST_F(RawPreprocessorNodeTest, TheCameraInterfaceHearsOfEveryWindowThatIsLost) {
  const auto failing = [&](Status& error, StatusCode code) {
    error = Status(code, "injected");
    return Send(request_, PowerMode::kNormal);
  };
  const std::function<Status()> kLosses[] = {
      [&] { return Send(std::nullopt, PowerMode::kNormal); },
      [&] { return Send(request_, PowerMode::kUndefined, nullptr); },
      [&] { return Send(request_, PowerMode::kStandby); },
      [&] { return SendSettings(nullptr); },
      [&] { return SendSettings(std::make_shared<CameraMetadataImplementation>()); },
      [&] { return SendSettings(SettingsWith<uint8_t>(ANDROID_TONEMAP_MODE, ANDROID_TONEMAP_MODE_GAMMA_VALUE)); },
      [&] { return SendSettings(SettingsWith<uint8_t>(ANDROID_SHADING_MODE, 3)); },
      [&] { return SendSettings(SettingsWith<uint8_t>(ANDROID_HOT_PIXEL_MODE, 3)); },
      [&] { return failing(front_end->power_mode_error, StatusCode::kInternal); },
      [&] { return failing(front_end->process_error, StatusCode::kInternal); },
      [&] { return failing(front_end->process_error, StatusCode::kNotFound); },
      [&] {
        allocator->failing_call = allocator->calls + 1;
        return Send(request_);
      },
  };
  std::string pattern;
  for (const auto& lose : kLosses) {
    EXPECT_THAT(lose().code(), testing::AnyOf(StatusCode::kAborted, StatusCode::kNotFound)) << pattern.size() / 2;
    EXPECT_OK(Send(request_, PowerMode::kNormal));
    pattern += "-x";
  }
  EXPECT_EQ(fed_.Pattern(node_->processed_image_set()), pattern);
}

TEST_F(RawPreprocessorNodeTest, ARequestForRawStreamsAloneIsBypassedOnceTheSensorRuns) {
  node_->bypass_stream_ids().Set(absl::flat_hash_set<int32_t>{kRawStream});
  // Not even a control of the processed picture that has no meaning keeps one from the RAW picture.
  const auto request = [&] {
    return MakeFrontEndRequest(0, {kRawStream}, SettingsWith<uint8_t>(ANDROID_TONEMAP_MODE, 3));
  };
  EXPECT_OK(Send(request(), PowerMode::kNormal));
  for (int i = 0; i < 4; ++i) EXPECT_OK(Send(request()));
  EXPECT_OK(Send(MakeFrontEndRequest(0, {kRawStream, 0})));
  EXPECT_EQ(fed_.Pattern(node_->processed_image_set()), "x----x");
  EXPECT_EQ(fed_.Pattern(node_->metadata()), "xxxxxx");
  EXPECT_EQ(allocator->flushes, 1);
}

TEST_F(RawPreprocessorNodeTest, ControlsAreObeyedAndReported) {
  for (const auto& [asked, applied] : {std::pair(105, 105), {50, 100}, {800, 400}}) {
    ASSERT_OK(SendSettings(SettingsWith<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, asked)));
    EXPECT_FLOAT_EQ(front_end->raw_inputs.isp_gain, applied / 100.0F);
    EXPECT_EQ(fed_.Last<AppliedGainSet>(node_->applied_gain_set())->GetPrimaryExposure(),
              front_end->raw_inputs.isp_gain);
    EXPECT_EQ(Result().GetFirst<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST), applied);
  }
  const auto settings = SettingsWith<uint8_t>(ANDROID_CONTROL_MODE, ANDROID_CONTROL_MODE_USE_SCENE_MODE);
  UpdateMetadataOrDie(ANDROID_SHADING_MODE, uint8_t{ANDROID_SHADING_MODE_OFF}, settings.get());
  ASSERT_OK(SendSettings(settings));
  EXPECT_EQ(Result().GetFirst<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST), 200);  // as auto-exposure wants
  EXPECT_EQ(Result().GetFirst<uint8_t>(ANDROID_SHADING_MODE), ANDROID_SHADING_MODE_OFF);
  EXPECT_EQ(Result().GetFirst<uint8_t>(ANDROID_HOT_PIXEL_MODE), ANDROID_HOT_PIXEL_MODE_FAST);
  EXPECT_EQ(Result().GetFirst<int32_t>(ANDROID_SENSOR_DYNAMIC_WHITE_LEVEL), 1023);
}

TEST(LensShadingMapTest, IsFlatUnlessWholeAndPlausibleTablesAreApplied) {
  const auto map_of = [](const std::vector<float>& blue, CorrectionMode mode = CorrectionMode::kFast) {
    const std::unique_ptr<TuningBlock> block = SampleBlock("LscTuning")->Clone();
    zeruzeve::LscTables& tables = *static_cast<LscTuningBlock&>(*block).MutableLscTables();
    tables.set_width(2);
    tables.set_height(1);
    for (auto* gains :
         {tables.mutable_lsc_grid_gain_r(), tables.mutable_lsc_grid_gain_gr(), tables.mutable_lsc_grid_gain_gb()}) {
      gains->Set(0, 2);
      gains->Set(1, 3);
    }
    tables.mutable_lsc_grid_gain_b()->Assign(blue.begin(), blue.end());
    const auto result = MakeFrontEndMetadata(
        *SettingsWith<uint8_t>(ANDROID_STATISTICS_LENS_SHADING_MAP_MODE, ANDROID_STATISTICS_LENS_SHADING_MAP_MODE_ON),
        {.settings = {.shading_mode = mode}, .lsc_tuning = block.get()});
    const auto map = result->GetEntryData<float>(ANDROID_STATISTICS_LENS_SHADING_MAP);
    EXPECT_EQ(map.size(), 8U);
    return std::vector<float>(map.begin(), map.end());
  };
  EXPECT_THAT(map_of({4, 5}), ElementsAre(2, 2, 2, 4, 3, 3, 3, 5));
  EXPECT_THAT(map_of({0.5, 5}), ElementsAre(4, 4, 4, FloatEq(1), 6, 6, 6, 10));
  EXPECT_THAT(map_of({4, 5}, CorrectionMode::kOff), Each(1));
  EXPECT_THAT(map_of({4}), Each(1));
  EXPECT_THAT(map_of({4, 0.01}), Each(1));
}

}  // namespace
}  // namespace rezaz

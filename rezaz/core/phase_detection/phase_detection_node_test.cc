#include "rezaz/core/phase_detection/phase_detection_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/actuator/test_support/fake_actuator_controller.h"
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"
#include "rezaz/controllers/phase_detection/test_support/simulated_phase.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/phase_detection/phase_detection_controller.h"

namespace rezaz {
namespace {

using enum PhaseDetectionInputType;

struct Calibration : SimulatedCalibrationDataController {
  StatusOr<std::vector<PdafCalibration>> GetPdafCalibration(const float*) const override {
    return std::vector{MakeSimulatedCalibration(PdDataType::kVbin), MakeSimulatedCalibration(PdDataType::kPartialPd)};
  }
};

// A lens that rested half-way until the second second began.
struct MovedLens : FakeActuatorController {
  std::vector<TargetPositionRecord> GetRecentSetFocusRecords(int64_t until_ns, int32_t) override {
    return {{.target_position = until_ns != 0 && until_ns < 1'000'000'000 ? 0.5F : 0.9F}};
  }
};

class PhaseDetectionNodeTest : public testing::Test {
 protected:
  std::shared_ptr<PhaseDetectionNode> Make(PhaseDetectionInputType type, int32_t batch_size = 1, DumpOptions dumps = {},
                                           bool in_steps = false) {
    PhaseDetectionNodeSpec spec = {.camera_id = device_.camera,
                                   .input_type = type,
                                   .batch_size = batch_size,
                                   .dump_options = dumps,
                                   .enable_software_pd = true,
                                   .enable_zarez_pipeline = in_steps};
    const rezaz_api::SensorImage image = {kSimulatedPdSize, rezaz_api::CsiDataType::kRaw10};
    spec.sensor_mode.output.image.size = kSimulatedBayerSize;
    (type == kSparse ? spec.sensor_mode.output.sparse_pd : spec.sensor_mode.output.pd) = image;
    spec.sensor.pd_pipeline_kind = type == kSparse ? 1 : 0;
    spec.sensor.pd_format = {.binning_factor = {2, 4}, .full_confidence = 1023};
    return std::make_shared<PhaseDetectionNode>(
        "pd",
        PhaseDetectionNode::Controllers{std::make_shared<RuzPhaseDetectionController>(0),
                                        std::make_shared<Calibration>(), std::make_shared<MovedLens>()},
        spec);
  }

  static std::vector<InputFeed> FeedAll(PhaseDetectionNode& node) {
    const auto request = [](int64_t number) { return MakeRequest(number); };
    const auto data = [](int64_t) { return AeFrameData(); };
    const auto exposure = [](int64_t) { return ExposureConfig(); };
    const auto shutter = [](int64_t number) { return MakeShutter(1'000'000 * (number + 100)); };
    const auto stats = [](int64_t) { return std::shared_ptr<PdafStats>(std::make_shared<SimulatedPdStats>(2)); };
    const auto views = [](int64_t) { return MakePdViews(2); };
    return {
        Feed(node.hardware_pd_request(), request),
        Feed(node.hardware_pd_ae_data(), data),
        Feed(node.hardware_pd_exposure_config(), exposure),
        Feed(node.hardware_pd_shutter(), shutter),
        Feed(node.hardware_pd_stats(), stats),
        Feed(node.hardware_pd_config(), [](int64_t) { return MakePdStatsConfig(); }),
        Feed(node.software_pd_request(), request),
        Feed(node.software_pd_ae_data(), data),
        Feed(node.software_pd_exposure_config(), exposure),
        Feed(node.software_pd_shutter(), shutter),
        Feed(node.software_pd_stats(), stats),
        Feed(node.software_pd_config(), [](int64_t) { return rezaz_api::SwPdafSettings{.rois = {MakePdWindow()}}; }),
        Feed(node.software_pd_af_data(), [](int64_t) { return AfFrameData(); }),
        Feed(node.software_pd_af_request(), [](int64_t) { return AfRequest(); }),
        Feed(node.software_pd_horizontal_raw_buf(), views),
        Feed(node.sparse_pd_request(), request),
        Feed(node.sparse_pd_raw_buffer(), [](int64_t) { return MakePdImage(MakePdRecord(32)); }),
        Feed(node.sparse_pd_config(), [](int64_t) { return rezaz_api::SparsePdafSettings{{MakePdWindow()}}; }),
    };
  }

  ThreeADevice device_;
};

TEST_F(PhaseDetectionNodeTest, AnswersEveryFrame) {
  for (const PhaseDetectionInputType type : {kDual, kSparse}) {
    SCOPED_TRACE(type);
    const auto node = Make(type);
    std::vector<InputFeed> feeds = FeedAll(*node);
    std::erase_if(feeds, [&](const InputFeed& feed) { return !std::ranges::count(node->input_ports(), feed.input); });
    ExpectAnswersEveryFrame(node, feeds);
  }
}

TEST_F(PhaseDetectionNodeTest, OfABatchTheFirstUsableFrameIsMeasured) {
  const auto node = Make(kDual, /*batch_size=*/2);
  FedNode fed(node);
  for (const int lost : {-1, 0}) {
    for (int i = 0; i < 2; ++i) {
      fed.Put(node->hardware_pd_request(), MakeRequest(i))
          .Put(node->hardware_pd_ae_data(), AeFrameData())
          .Put(node->hardware_pd_exposure_config(), ExposureConfig())
          .Put(node->hardware_pd_shutter(), MakeShutter(1'000'000'000))
          .Put(node->hardware_pd_config(), MakePdStatsConfig());
      if (i != lost) {
        fed.Put(node->hardware_pd_stats(), std::shared_ptr<PdafStats>(std::make_shared<SimulatedPdStats>(i + 3)));
      }
      fed.Advance();
    }
  }
  EXPECT_EQ(fed.Pattern(node->hardware_pd_data()), "x--x");
  const auto* const results = fed.Last<PdafStatsPayload>(node->hardware_pd_data());
  EXPECT_EQ(results->payload->window_results.front().value.disparity, 4);
}

TEST_F(PhaseDetectionNodeTest, AResultThatCannotBeComputedEndsWithTheError) {
  for (const bool in_steps : {false, true}) {
    SCOPED_TRACE(in_steps);
    const auto node = Make(kDual, 1, {}, in_steps);
    FedNode fed(node);
    for (int i = 0; i < 2; ++i) {
      const auto stats = std::make_shared<SimulatedPdStats>(2);
      fed.Put(node->hardware_pd_request(), MakeRequest(i))
          .Put(node->hardware_pd_ae_data(), AeFrameData())
          .Put(node->hardware_pd_exposure_config(), ExposureConfig())
          .Put(node->hardware_pd_shutter(), MakeShutter(1'000'000'000))
          .Put(node->hardware_pd_stats(), std::shared_ptr<PdafStats>(stats))
          .Put(node->hardware_pd_config(), rezaz_api::PdafStatsConfig())  // these two say nowhere to look
          .Put(node->software_pd_config(), rezaz_api::SwPdafSettings())
          .Put(node->software_pd_request(), MakeRequest(i))
          .Put(node->software_pd_ae_data(), AeFrameData())
          .Put(node->software_pd_exposure_config(), ExposureConfig())
          .Put(node->software_pd_shutter(), MakeShutter(1'000'000'000))
          .Put(node->software_pd_stats(), std::shared_ptr<PdafStats>(stats))
          .Put(node->software_pd_af_data(), AfFrameData())
          .Put(node->software_pd_af_request(), AfRequest())
          .Put(node->software_pd_horizontal_raw_buf(), MakePdViews(2))
          .Advance();
    }
    for (const OutputProxy& output : {node->software_pd_data(), node->hardware_pd_data()}) {
      const Frame& frame = *fed.Sent(output).back();
      EXPECT_FALSE(frame.IsFrameDrop()) << output;
      const FenceState state = frame.WaitForDone(ZeroDuration());
      ASSERT_TRUE(state.has_value()) << output;
      EXPECT_FALSE(state->ok()) << output;
    }
  }
}

TEST_F(PhaseDetectionNodeTest, TheNameOfADumpTellsWhatTheImageShows) {
  const auto node = Make(kDual, 1, {.pd_raw = true});
  FedNode fed(node);
  fed.Put(node->pd_dump_raw_buffer(), MakePdViews(0))
      .Put(node->pd_dump_raw_shutter(), MakeShutter(1'000'000'000))
      .Put(node->pd_dump_raw_ae_data(), AeFrameData())
      .Put(node->pd_dump_raw_swpd_config(), rezaz_api::SwPdafSettings{.rois = {MakePdWindow(320, 240)}})
      .Advance();
  const auto* const dump = fed.Last<CamDataDump>(node->phase_detection_node_pd_raw_dump_data());
  ASSERT_NE(dump, nullptr);
  EXPECT_THAT(dump->image_dumps.at(0).name,
              testing::MatchesRegex("horizontal_pd_[0-9]+_FID0_VCM0.50_FP30_LU0.00_W1280_H240_STRIDE1600"
                                    "_RL0.25_RR0.56_RT0.25_RB0.56.raw"));
}

}  // namespace
}  // namespace rezaz

/*
 * Drives a ScalerNode with a fake scaler, a fake throttle and a recording allocator, and checks
 * what it asks of them and what it sends on. A test starts the node with a config, queues an input
 * image, a plan and request settings for a frame, and then advances. The fake scaler's calls show
 * how the work was split, the allocator's buffers how their fences ended, and the fed node which
 * frames got an output. Tests about starting, or about answering every frame, build the node
 * without feeding it themselves.
 */
#include "rezaz/core/scaler/scaler_node.h"

#include <gmock/gmock.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/scaler/fake_scaler_test_util.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"

namespace rezaz {
namespace {

using testing::HasSubstr;

constexpr Size kInputSize = {64, 48};

// Bypasses denoising at kLowPowerExtreme and gives the default decision for other modes, so a test
// steers it with the mode it passes to Advance.
struct HotThrottle : PowerThrottleController {
  std::string GetName() const override { return "throttle"; }
  void UpdateConfig(const CameraId&, const PowerThrottleStreamConfig&, const CameraMetadata*) override {}
  AppConfigHints GetExternalAppHints(const CameraId&) override { return {}; }
  ThrottleDecision GetThrottleDecision(const ThrottleQuery& query) override {
    return query.thermal_status == PowerMode::kLowPowerExtreme ? ThrottleDecision::Bypass() : ThrottleDecision();
  }
};

// "x" for each output that is wanted.
ScalerRequest Plan(std::string_view outputs, NormalizedCrop crop = {}) {
  ScalerRequest plan = {.crop = crop};
  for (const char wanted : outputs) {
    // An unwanted output still takes an entry, so that the index in the plan stays the index of
    // the output: "x-xx" wants 0, 2 and 3.
    plan.requested_outputs.emplace_back();
    if (wanted == 'x') plan.requested_outputs.back() = {.size = kInputSize, .format = HalPixelFormat::YCBCR_420_888};
  }
  return plan;
}

class ScalerNodeTest : public testing::Test {
 protected:
  // Builds the node but leaves starting it to the caller, for tests that expect the start to fail
  // or hand the node to a helper.
  void Make(const ScalerNodeConfig& config) {
    node_ = std::make_shared<ScalerNode>("scaler", scaler_, std::make_shared<HotThrottle>(), allocator_, config);
    node_->max_frame_rate().Set(30);
    node_->input_size().Set(kInputSize);
    node_->high_frequency_input_size().Set(kInputSize);
  }
  void Start(const ScalerNodeConfig& config) {
    Make(config);
    fed_.emplace(node_);
  }
  // Needs Start first, since fed_ is empty until then. It only queues the frame: the caller may
  // add further inputs and must then call Advance.
  FedNode& Put(const ScalerRequest& plan, const Settings& settings = {}) {
    return fed_->Put(node_->input_image(), input_)
        .Put(node_->scaler_request(), plan)
        .Put(node_->request(), settings.Request());
  }
  // One character for each frame so far, "x" where the output got an image and "-" where it did
  // not.
  std::string Sent(size_t output) { return fed_->Pattern(node_->image(output)); }

  const LogCapture warnings_{android::base::WARNING};
  const std::shared_ptr<FakeScaler> scaler_ = std::make_shared<FakeScaler>();
  const std::shared_ptr<OutputAllocator> allocator_ = std::make_shared<OutputAllocator>();
  std::shared_ptr<Image> input_ = OutputAllocator().MakeFinishedImage(Yuv420(kInputSize));
  std::shared_ptr<ScalerNode> node_;
  // Declared last so that it is destroyed first, while the node and the fakes it works with are
  // still there.
  std::optional<FedNode> fed_;
};

// Two equal contexts of two outputs each, enough for four outputs in a frame.
std::vector<PipelineInfo> TwoContexts() {
  return {2, {.pipeline_use_case = PipelineUseCase::kRealtime, .max_outputs = 2}};
}

TEST_F(ScalerNodeTest, FindsTheCropInAnInputThatIsCroppedAndReportsIt) {
  Start({.scaler_crop_enabled = true,
         .result_crop_mode = ResultCropMode::kAsProcessedWhenStabilized,
         .crop_space_size = {400, 300}});
  // The input shows the middle half of the active array, and the plan asks for a quarter starting
  // at 0.375. Within the input that is (0.375 - 0.25) / 0.5 = 0.25, with a side of 0.25 / 0.5 =
  // 0.5, so of 64 x 48 pixels the edges are 16, 12, 48 and 36.
  input_->SetSideband({.crop_region = NormalizedCrop(0.25, 0.25, 0.5, 0.5)});
  const Rect asked(1, 2, 3, 4);
  for (const uint8_t stabilized : {0, 1}) {
    Put(Plan("x", {0.375, 0.375, 0.25, 0.25}), Settings().With(ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, stabilized))
        .Put(node_->scaler_crop_input(), PixelCropRect(asked))
        .Advance();
    EXPECT_EQ(scaler_->calls.back().request.requested_roi, Rect(16, 12, 48, 36));
    // With stabilization the report is the input's own region in the 400 x 300 crop space: 0.25
    // and 0.75 of each side give 100, 75, 300 and 225. Without it the asked crop comes back as it
    // was.
    EXPECT_EQ(fed_->Last<ScalerCrop>(node_->scaler_crop())->region(), stabilized ? Rect(100, 75, 300, 225) : asked);
  }
}

// Nodes behind the scaler go by that.
TEST_F(ScalerNodeTest, APictureSaysWhatItShowsOfTheActiveArray) {
  constexpr int32_t kStream = 5;
  const Size wide = {64, 36};
  allocator_->streams.emplace(kStream, Yuv420(wide));
  Start({});
  input_->SetSideband({.crop_region = NormalizedCrop(0, 0, 0.5, 1)});
  ScalerRequest plan = Plan("x", {0.125, 0.25, 0.25, 0.5});
  plan.requested_outputs[0]->size = wide;
  plan.requested_outputs[0]->stream_id = kStream;
  Put(plan).Advance();
  // The input shows the left half of the array, so the plan covers 32 x 24 of its pixels from (16,
  // 12). A 64 x 36 output has another shape, which cuts this to 32 x 18 from row 15. Back in the
  // array the top is 15 / 48 = 0.3125 and the height 18 / 48 = 0.375, while left and width stay as
  // planned.
  EXPECT_EQ(fed_->Last<Image>(node_->image(0))->GetSideband().crop_region, NormalizedCrop(0.125, 0.3125, 0.25, 0.375));
}

TEST_F(ScalerNodeTest, SpreadsTheWantedOutputsOverItsContexts) {
  Start({.num_outputs = 4, .pipeline_infos = TwoContexts()});
  Put(Plan("x-xx")).Advance();
  ASSERT_EQ(scaler_->calls.size(), 2u);
  // The wanted outputs 0, 2 and 3 are packed without a gap: 0 and 2 fill the first context, and 3
  // goes to the second.
  EXPECT_EQ(scaler_->calls[0].images[0].at(1).get(), fed_->Last<Image>(node_->image(2)));
  EXPECT_EQ(scaler_->calls[1].images[0].at(0).get(), fed_->Last<Image>(node_->image(3)));
  Put(Plan("-x--")).Advance();
  Put(Plan("----")).Advance();
  // One wanted output needs one context, and a frame that wants nothing makes no call: 2 + 1 + 0.
  EXPECT_EQ(scaler_->calls.size(), 3u);
  EXPECT_EQ(Sent(0) + " " + Sent(1), "x-- -x-");
  EXPECT_EQ(warnings_.text(), "");
}

TEST_F(ScalerNodeTest, ABatchFillsItsGapsWithOnePlaceholder) {
  Start({.num_outputs = 2, .batch_size = 2});
  // Four frames make two batches. Output 1 is missing in the first frame of one and in the last
  // frame of the other.
  for (const char* outputs : {"x-", "xx", "xx", "x-"}) Put(Plan(outputs)).Advance();
  EXPECT_EQ(Sent(1), "-xx-");
  ASSERT_NE(scaler_->calls.at(0).images[0].at(1), nullptr);
  // Indexed by frame, then output. The placeholder for output 1 comes with the second frame's
  // image, yet it also fills the gap in the frame before.
  EXPECT_EQ(scaler_->calls.at(0).images[0][1], scaler_->calls.at(1).images[1].at(1));
  // Six wanted images, and one placeholder for each of the two outputs.
  EXPECT_EQ(allocator_->calls, 6 + 2);
}

TEST_F(ScalerNodeTest, AFailureCostsOneFrameAndLeavesNoFencePending) {
  Start({.num_outputs = 3, .pipeline_infos = TwoContexts(), .metadata_output_enabled = true});
  const auto tonemap = [](uint8_t mode) { return Settings().With(ANDROID_TONEMAP_MODE, mode); };
  const Settings good = tonemap(ANDROID_TONEMAP_MODE_FAST);
  // In order: the power mode, the second image, the second context, a tonemap mode that is
  // refused, no tonemap mode at all, and a plan with two entries for three outputs. The counters
  // are set relative to the calls made so far, as earlier rounds have used some.
  const std::function<void()> kFailures[] = {
      [&] { scaler_->power_result = InternalError("injected"), Put(Plan("xxx"), good).Advance(1, PowerMode::kNormal); },
      [&] { allocator_->failing_call = allocator_->calls + 2, Put(Plan("xxx"), good).Advance(); },
      [&] { scaler_->failing_call = scaler_->calls.size() + 2, Put(Plan("xxx"), good).Advance(); },
      [&] { Put(Plan("xxx"), tonemap(ANDROID_TONEMAP_MODE_GAMMA_VALUE)).Advance(); },
      [&] { Put(Plan("xxx")).Advance(); },
      [&] { Put(Plan("xx"), good).Advance(); },
  };
  for (const auto& fail : kFailures) {
    fail();
    scaler_->power_result = OkStatus();
    // A good frame after each bad one shows that nothing of the failure is carried over.
    Put(Plan("xxx"), good).Advance();
  }
  EXPECT_EQ(Sent(0), "-x-x-x-x-x-x");
  EXPECT_EQ(fed_->Pattern(node_->metadata()), Sent(0));
  EXPECT_EQ(scaler_->power_mode, PowerMode::kNormal);
  for (const auto& buffer : allocator_->buffers) EXPECT_TRUE(buffer->IsSignaled());
}

TEST_F(ScalerNodeTest, ImagesInWorkAreNotGivenBackWhenTheNextContextRefuses) {
  Start({.num_outputs = 3, .pipeline_infos = TwoContexts()});
  // With a thread of its own the fake is still to finish the first context's images when the
  // second call is refused.
  scaler_->thread = std::make_unique<ThreadPool>(1, "scaler");
  scaler_->failing_call = 2;
  Put(Plan("xxx")).Advance();
  EXPECT_EQ(Sent(0) + Sent(2), "--");
  std::vector<StatusCode> outcomes;
  for (const auto& buffer : allocator_->buffers) outcomes.push_back(Fence::GetStatus(*buffer).code());
  // The first context's two images end with the outcome of their own work. Only the third, which
  // no context took, gets the error. None of them is sent.
  EXPECT_THAT(outcomes, testing::ElementsAre(StatusCode::kOk, StatusCode::kOk, StatusCode::kInternal));
}

TEST_F(ScalerNodeTest, PassesItsInputOnForAsLongAsDenoisingIsThrottled) {
  Start({.high_frequency_input_enabled = true});
  // kUndefined brings no new decision: the input is still passed on, although the throttle itself
  // would not bypass for that mode. kNormal ends it.
  for (const PowerMode mode : {PowerMode::kLowPowerExtreme, PowerMode::kUndefined, PowerMode::kNormal}) {
    Put(Plan("x")).Put(node_->high_frequency_input_image(), input_).Advance(1, mode);
    EXPECT_EQ(fed_->Last<Image>(node_->image(0)) == input_.get(), mode != PowerMode::kNormal);
  }
}

TEST_F(ScalerNodeTest, TellsASynchronisedProducerWhenItWillNotStart) {
  Start({.input_medium = InputMedium::kDmaVotf,
         .input_connections = {
             {.key = {.connected_ip_pair = {IspBlock::kGdc, IspBlock::kScaler}}, .hw_dma_sync_enabled = true}}});
  for (const auto& [outputs, mode] : {std::pair("-", PowerMode::kNormal), {"x", PowerMode::kStandby}}) {
    // Each round needs a new image, or the fence signalled in the first would answer for the
    // second.
    input_ = *AllocateImage(*allocator_, GetTwoStageFenceFactory(), {}, {Yuv420(kInputSize), kAllocDefault}, {"test"});
    Put(Plan(outputs)).Advance(1, mode);
    EXPECT_EQ(Fence::GetStatus(*input_->GetSingleBuffer().GetReadyToStartFence()).code(),
              StatusCode::kFailedPrecondition);
  }
  EXPECT_TRUE(scaler_->calls.empty());
}

TEST_F(ScalerNodeTest, RefusesToStartWithWhatTheScalerCannotDo) {
  const auto link = [](IspBlock consumer) {
    return std::vector<IpConnection>{
        {.key = {.connected_ip_pair = {IspBlock::kItp, consumer}}, .hw_dma_sync_enabled = true}};
  };
  // Too many outputs for the default contexts, synchronisation without an input medium that goes
  // with it, and a link whose consumer is not the scaler.
  const std::pair<ScalerNodeConfig, const char*> kCases[] = {
      {{.num_outputs = 4}, "can not process 4 outputs"},
      {{.input_connections = link(IspBlock::kScaler)}, "one of the hw_dma_sync is true"},
      {{.input_connections = link(IspBlock::kGdc)}, "Invalid IP connection between input"},
  };
  for (const auto& [config, text] : kCases) {
    Make(config);
    EXPECT_THAT(node_->Start(/*allow_no_ready_observers=*/true).ToString(), HasSubstr(text));
  }
}

TEST_F(ScalerNodeTest, TheRecordsOfADumpNameTheImageThatTheyAreAbout) {
  const auto formatter = std::make_shared<TuningMetadataHolder<zeruzeve::ZseOutputFormatterOnlineTranslatorInputs>>();
  const auto setting = std::make_shared<TuningMetadataHolder<zeruzeve::ZseScalerSetting>>();
  const auto all = std::make_shared<TuningMetadataHolder<zeruzeve::ScalerNodeMetadata>>();
  // Repeated fields start empty, so one entry of each is added for the node to write its key into.
  all->payload.add_common_zse_settings();
  all->payload.add_zse();
  scaler_->dump_records = {formatter, setting, all};
  Start({.dump_options = {.proto = true, .yuv = true}});
  Put(Plan("x")).Advance();

  const CamDataDump* const dump = fed_->Last<CamDataDump>(node_->dump_data());
  ASSERT_EQ(dump->image_dumps.size(), 1);
  for (const int32_t key :
       {formatter->payload.zse_hw_hash_key(), setting->payload.zse_hw_hash_key(),
        all->payload.common_zse_settings(0).zse_hw_hash_key(), all->payload.zse(0).zse_hw_hash_key()}) {
    EXPECT_THAT(dump->image_dumps[0].name, testing::EndsWith("_" + std::to_string(key) + ".yuv"));
  }
  EXPECT_EQ(setting->payload.port_connection_info().producer_port(), zeruzeve::PORT_ZWE_MESH_WARP_YUV);
}

TEST_F(ScalerNodeTest, AnswersEveryFrame) {
  // Batches, dumps and the crop are switched on together, so that a frame has to be answered on
  // all these outputs.
  Make({.num_outputs = 2, .batch_size = 2, .dump_options = {.yuv = true}, .scaler_crop_enabled = true});
  ExpectAnswersEveryFrame(node_, {Feed(node_->input_image(), [&](int64_t) { return input_; }),
                                  Feed(node_->scaler_request(), [](int64_t) { return Plan("xx"); }),
                                  Feed(node_->scaler_crop_input(), [](int64_t) { return PixelCropRect(); }),
                                  Feed(node_->request(), [](int64_t) { return Settings().Request(); })});
}

}  // namespace
}  // namespace rezaz

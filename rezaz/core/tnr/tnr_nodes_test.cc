// The nodes over their real controllers and the simulated blocks.
#include <functional>
#include <thread>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/algorithms/z3a/algo_records.h"
#include "platform/android/properties.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/power_throttle/generic_power_throttle_controller.h"
#include "rezaz/core/fe/test_support/front_end_inputs.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/tnr/tnr_align_node.h"
#include "rezaz/core/tnr/tnr_merge_node.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_driver.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/ztnr_align/ruz_ztnr_align_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/ztnr_merge/ruz_ztnr_merge_controller.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/align_rig.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/votf/votf_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_events.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_driver.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"

namespace rezaz {
namespace {

std::shared_ptr<AeFrameData> MakeAe(float exposure = 100, float tone_gain = 1) {
  auto ae = std::make_shared<AeFrameData>();
  ae->zova = std::make_shared<ZovaAeOutput>();
  ae->zova->viewfinder_short_tet = exposure;
  ae->tone_mapping = std::make_shared<AeToneMapping>();
  ae->tone_mapping->exposure_ratio = tone_gain;
  return ae;
}

// Refuses one allocation of those to come.
class FailingAllocator : public Allocator {
 public:
  explicit FailingAllocator(Allocator& parent) : Allocator({}, GetSoftwareFenceFactory()), parent_(parent) {}

  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override {
    if (failing_call > 0 && --failing_call == 0) return ResourceExhaustedError("injected");
    return parent_.Allocate(spec, metadata, location);
  }
  void DumpState(std::ostream&) override {}
  std::string GetInstanceName() const override { return "FailingAllocator"; }
  std::string DebugStr() const override { return GetInstanceName(); }

  int failing_call = 0;  // counted from 1

 private:
  Allocator& parent_;
};

class TnrNodesTest : public testing::Test, public AlignRig {
 protected:
  TnrNodesTest() {
    const auto merge_driver =
        std::make_shared<ZtnrMergeDriver>(OpenClientWithEventThread("ztnr-merge"), dpm(), ChipRevision::kRuzProA0);
    const auto slc = std::make_shared<SlcDriver>(OpenClient("slc"));
    const auto links = std::make_shared<RuzStreamInterfaceController>(
        std::make_unique<VotfDriver>(OpenClient("votf"), ChipRevision::kRuzProA0), slc,
        std::vector<LinkableBlock>{MakeLinkableBlock<ZtnrMergeRequirement>(LinkableBlock::kZtnrMerge, merge_driver)},
        ChipRevision::kRuzProA0);
    merge_controller_ = std::make_shared<RuzZtnrMergeController>(merge_driver, slc, links, tuning_, throttle_);
    align_controller_ = std::make_shared<RuzZtnrAlignController>(
        std::make_unique<RuzZtnrAlignDriver>(OpenClientWithEventThread("ztnr-align"), dpm(), ChipRevision::kRuzProA0),
        tuning_, /*debug_intercept_controller=*/nullptr);
  }

  std::shared_ptr<TnrAlignNode> MakeAlignNode(const TnrAlignNodeSettings& settings) {
    auto node = std::make_shared<TnrAlignNode>("align", settings, align_controller_, throttle_, allocator_, camera_);
    node->tnr_input_image_size().Set(kSize);
    return node;
  }

  std::shared_ptr<TnrMergeNode> MakeMergeNode(TnrMergeNodeSettings settings) {
    settings.pipeline_info.pipeline_use_case = PipelineUseCase::kRealtime;
    auto node = std::make_shared<TnrMergeNode>("merge", settings, merge_controller_, throttle_, allocator_, camera_);
    node->max_frame_rate().Set(30);
    node->input_image_size().Set(kSize);
    node->tnr_input_image_format().Set(HalPixelFormat::YCBCR_420_888);
    return node;
  }

  std::shared_ptr<TuningPointSet> MakePoints() const {
    ExposureSetBase<std::shared_ptr<TuningPoint>> set(rezaz_api::ExposureMode::kSingleExposure);
    set.GetFirstExposure() = TestFrame().MakePoint(*tuning_);
    set.GetFirstExposure()->GetFence()->Signal(OkStatus());
    return std::make_shared<TuningPointSet>(std::move(set));
  }

  static std::shared_ptr<TnrAlignStats> MakeStats() {
    auto stats = std::make_shared<TnrAlignStats>();
    stats->gp_input_resolution = stats->pre_scaler_output_size = kSize;
    stats->pre_scaler_crop = Rect(0, 0, kSize.width, kSize.height);
    stats->fence->Signal(OkStatus());
    return stats;
  }

  static std::shared_ptr<SensorProperties> MakeSensor() {
    auto sensor = std::make_shared<SensorProperties>();
    sensor->noise_profile = {1e-3, 1e-5, 1e-3, 1e-5, 1e-3, 1e-5, 1e-3, 1e-5};
    return sensor;
  }

  std::shared_ptr<Buffer> MakeDoneBuffer(uint64_t size) const {
    auto buffer = NewBuffer(size);
    buffer->Signal(OkStatus());
    return buffer;
  }

  std::vector<InputFeed> AlignFeeds(TnrAlignNode& node) const {
    return {
        Feed(node.request(), [](int64_t number) { return MakeFrontEndRequest(number); }),
        Feed(node.alias_map(), [map = MakeDoneBuffer(64)](int64_t) { return map; }),
        Feed(node.stats(), [](int64_t) { return MakeStats(); }),
        Feed(node.gaussian_pyramid_set(), [pyramids = NewPyramid({})](int64_t) { return pyramids; }),
        Feed(node.sensor_properties(), [](int64_t) { return MakeSensor(); }),
        Feed(node.tuning_point_set(), [points = MakePoints()](int64_t) { return points; }),
        Feed(node.awb_data(), [](int64_t) { return MakeDaylightAwbData(); }),
        Feed(node.lsc_tuning(), [](int64_t) { return std::const_pointer_cast<TuningBlock>(SampleBlock("LscTuning")); }),
        Feed(node.white_balance_config(), [](int64_t) { return WhiteBalanceConfig(); }),
        Feed(node.ae_data(), [](int64_t) { return MakeAe(); }),
    };
  }

  std::vector<InputFeed> MergeFeeds(TnrMergeNode& node) const {
    const Batch maps = NewBatch();
    for (const auto& map : maps.output.alignment_maps) map->Signal(OkStatus());
    for (const auto& map : maps.output.noise_maps) map->Signal(OkStatus());
    std::vector<InputFeed> feeds = {
        Feed(node.initial_image(), [this](int64_t) { return image_; }),
        Feed(node.tuning_point_set(), [points = MakePoints()](int64_t) { return points; }),
    };
    if (!node.align_map().enabled()) return feeds;
    feeds.push_back(Feed(node.merge_feedback_input(), [this](int64_t) { return image_; }));
    feeds.push_back(Feed(node.align_map(), [map = maps.output.alignment_maps[0]](int64_t) { return map; }));
    feeds.push_back(Feed(node.noise_map(), [map = maps.output.noise_maps[0]](int64_t) { return map; }));
    feeds.push_back(Feed(node.stats(), [](int64_t) { return MakeStats(); }));
    feeds.push_back(Feed(node.ae_data(), [](int64_t) { return MakeAe(); }));
    return feeds;
  }

  const platform::ScopedProperty patience_{"vendor.camera.sim.timeout_scale", "500"};
  const TuningFiles files_;
  const std::shared_ptr<TuningController> tuning_ = files_.MakeController();
  const CameraId camera_{nullptr, 0, 0};
  const std::shared_ptr<PowerThrottleController> throttle_ = std::make_shared<GenericPowerThrottleController>();
  const std::shared_ptr<FailingAllocator> allocator_ = std::make_shared<FailingAllocator>(memory());
  const std::shared_ptr<Image> image_ = PaintYuv(kSize, [](int, int) { return Yuv{100, 50, 200}; });
  std::shared_ptr<ZtnrMergeController> merge_controller_;
  std::shared_ptr<ZtnrAlignController> align_controller_;
};

TEST_F(TnrNodesTest, EveryOutputGetsEachFrameOnce) {
  for (const int32_t batch_size : {1, 4}) {
    SCOPED_TRACE(batch_size);
    for (const bool bypass_msa : {false, true}) {
      const auto align = MakeAlignNode(
          {.bypass_msa = bypass_msa, .use_tuning = true, .dump_options = {.buffer = true}, .batch_size = batch_size});
      std::vector<InputFeed> feeds = AlignFeeds(*align);
      std::erase_if(feeds, [&](const InputFeed& feed) {
        return std::ranges::find(align->input_ports(), feed.input) == align->input_ports().end();
      });
      ExpectAnswersEveryFrame(align, feeds);
    }
    for (const bool sharpen_only : {false, true}) {
      const auto merge = MakeMergeNode({.use_tuning = true,
                                        .dump_options = {.yuv = true, .buffer = true},
                                        .batch_size = batch_size,
                                        .bypass_luma_denoise = sharpen_only,
                                        .bypass_chroma_denoise = sharpen_only});
      ExpectAnswersEveryFrame(merge, MergeFeeds(*merge));
    }
  }
}

TEST_F(TnrNodesTest, WhatIsMissingCostsItsOwnFrameAtMost) {
  const auto node = MakeMergeNode({.use_tuning = true, .dump_options = {.yuv = true}});
  const Batch maps = NewBatch();
  maps.output.alignment_maps[0]->Signal(OkStatus());
  maps.output.noise_maps[0]->Signal(OkStatus());
  FedNode fed(node, {{node->merge_feedback_input(), node->merge_feedback_output()}});
  std::shared_ptr<Image> image = image_;
  int32_t pan = 0;
  WhiteBalanceConfig gains;
  RequestPayload request = Settings().Request();
  const auto send = [&](const InputPort* lost = nullptr, PowerMode mode = PowerMode::kUndefined) {
    const auto put = [&](const InputProxy& input, const auto& payload) {
      if (input.port() != lost) fed.Put(input, payload);
    };
    put(node->initial_image(), image);
    put(node->tuning_point_set(), MakePoints());
    put(node->align_map(), maps.output.alignment_maps[0]);
    put(node->noise_map(), maps.output.noise_maps[0]);
    const auto stats = MakeStats();
    stats->pre_scaler_crop = Rect(pan, 0, pan + kSize.width, kSize.height);
    put(node->stats(), stats);
    put(node->request(), request);
    put(node->white_balance_config(), gains);
    put(node->awb_data(), MakeDaylightAwbData());
    put(node->ae_data(), MakeAe());
    fed.Advance(1, mode);
    const auto& frame = fed.Sent(node->final_image()).back();
    return std::string(frame->IsFrameDrop() ? "-" : "x") +
           (fed.Sent(node->merge_feedback_output()).back()->IsFrameDrop() ? "-" : "x");
  };
  EXPECT_EQ(send(nullptr, PowerMode::kNormal), "x-");  // there is nothing to merge the first with
  EXPECT_EQ(send(), "xx");
  for (const InputProxy& input : {node->align_map(), node->noise_map(), node->stats(), node->ae_data()})
    EXPECT_EQ(send(input.port()), "xx") << input;
  // As while a warm phone aligns nothing: a motion long past would leave trails.
  for (int lost = 1; lost < 8; ++lost) EXPECT_EQ(send(node->align_map().port()), lost <= 5 ? "xx" : "x-") << lost;
  EXPECT_EQ(send(), "xx");
  for (const InputProxy& input : {node->initial_image(), node->tuning_point_set()}) {
    EXPECT_EQ(send(), "xx") << input;
    const Image* const denoised = fed.Last<Image>(node->merge_feedback_output());
    EXPECT_EQ(send(input.port()), "--") << input;
    EXPECT_EQ(send(), "xx") << input;
    // The picture itself, where there is one, comes nearest to what it would have become.
    const Image* const previous = input.port() == node->initial_image().port() ? denoised : image_.get();
    EXPECT_EQ(fed.Last<CamDataDump>(node->dump_data())->image_dumps.front().image.get(), previous) << input;
  }
  for (const auto& [position, merges] : {std::pair(2, true), {kSize.width / 4, false}, {0, false}}) {
    pan = position;  // after a jump the picture before would shine through
    EXPECT_EQ(send(), merges ? "xx" : "x-") << position;
    EXPECT_EQ(send(), "xx");
  }
  // A photo with a look of its own, and the preview after it. Automatic white balance goes in small steps.
  for (const auto& [red, merges] : {std::pair(1.02F, true), {1.5F, false}, {1.02F, false}}) {
    gains.r = red;
    EXPECT_EQ(send(), merges ? "xx" : "x-") << red;
    EXPECT_EQ(send(), "xx");
  }
  const auto curve = [](float end) {
    Settings settings = Settings().With(ANDROID_TONEMAP_MODE, uint8_t{ANDROID_TONEMAP_MODE_CONTRAST_CURVE});
    for (const uint32_t tag : {ANDROID_TONEMAP_CURVE_RED, ANDROID_TONEMAP_CURVE_GREEN, ANDROID_TONEMAP_CURVE_BLUE})
      settings = settings.With(tag, std::array{0.F, 0.F, 1.F, end});
    return settings;
  };
  const auto focus = [](float distance) {
    return Settings()
        .With(ANDROID_CONTROL_AF_MODE, uint8_t{ANDROID_CONTROL_AF_MODE_OFF})
        .With(ANDROID_LENS_FOCUS_DISTANCE, distance);
  };
  const auto high_quality = [] {
    return Settings()
        .With(ANDROID_TONEMAP_MODE, uint8_t{ANDROID_TONEMAP_MODE_HIGH_QUALITY})
        .With(ANDROID_SHADING_MODE, uint8_t{ANDROID_SHADING_MODE_HIGH_QUALITY})
        .With(ANDROID_EDGE_MODE, uint8_t{ANDROID_EDGE_MODE_HIGH_QUALITY});
  };
  for (const auto& [settings, merges] : {std::pair(high_quality(), true),
                                         {Settings().With(ANDROID_SHADING_MODE, uint8_t{0}), false},
                                         {Settings().With(ANDROID_EDGE_MODE, uint8_t{0}), false},
                                         {curve(1), false},
                                         {curve(1), true},
                                         {curve(0.5F), false},
                                         {focus(2), false},
                                         {focus(2.2F), true},
                                         {focus(2.6F), false},
                                         {Settings(), false}}) {
    request = settings.Request();
    EXPECT_EQ(send(), merges ? "xx" : "x-");
    EXPECT_EQ(send(), "xx");
  }
  // A picture that wants no noise reduction is passed on, and the next is merged with it, unless it looked different.
  for (const bool has_shading : {true, false}) {
    request = Settings()
                  .With(ANDROID_NOISE_REDUCTION_MODE, uint8_t{ANDROID_NOISE_REDUCTION_MODE_OFF})
                  .With(ANDROID_SHADING_MODE, uint8_t{has_shading})
                  .Request();
    EXPECT_EQ(send(), "x-");
    EXPECT_EQ(fed.Last<Image>(node->final_image()), image_.get());
    request = Settings().Request();
    EXPECT_EQ(send(), has_shading ? "xx" : "x-");
    EXPECT_EQ(send(), "xx");
  }
  for (const int image : {1, 2}) {
    allocator_->failing_call = image;
    EXPECT_EQ(send(), "--");
    EXPECT_EQ(send(), "xx");
  }

  for (const Status& outcome : {OkStatus(), InternalError("injected")}) {
    image = NewYuv(kSize);
    const std::jthread producer([&] { image->SignalFences(outcome); });
    EXPECT_EQ(send(), outcome.ok() ? "xx" : "--");
  }
  image = image_;
  EXPECT_EQ(send(), "xx");

  // A hot phone passes the pictures on, and denoises as soon as it has cooled.
  EXPECT_EQ(send(nullptr, PowerMode::kLowPowerExtreme), "x-");
  EXPECT_EQ(fed.Last<Image>(node->final_image()), image_.get());
  EXPECT_EQ(send(), "x-");
  EXPECT_EQ(send(nullptr, PowerMode::kNormal), "xx");
  EXPECT_NE(fed.Last<Image>(node->final_image()), image_.get());
  EXPECT_EQ(send(nullptr, PowerMode::kStandby), "--");
  EXPECT_EQ(send(), "--");
  machine().FailCommand("dpm", QMIS_CMD_ID_UPDATE_QOS, -EIO);
  EXPECT_EQ(send(nullptr, PowerMode::kNormal), "--");
  EXPECT_EQ(send(), "xx");
}

// A frame after a lost one is compared with the last before it, unless that is too old.
TEST_F(TnrNodesTest, AlignsWithTheLatestPyramid) {
  const auto node = MakeAlignNode({.use_tuning = true});
  FedNode fed(node, {{node->align_map_loopback(), node->align_map()}, {node->noise_map_loopback(), node->noise_map()}});
  uint32_t request = 0;
  const auto motion = [&](std::optional<Point> moved) -> std::optional<Point> {
    if (moved) fed.Put(node->gaussian_pyramid_set(), std::make_shared<GaussianPyramidSet>(NewPyramid(*moved)));
    fed.Put(node->request(), MakeFrontEndRequest(request++)).Put(node->alias_map(), MakeDoneBuffer(4096));
    fed.Put(node->tuning_point_set(), MakePoints()).Put(node->sensor_properties(), MakeSensor());
    fed.Put(node->awb_data(), MakeDaylightAwbData()).Put(node->white_balance_config(), WhiteBalanceConfig());
    fed.Put(node->lsc_tuning(), std::const_pointer_cast<TuningBlock>(SampleBlock("LscTuning")));
    fed.Put(node->stats(), MakeStats()).Advance(1, PowerMode::kNormal);
    while (fed.Sent(node->align_map()).size() < request) fed.graph.RunUntilIdle();  // it waits for the maps before
    const auto* const map = fed.Last<AlignmentMap>(node->align_map());
    if (map == nullptr) return std::nullopt;
    EXPECT_TRUE(map->IsDone()) << "no other frame may follow that would end a hang";
    return Fence::GetStatus(*map).ok() ? std::optional(MotionOf(*map).front()) : std::nullopt;
  };
  EXPECT_EQ(motion(Point(0, 0)), std::nullopt);
  EXPECT_EQ(motion(Point(8, -4)), Point(-8, 4));
  EXPECT_EQ(motion(std::nullopt), std::nullopt);
  EXPECT_EQ(motion(Point(4, 0)), Point(4, -4));
  for (int lost = 0; lost < 5; ++lost) EXPECT_EQ(motion(std::nullopt), std::nullopt);
  EXPECT_EQ(motion(Point(0, 0)), std::nullopt);
  EXPECT_EQ(motion(Point(0, 4)), Point(0, -4));
  allocator_->failing_call = 1;
  EXPECT_EQ(motion(Point(4, 4)), std::nullopt);
  EXPECT_EQ(motion(Point(4, 8)), Point(0, -4));

  const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "0.1");
  machine().HoldEvent("ztnr-align", ztnr_align::kFroDone.code);
  EXPECT_EQ(motion(Point(8, 8)), std::nullopt);
}

// Follows the brightness of its input.
class BrightnessNode : public Node {
 public:
  BrightnessNode() : Node("brightness") { AddInputGroup({&ae_data}, {}); }
  std::string GetClassName() const override { return "BrightnessNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override {
    NodeRun run(*this, inputs, ae_data);
    entered = tracker.UpdateBrightnessStatus(run);
    return run.Finish();
  }

  TypedInputPort<AeFrameData> ae_data{"ae_data"};
  BrightnessStatusTracker tracker{ae_data, "brightness"};
  bool entered = false;
};

TEST(BrightnessStatusTrackerTest, TellsAChangeUntilSixFramesAreSteady) {
  const std::optional<ChipRevision> chip = kChipRevision;
  for (const bool new_chip : {false, true}) {
    kChipRevision = static_cast<ChipRevision>(new_chip ? 8 : 7);
    const auto node = std::make_shared<BrightnessNode>();
    FedNode fed(node);
    const InputProxy input(node.get(), &node->ae_data);
    const auto is_changing = [&](float exposure, float tone_gain = 1) {
      fed.Put(input, MakeAe(exposure, tone_gain)).Advance();
      EXPECT_TRUE(node->entered);
      return node->tracker.is_brightness_changing();
    };
    EXPECT_FALSE(is_changing(100));
    EXPECT_FALSE(is_changing(103));
    EXPECT_TRUE(is_changing(110));
    for (int steady = 1; steady < 6; ++steady) EXPECT_TRUE(is_changing(110)) << steady;
    EXPECT_EQ(node->tracker.brightness_converging_frame_count(), 5);
    EXPECT_FALSE(is_changing(110));
    EXPECT_TRUE(is_changing(100, 2));
    fed.Advance(5);  // lost frames: the history is void
    EXPECT_FALSE(node->entered);
    EXPECT_FALSE(is_changing(100, 2));
    EXPECT_EQ(is_changing(100, 2.04), !new_chip);  // whose limits follow the tone curve
  }
  kChipRevision = chip;
}

}  // namespace
}  // namespace rezaz

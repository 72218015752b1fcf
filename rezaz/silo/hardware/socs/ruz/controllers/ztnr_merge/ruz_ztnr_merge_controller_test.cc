/*
 * Runs the merge controller with its driver and the stream-interface controller, and in one test
 * behind the align controller. NewFrame builds a complete batch, a test changes part of it, calls
 * Process and waits for the outputs. Results are judged by pixels, by the status of the fences and
 * by the tuning records in the dump. A test that needs another requirement has to change
 * requirement_ before it calls NewContext, which reads it.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/ztnr_merge/ruz_ztnr_merge_controller.h"

#include <cmath>
#include <functional>
#include <random>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/power_throttle/generic_power_throttle_controller.h"
#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_driver.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/ztnr_align/ruz_ztnr_align_controller.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/align_rig.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/votf/votf_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_driver.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

constexpr Yuv kColor{100, 50, 200};
constexpr int kMergeLinkPort = 4;

class ZtnrMergeControllerTest : public testing::Test, public AlignRig {
 protected:
  ZtnrMergeControllerTest() {
    merge_driver_ =
        std::make_shared<ZtnrMergeDriver>(OpenClientWithEventThread("ztnr-merge"), dpm(), ChipRevision::kRuzProA0);
    const auto slc = std::make_shared<SlcDriver>(OpenClient("slc"));
    // The links and the controller get the same merge driver and cache driver, so both act on one
    // block. The image pipe has no driver here, and its power-down simply succeeds.
    links_ = std::make_shared<RuzStreamInterfaceController>(
        std::make_unique<VotfDriver>(OpenClient("votf"), ChipRevision::kRuzProA0), slc,
        std::vector<LinkableBlock>{
            {LinkableBlock::kItp, "itp", [] { return LinkableBlock::PowerDown([] { return OkStatus(); }); }},
            MakeLinkableBlock<ZtnrMergeRequirement>(LinkableBlock::kZtnrMerge, merge_driver_)},
        ChipRevision::kRuzProA0);
    controller_.emplace(merge_driver_, slc, links_, tuning_, std::make_shared<GenericPowerThrottleController>());
  }

  std::shared_ptr<ZtnrMergeContext> NewContext() {
    auto context = *controller_->CreateContext(requirement_);
    // The driver's contexts are created in standby, so the mode is raised before the first frame.
    EXPECT_OK(context->UpdatePowerMode(PowerMode::kNormal, 0));
    return context;
  }

  // With the gain at which a sensor has the noise of these pictures.
  std::shared_ptr<TuningPoint> NewPoint() const {
    TestFrame frame;
    frame.coordinates.real_gain = 16;
    return frame.MakePoint(*tuning_);
  }

  // The align controller takes a set of points by exposure, the merge controller a single point;
  // this wraps the same kind of point for the former.
  std::shared_ptr<TuningPointSet> NewPoints() const {
    ExposureSetBase<std::shared_ptr<TuningPoint>> set(rezaz_api::ExposureMode::kSingleExposure);
    set.GetFirstExposure() = NewPoint();
    return std::make_shared<TuningPointSet>(std::move(set));
  }

  // Of the luma, away from the edges.
  static double DeviationFrom(const std::function<double(int x, int y)>& expected, const Image& image) {
    // Computes the root mean square of the differences, so an image that is off by 2 everywhere
    // gives 2. A border of 64 pixels and every other row are left out.
    const YuvReader reader(image);
    double squares = 0;
    int count = 0;
    for (int y = 64; y < kSize.height - 64; y += 2) {
      for (int x = 64; x < kSize.width - 64; ++x, ++count) squares += std::pow(reader.At(x, y).y - expected(x, y), 2);
    }
    return std::sqrt(squares / count);
  }

  struct Frame {
    ZtnrMergeControllerInput input;
    ZtnrMergeControllerOutput output;
  };
  Frame NewFrame(size_t frames = 1) const {
    Frame frame;
    // Feedback and current images are the same flat picture, so a correct result has kColor
    // whether it was merged or only sharpened.
    frame.input = {.feedback_images = {flat_}, .tuning_point = point_, .stats = stats_};
    // Only the maps of this batch are used. No aligner runs on them here; a test that wants real
    // motion replaces them.
    const Batch maps = NewBatch({}, frames);
    frame.input.alignment_maps = maps.output.alignment_maps;
    frame.input.noise_maps = maps.output.noise_maps;
    for (const auto& map : maps.output.noise_maps)  // no noise: what differs has changed
      std::fill_n((*map->Map(0, map->GetSize(), BufferAccessMode::kWrite))->GetData(), map->GetSize(), 0);
    for (size_t k = 0; k < frames; ++k) {
      frame.input.current_images.push_back(flat_);
      frame.output.sharpened_outputs_dma.push_back(NewYuv(kSize));
      frame.output.denoised_outputs.push_back(NewYuv(kSize));
    }
    frame.output.dump_data = std::make_shared<CamDataDump>();
    return frame;
  }

  // Stands first so that the property is set before the constructor's body opens the drivers.
  const platform::ScopedProperty patience_{"vendor.camera.sim.timeout_scale", "500"};
  const TuningFiles files_;
  const std::shared_ptr<TuningController> tuning_ = files_.MakeController();
  // One point for all frames, so a context keeps its bundle from frame to frame. NewPoint uses
  // tuning_, which must therefore be declared above.
  const std::shared_ptr<const TuningPoint> point_ = NewPoint();
  const std::shared_ptr<TnrAlignStats> stats_ = [] {
    auto stats = std::make_shared<TnrAlignStats>();
    stats->gp_input_resolution = kSize;
    return stats;
  }();
  const std::shared_ptr<Image> flat_ = PaintYuv(kSize, [](int, int) { return kColor; });
  ZtnrMergeRequirement requirement_{
      .camera_id = CameraId(nullptr, 0, 0), .async = true, .input_size = kSize, .max_frame_rate = 30};
  std::shared_ptr<ZtnrMergeDriver> merge_driver_;
  std::shared_ptr<RuzStreamInterfaceController> links_;
  // Optional because it can be built only once the drivers exist, in the constructor's body. As
  // the last member it is destroyed before them.
  std::optional<RuzZtnrMergeController> controller_;
};

// As in a session: the align controller finds the motion with which frames are merged.
TEST_F(ZtnrMergeControllerTest, AMovingPictureLosesItsNoise) {
  const LogCapture warnings(android::base::WARNING);
  constexpr Point kMotion{8, -4};
  constexpr int kFrames = 15;
  constexpr float kNoise = 3;
  RuzZtnrAlignController align_controller(
      std::make_unique<RuzZtnrAlignDriver>(OpenClientWithEventThread("ztnr-align"), dpm(), ChipRevision::kRuzProA0),
      tuning_, /*debug_intercept_controller=*/nullptr);
  const auto aligner =
      *align_controller.CreateContext({.dpm_mode = PowerMode::kNormal, .max_input_size = kSize, .fps = 30});
  const auto merger = NewContext();
  // The fixed seed gives the same noise on each run, which the narrow limits below rely on.
  std::mt19937 random(1);
  std::normal_distribution<float> noise(0, kNoise);
  // Null for the first frame, which therefore takes the sharpen-only path.
  std::shared_ptr<Image> feedback;
  for (int n = 0; n < kFrames; ++n) {
    // The pattern moves by kMotion per frame: at n = 3 it lies 24 to the right and 12 up. It is
    // also the noise-free picture against which the result is measured.
    const auto texture = [&](int x, int y) {
      return 128 + 30 * std::sin((x - n * kMotion.x) / 9.0) * std::cos((y - n * kMotion.y) / 7.0);
    };
    Batch maps = NewBatch(kMotion);
    ASSERT_OK(aligner->UpdateTuning(NewPoints()));
    ASSERT_OK(aligner->Process(maps.input, maps.output, memory()));
    // The maps must be finished before the noise maps and vectors go to the merger.
    ASSERT_OK(WaitForMap(*maps.output.alignment_maps[0]));

    Frame frame = NewFrame();
    frame.input.frame_number = n;
    frame.input.alignment_maps = maps.output.alignment_maps;
    frame.input.noise_maps = maps.output.noise_maps;
    frame.input.feedback_images = {feedback};
    frame.input.current_images = {PaintYuv(kSize, [&](int x, int y) {
      return Yuv{static_cast<int>(std::lround(texture(x, y) + noise(random))), 128, 128};
    })};
    ASSERT_OK(merger->Process(frame.input, frame.output, nullptr));
    ASSERT_OK(WaitFor(frame.output.sharpened_outputs_dma[0]));
    EXPECT_EQ(frame.output.denoised_outputs[0] == nullptr, n == 0);  // nothing to merge the first with
    // The first frame has no denoised output, so its sharpened one starts the chain. Later frames
    // pass on what was merged, and that is how noise falls over time.
    feedback = frame.output.denoised_outputs[0] != nullptr ? frame.output.denoised_outputs[0]
                                                           : frame.output.sharpened_outputs_dma[0];
    if (n != 0 && n != kFrames - 1) continue;
    const double deviation = DeviationFrom(texture, *feedback);
    // With a noise of 3, the first frame must deviate by 2.7 to 3.3, since nothing was averaged,
    // and the last by 1.2 to 1.8.
    EXPECT_NEAR(deviation / kNoise, n == 0 ? 1 : 0.5, 0.1);
  }
  // The first frame's fall back to sharpening is logged as information, so it does not count here.
  EXPECT_EQ(warnings.text(), "");
}

TEST_F(ZtnrMergeControllerTest, WhatCannotBeMergedIsSharpened) {
  const struct {
    const char* what;
    std::function<void(Frame&)> change;
    // False unless a case says otherwise, so the entries with a third value are those in which
    // merging goes on.
    bool merges = false;
  } kCases[] = {
      {"complete", [](Frame&) {}, true},
      {"no feedback", [](Frame& f) { f.input.feedback_images.clear(); }},
      {"lost feedback", [](Frame& f) { f.input.feedback_images = {nullptr}; }},
      {"alignment maps", [](Frame& f) { f.input.alignment_maps.pop_back(); }},
      {"noise maps", [](Frame& f) { f.input.noise_maps.pop_back(); }},
      {"outputs", [](Frame& f) { f.output.denoised_outputs.clear(); }},
      {"one frame's map", [](Frame& f) { f.input.noise_maps[2] = nullptr; }},
      {"all but the first",
       [](Frame& f) {
         // Frames 1 to 3 neither came nor are wanted, so the first can be merged without a loss.
         for (int k = 1; k < 4; ++k) {
           f.input.current_images[k] = f.output.sharpened_outputs_dma[k] = f.output.denoised_outputs[k] = nullptr;
           f.input.alignment_maps[k] = nullptr;
         }
       },
       true},
      {"only the first is wanted",
       [](Frame& f) {
         // Here the current images did come. Process has to leave them out because nobody wants
         // their outputs.
         for (int k = 1; k < 4; ++k) {
           f.output.sharpened_outputs_dma[k] = f.output.denoised_outputs[k] = nullptr;
           f.input.alignment_maps[k] = nullptr;
         }
       },
       true},
      {"only the last came", [](Frame& f) { std::fill_n(f.input.current_images.begin(), 3, nullptr); }, true},
  };
  const auto context = NewContext();
  for (const auto& [what, change, merges] : kCases) {
    SCOPED_TRACE(what);
    Frame frame = NewFrame(4);
    change(frame);
    // Process clears the entries it drops. The copy keeps those images, so their fences can still
    // be checked.
    const auto denoised = frame.output.denoised_outputs;
    ASSERT_OK(context->Process(frame.input, frame.output, nullptr));
    for (const auto& image : frame.output.sharpened_outputs_dma) {
      // An output may be null because the case removed it or because Process dropped it.
      if (image == nullptr) continue;
      ASSERT_OK(WaitFor(image));
      EXPECT_TRUE(IsNear(YuvReader(*image).At(100, 100), kColor));
    }
    for (size_t k = 0; k < denoised.size(); ++k) {
      if (denoised[k] == nullptr) continue;
      // When only the last of four frames came, outputs 0 to 2 must be cancelled and cleared, and
      // output 3 must be written. The colour cannot show this, as both paths give the same.
      const bool is_merged = merges && frame.input.current_images[k] != nullptr;
      EXPECT_THAT(WaitFor(denoised[k]), StatusIs(is_merged ? StatusCode::kOk : StatusCode::kCancelled));
      EXPECT_EQ(frame.output.denoised_outputs[k] != nullptr, is_merged);
    }
    // Expected for merged batches too, since the requirement has no link and the frames are read
    // from memory.
    EXPECT_TRUE(frame.output.sharpen_only_or_no_votf);
  }
}

TEST_F(ZtnrMergeControllerTest, WrongBatchesFailAllOutputs) {
  const struct {
    std::function<void(Frame&)> spoil;
    const char* message;
  } kCases[] = {
      {[](Frame& f) { f.input.current_images.clear(); }, "without current image"},
      {[](Frame& f) { f.input.current_images = {nullptr}; }, "all current image drops"},
      {[](Frame& f) { f.input.feedback_images.resize(2); }, "feedback depth"},
      {[](Frame& f) { f.output.sharpened_outputs_dma.clear(); }, "without any output image"},
      {[this](Frame& f) { f.output.sharpened_outputs_otf = {NewYuv(kSize), nullptr}; }, "2 on-the-fly outputs"},
  };
  const auto context = NewContext();
  for (const auto& [spoil, message] : kCases) {
    Frame frame = NewFrame();
    // The images are kept aside because the failed call clears the lists.
    const auto denoised = frame.output.denoised_outputs[0], sharpened = frame.output.sharpened_outputs_dma[0];
    spoil(frame);
    // The case without any output takes this image out before the call, so the controller never
    // sees it and its fence must not be waited for.
    const bool has_output = !frame.output.sharpened_outputs_dma.empty();
    EXPECT_THAT(context->Process(frame.input, frame.output, nullptr),
                StatusIs(StatusCode::kInvalidArgument, HasSubstr(message)));
    EXPECT_THAT(WaitFor(denoised), StatusIs(StatusCode::kInvalidArgument));
    if (has_output) EXPECT_THAT(WaitFor(sharpened), StatusIs(StatusCode::kInvalidArgument));
  }
  // Without a camera there is nothing to ask the power throttle about, and Acquire refuses.
  requirement_.camera_id.reset();
  EXPECT_FALSE(controller_->CreateContext(requirement_).ok());
}

TEST_F(ZtnrMergeControllerTest, TuningIsTranslatedOnceForTheSameFrameInputs) {
  const auto context = NewContext(), other = NewContext();
  const auto is_translated = [&](ZtnrMergeContext& user, const std::function<void(Frame&)>& change = nullptr) {
    Frame frame = NewFrame();
    if (change) change(frame);
    EXPECT_OK(user.Process(frame.input, frame.output, nullptr));
    EXPECT_OK(WaitFor(frame.output.sharpened_outputs_dma[0]));
    const auto& records = frame.output.dump_data->tuning_records;
    // The driver adds a record named ZtnrMerge when it translates, so its absence shows that the
    // tuning was reused or not needed.
    return std::ranges::find(records, "ZtnrMerge", &NamedTuningRecord::name) != records.end();
  };
  const auto lose_feedback = [](Frame& f) { f.input.feedback_images.clear(); };
  EXPECT_FALSE(is_translated(*context, lose_feedback));  // sharpening does not need it
  EXPECT_TRUE(is_translated(*context));
  EXPECT_FALSE(is_translated(*context));
  EXPECT_FALSE(is_translated(*context, lose_feedback));
  // The sharpened frame in between has left the accepted tuning in place.
  EXPECT_FALSE(is_translated(*context));
  // The flag brings the converging count into the merge inputs, which then differ from those
  // accepted.
  EXPECT_TRUE(is_translated(*context, [](Frame& f) { f.input.is_brightness_changing = true; }));
  // The point is the same, but this context has interpolated a bundle of its own.
  EXPECT_TRUE(is_translated(*other));
  // Only the last accepted tuning is remembered, and that is now the other context's.
  EXPECT_TRUE(is_translated(*context));
}

// The frame waits for the image pipe's, and a flush ends the wait.
TEST_F(ZtnrMergeControllerTest, ALinkedFrameIsReadWhileItIsWritten) {
  const ConnectedIpPair pair{IspBlock::kItp, IspBlock::kZtnrMerge};
  IpConnection side{.key = {.camera_id = *requirement_.camera_id, .connected_ip_pair = pair},
                    .role = LinkRole::kProducer,
                    .hw_dma_sync_enabled = true,
                    .stream_size = kSize};
  // The producer's side is acquired first and stays alive to the end of the test. The consumer's
  // side uses the same key and differs only in its role.
  ASSERT_OK_AND_ASSIGN(const auto producer, links_->AcquireProcessingContext({"itp", side}));
  side.role = LinkRole::kConsumer;
  requirement_.input_connections = {side};
  // On-the-fly reading needs this as well as the connection's hardware sync, and both must be set
  // before the context is created.
  requirement_.votf_enabled = true;
  const auto context = NewContext();
  const auto start = [&] {
    Frame frame = NewFrame();
    frame.input.current_images = {NewYuv(kSize, HalPixelFormat::YCBCR_420_888, /*two_stage_fence=*/true)};
    EXPECT_OK(context->Process(frame.input, frame.output, nullptr));
    // False only on this path: the batch can be merged and the input is linked.
    EXPECT_FALSE(frame.output.sharpen_only_or_no_votf);
    // Process returns before the image has content. The test goes on only when the image reports
    // that it is ready to start.
    EXPECT_OK(Fence::WaitWithTimeout(frame.input.current_images[0]->GetReadyToStartFence(), kTestTimeout));
    return frame.output.sharpened_outputs_dma[0];
  };
  // No data ever comes for this frame, so only the flush can end it, and its output must carry an
  // error.
  const auto lost = start();
  ASSERT_OK(context->Flush());
  EXPECT_FALSE(WaitFor(lost).ok());

  // The same context must accept and finish a frame after the flush.
  const auto merged = start();
  // The luma of 800 comes out as 200, a quarter, as from ten bits to eight. The feedback has luma
  // 100, but with a noise map of zero so large a difference counts as change and is not averaged
  // in.
  machine().PutLink(kMergeLinkPort, 0,
                    std::make_shared<imaging_driver::YuvFrame>(
                        imaging_driver::YuvFrame{kSize.width, kSize.height, imaging_driver::Pixels(kSize.area(), 800),
                                                 imaging_driver::Pixels(kSize.area() / 2, 512)}));
  ASSERT_OK(WaitFor(merged));
  EXPECT_NEAR(YuvReader(*merged).At(100, 100).y, 200, 1);
}

}  // namespace
}  // namespace rezaz

// Both nodes that run a filter of the phone's own on the processor.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/core/dsnr/dsnr_node.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/software_post_sharpen/software_post_sharpen_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

constexpr Size kSize = {64, 48};

// Stands for both filters: remembers the conditions, and writes one byte.
struct Filter {
  Status Run(const FilterConditions& seen, Image& image) {
    // Noted before the outcome is looked at, so a run that is made to fail still shows its
    // conditions but leaves the image unwritten.
    conditions.push_back(seen);
    RETURN_IF_ERROR(outcome);
    (*Image::MappedImage::Make(image, BufferAccessMode::kWrite))->GetPointer(0)[0] = 77;
    return OkStatus();
  }
  Status outcome;
  std::vector<FilterConditions> conditions;
};

struct Detail : DsnrController {
  struct Context : DsnrContext {
    // The context refers to the controller's own filter. A test can therefore change the outcome
    // or read the conditions while the node is running, but the controller has to outlive the
    // context.
    explicit Context(Filter& filter) : filter(filter) {}
    Status Process(const DsnrInput& input, Image& image) override { return filter.Run(input.conditions, image); }
    void AddDumpData(CamDataDump&) override {}
    Filter& filter;
  };
  std::string GetName() const override { return "Detail"; }
  StatusOr<std::unique_ptr<DsnrContext>> AcquireContext(Size) override { return std::make_unique<Context>(filter); }
  Filter filter;
};

struct Sharpener : SoftwarePostSharpenController {
  struct Context : SoftwarePostSharpenContext {
    explicit Context(Filter& filter) : filter(filter) {}
    // The dump argument is ignored, so the image dumps counted below are not this fake's doing.
    Status Process(const SoftwarePostSharpenInput& input, Image& image, CamDataDump*) override {
      return filter.Run(input.conditions, image);
    }
    Filter& filter;
  };
  std::string GetName() const override { return "Sharpener"; }
  StatusOr<std::unique_ptr<SoftwarePostSharpenContext>> AcquireContext(Size) override {
    return std::make_unique<Context>(filter);
  }
  Filter filter;
};

// Noise reduction is on unless a test says otherwise, because the sharpening node leaves an image
// alone that was not denoised.
RequestPayload MakeEdgeRequest(uint32_t id, uint8_t mode, uint8_t noise_reduction = ANDROID_NOISE_REDUCTION_MODE_FAST) {
  auto settings = std::make_shared<CameraMetadataImplementation>();
  settings->InsertOrUpdateRaw(ANDROID_EDGE_MODE, RawValues::Of(std::array{mode}));
  settings->InsertOrUpdateRaw(ANDROID_NOISE_REDUCTION_MODE, RawValues::Of(std::array{noise_reduction}));
  return MakeRequest(id, std::move(settings));
}

class LumaFiltersTest : public testing::Test {
 protected:
  LumaFiltersTest() {
    device_.AddController<DsnrController>(detail_);
    device_.AddController<SoftwarePostSharpenController>(sharpener_);
  }

  std::shared_ptr<DsnrNode> MakeDsnrNode() {
    auto node = *DsnrNode::Make("dsnr", device_, {.dump_flags = {.yuv = true}}, allocator_);
    // The sizes have to be there before the node starts, since StartImpl reads the input size to
    // acquire the context.
    node->input_image_size().Set(kSize);
    node->output_image_size().Set(kSize);
    return node;
  }
  std::shared_ptr<SoftwarePostSharpenNode> MakeSharpenNode() {
    auto node = *SoftwarePostSharpenNode::Make("sharpen", device_, allocator_, {.dump_flags = {.yuv = true}});
    node->tnr_input_size().Set(kSize);
    return node;
  }
  std::shared_ptr<Image> MakeImage(const HalImageFormat& format) {
    return *AllocateImage(*allocator_, GetDoneFenceFactory(), {}, {*ImageFormat::Make(kSize, format), kAllocDefault},
                          {"test"});
  }
  std::shared_ptr<Image> MakeLuma() { return MakeImage(HalPixelFormat::Y_HIGH_BIT_DEPTH); }
  std::shared_ptr<Image> MakeYuv() { return MakeImage({HalPixelFormat::YCBCR_10_PACKED, 64}); }

  const std::shared_ptr<Detail> detail_ = std::make_shared<Detail>();
  const std::shared_ptr<Sharpener> sharpener_ = std::make_shared<Sharpener>();
  const std::shared_ptr<OutputAllocator> allocator_ = std::make_shared<OutputAllocator>();
  ThreeADevice device_;
};

TEST_F(LumaFiltersTest, AnswerEveryFrame) {
  // The frame number doubles as the request id, so successive requests differ.
  const auto make_request = [](int64_t frame) { return MakeEdgeRequest(frame, ANDROID_EDGE_MODE_FAST); };
  const auto make_luma = [&](int64_t) { return MakeLuma(); };
  const auto dsnr = MakeDsnrNode();
  ExpectAnswersEveryFrame(dsnr, {Feed(dsnr->request(), make_request), Feed(dsnr->y_image(), make_luma)});
  const auto sharpen = MakeSharpenNode();
  ExpectAnswersEveryFrame(sharpen, {Feed(sharpen->request(), make_request), Feed(sharpen->y_image(), make_luma),
                                    Feed(sharpen->yuv_image(), [&](int64_t) { return MakeYuv(); })});
}

TEST_F(LumaFiltersTest, LoseOneFrameForWantOfMemory) {
  const auto dsnr = MakeDsnrNode();
  const auto sharpen = MakeSharpenNode();
  // Both nodes draw on the one allocator_, and so do the test's own images; its call count runs
  // across all of them.
  FedNode dsnr_fed(dsnr), sharpen_fed(sharpen);
  for (const bool is_short : {false, true, false}) {
    const auto request = MakeEdgeRequest(1, ANDROID_EDGE_MODE_FAST);
    dsnr_fed.Put(dsnr->request(), request).Put(dsnr->y_image(), MakeLuma());
    sharpen_fed.Put(sharpen->request(), request).Put(sharpen->y_image(), MakeLuma());
    sharpen_fed.Put(sharpen->yuv_image(), MakeYuv());
    for (FedNode* const fed : {&dsnr_fed, &sharpen_fed}) {
      // Set only now, after the input images are allocated, and anew for each node, so that the
      // failure hits the node's next allocation and not an image of the test. The sharpening node
      // returns its input image, yet it loses the frame as well.
      if (is_short) allocator_->failing_call = allocator_->calls + 1;
      fed->Advance(1, PowerMode::kNormal);
    }
  }
  // The frames before and after the shortage arrive, so the failure leaves nothing behind in the
  // node.
  EXPECT_EQ(dsnr_fed.Pattern(dsnr->image_high_frequency_output()), "x-x");
  EXPECT_EQ(sharpen_fed.Pattern(sharpen->sharp_yuv_image()), "x-x");
}

TEST_F(LumaFiltersTest, KnowTheConditionsAndSurviveAFailure) {
  const auto node = MakeSharpenNode();
  FedNode fed(node);
  uint8_t noise_reduction = ANDROID_NOISE_REDUCTION_MODE_FAST;
  // Runs one frame and returns its YUV image for comparison. `noise_reduction` is captured by
  // reference, so a later assignment takes effect in the next run. With kUndefined the node stays
  // in the power mode it had before.
  const auto run = [&](uint8_t edge_mode, PowerMode mode = PowerMode::kUndefined) {
    const auto image = MakeYuv();
    fed.Put(node->request(), MakeEdgeRequest(1, edge_mode, noise_reduction)).Put(node->y_image(), MakeLuma());
    fed.Put(node->yuv_image(), image).Advance(1, mode);
    return image;
  };
  const auto first_byte = [](const Image& image) { return (*Image::MappedImage::Make(image))->GetPointer(0)[0]; };
  // This run brings the node into kNormal, on which the following runs without a mode of their own
  // rely.
  const auto image = run(ANDROID_EDGE_MODE_FAST, PowerMode::kNormal);
  EXPECT_EQ(sharpener_->filter.conditions.back().edge_mode, EdgeMode::kFast);
  EXPECT_EQ(fed.Last<Image>(node->sharp_yuv_image()), image.get()) << "sharpened where it lies";
  EXPECT_EQ(first_byte(*image), 77);
  EXPECT_EQ(fed.Last<CamDataDump>(node->software_post_sharpen_node_dump_data())->image_dumps.size(), 2);

  run(ANDROID_EDGE_MODE_ZERO_SHUTTER_LAG);
  // An edge mode the filter has no counterpart for arrives as nullopt. The previous run left kFast
  // at the back, so this also shows that the filter ran again.
  EXPECT_EQ(sharpener_->filter.conditions.back().edge_mode, std::nullopt);
  sharpener_->filter.outcome = InternalError("blunt");
  run(ANDROID_EDGE_MODE_FAST);
  sharpener_->filter.outcome = OkStatus();
  run(ANDROID_EDGE_MODE_FAST);
  // Fast, zero shutter lag, the failed run, and the run after it: only the failed one loses its
  // image.
  EXPECT_EQ(fed.Pattern(node->sharp_yuv_image()), "xx-x");

  // What was not denoised, since the device is hot or the request wants it so, would be sharpened with its noise.
  for (const bool is_hot : {true, false}) {
    // One reason at a time: a hot device with noise reduction requested, then a cool one with it
    // switched off. The throttle is cleared at the end of each turn for that.
    if (is_hot) device_.throttle[ThrottleFeature::kTnrDenoise] = ThrottleDecision::Bypass();
    noise_reduction = is_hot ? ANDROID_NOISE_REDUCTION_MODE_FAST : ANDROID_NOISE_REDUCTION_MODE_OFF;
    const auto untouched = run(ANDROID_EDGE_MODE_FAST);
    // The image is still sent, only without the filter's byte. DsnrNode differs here: it sends
    // nothing for such a frame.
    EXPECT_EQ(fed.Last<Image>(node->sharp_yuv_image()), untouched.get()) << is_hot;
    EXPECT_NE(first_byte(*untouched), 77) << is_hot;
    device_.throttle.clear();
  }
  noise_reduction = ANDROID_NOISE_REDUCTION_MODE_FAST;
  // Standby drops its frame, and kUndefined after it drops one too because the standby goes on;
  // kNormal ends it. That adds "--x" to the "xx-x" from above and the "xx" of the two images
  // passed through.
  for (const PowerMode mode : {PowerMode::kStandby, PowerMode::kUndefined, PowerMode::kNormal}) {
    run(ANDROID_EDGE_MODE_FAST, mode);
  }
  EXPECT_EQ(fed.Pattern(node->sharp_yuv_image()), "xx-xxx--x");
}

}  // namespace
}  // namespace rezaz

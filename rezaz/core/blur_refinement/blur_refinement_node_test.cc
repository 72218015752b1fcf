/*
 * Runs a BlurRefinementNode against a fake controller that notes each input and returns a status
 * the test can change. The fixture registers that controller with the device, and MakeNode gets
 * the node from the same device, so the tests can look into refiner_ after every frame. One test
 * checks that each frame is answered, the other follows four frames through refining, a missing
 * stabilisation result, throttling and failure.
 */
#include "rezaz/core/blur_refinement/blur_refinement_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

constexpr Size kArray = {4000, 3000};

// Remembers what it was told.
class Refiner : public BlurRefinementController {
 public:
  std::string GetName() const override { return "Refiner"; }
  StatusOr<std::unique_ptr<BlurRefinementContext>> CreateContext(const BlurRefinementRequirements&) override {
    return std::make_unique<Context>(*this);
  }
  bool IsSupported(Size, const DynamicRangeProfiles&, const rezaz_api::Range<float>&) const override { return true; }
  bool Is10BitHdrSupported(Size) const override { return false; }
  Size GetMaxInputSize() const override { return {1920, 1080}; }

  Status outcome;
  std::vector<BlurRefinementContextInput> inputs;

 private:
  struct Context : BlurRefinementContext {
    explicit Context(Refiner& owner) : refiner(owner) {}
    Status Process(const BlurRefinementContextInput& input) override {
      // The input is noted before the outcome is returned, so a failing call is counted as well.
      refiner.inputs.push_back(input);
      // Read anew at each call, so a test can make a running node fail without building another.
      return refiner.outcome;
    }
    Refiner& refiner;
  };
};

struct Analyzer : CameraPerformanceAnalyzer {
  // Adds 1 only for frames reported as processed, so throttled and failed ones leave the count
  // alone.
  void RecordBlurRefinement(uint32_t, bool processed, bool) override { refined += processed; }
  int refined = 0;
};

class BlurRefinementNodeTest : public testing::Test {
 protected:
  // refiner_ is declared last but already set here, since all member initialisers run before the
  // constructor's body.
  BlurRefinementNodeTest() { device_.AddController<BlurRefinementController>(refiner_); }

  std::shared_ptr<BlurRefinementNode> MakeNode() {
    // Make has to succeed here, as its result is dereferenced at once.
    return *BlurRefinementNode::Make("blur_refinement",
                                     {.camera_id = device_.camera,
                                      .input_image_size = {64, 48},
                                      .active_array_size = kArray,
                                      .sensor_mode_crop = {0, 0, kArray.width, kArray.height}},
                                     device_);
  }
  std::shared_ptr<Image> MakePicture() { return outputs_.MakeFinishedImage(Yuv420({64, 48})); }

  ThreeADevice device_;
  OutputAllocator outputs_;
  const std::shared_ptr<Refiner> refiner_ = std::make_shared<Refiner>();
};

TEST_F(BlurRefinementNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t frame) { return MakeRequest(frame); }),
                                 Feed(node->image_input(), [&](int64_t) { return MakePicture(); })});
}

TEST_F(BlurRefinementNodeTest, RefinesByTheKernelsUnlessItIsTooHot) {
  const LogCapture log(android::base::WARNING);
  const auto node = MakeNode();
  Analyzer analyzer;
  node->SetPerformanceAnalyzer(&analyzer);
  FedNode fed(node);
  const auto put = [&](std::shared_ptr<EisResult> stabilisation) {
    const auto picture = MakePicture();
    fed.Put(node->request(), MakeRequest(1)).Put(node->image_input(), picture);
    // The port stays unfed when there is no result, which is how the second frame comes to have no
    // kernels.
    if (stabilisation != nullptr) fed.Put(node->eis_result(), std::move(stabilisation));
    fed.Advance(1, PowerMode::kNormal);
    // Null is accepted because the last frame is dropped. Otherwise it must be the very picture
    // that was fed.
    const Image* const sent = fed.Last<Image>(node->image_output());
    EXPECT_TRUE(sent == nullptr || sent == picture.get()) << "no pixel is copied";
  };
  const auto result = std::make_shared<EisResult>();
  result->SetKernels({1, 2}, {3, 4});
  // Both fences are signalled after the kernels are set and before the result is fed.
  result->kernel_fence.Signal(OkStatus());
  result->result_fence.Signal(OkStatus());
  put(result);
  put(nullptr);
  // An assertion that ends the test, since the next lines index both inputs.
  ASSERT_EQ(refiner_->inputs.size(), 2u);
  EXPECT_THAT(refiner_->inputs[0].deblur_kernel, testing::ElementsAre(1, 2));
  EXPECT_THAT(refiner_->inputs[0].motion_blur_kernel, testing::ElementsAre(3, 4));
  EXPECT_EQ(refiner_->inputs[0].scaler_crop_region, Rect(0, 0, 4000, 3000));
  EXPECT_THAT(refiner_->inputs[1].motion_blur_kernel, testing::IsEmpty());

  // The picture must still come out while the refiner is not asked, so the count of inputs stays
  // at 2.
  device_.throttle[ThrottleFeature::kBlurRefinement] = ThrottleDecision::Bypass();
  put(result);
  EXPECT_EQ(refiner_->inputs.size(), 2u);
  // Without this the next frame would be bypassed too and never meet the error.
  device_.throttle.clear();
  EXPECT_EQ(log.text(), "");
  refiner_->outcome = InternalError("broken");
  put(result);
  EXPECT_THAT(log.text(), testing::HasSubstr("broken"));
  // Refined, refined without kernels, bypassed, failed: only the failure costs a picture.
  EXPECT_EQ(fed.Pattern(node->image_output()), "xxx-");
  EXPECT_EQ(analyzer.refined, 2);
}

}  // namespace
}  // namespace rezaz

/*
 * Feeds an MlDeblurNode frame by frame, with a fake controller in place of real alignment and
 * deblurring. The Align helper turns a string of letters into stabilisation results and returns
 * which frames got a mesh, so the rules for sharp frames, age and quota can be read as patterns.
 * Deblurring is tested apart, with warped pictures fed directly. Settings are changed through
 * scoped properties, which must be set before the node is made.
 */
#include "rezaz/core/blur_refinement/ml_deblur_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

constexpr Size kSize = {64, 48};

// Leaves sharp frames where they are, and deblurs a picture by taking the sharp one instead.
class Deblurrer : public MLDeblurController {
 public:
  std::string GetName() const override { return "Deblurrer"; }
  Size GetWarpMeshSize() const override { return {2, 2}; }
  StatusOr<std::unique_ptr<MLDeblurContext>> CreateContext(const MLDeblurRequirements&) override {
    return std::make_unique<Context>(*this);
  }

  Status outcome;

 private:
  struct Context : MLDeblurContext {
    explicit Context(Deblurrer& owner) : deblurrer(owner) {}
    // One context type plays both kinds: a mesh to fill means alignment, and null means
    // deblurring.
    Status Process(const MLDeblurInput& input, WarpMesh* mesh) override {
      RETURN_IF_ERROR(deblurrer.outcome);
      if (mesh != nullptr) {
        // Two zeros for each of the 2 by 2 points.
        mesh->SetMesh(std::vector<float>(8));
      } else {
        // Changes the picture in place, as the node expects, and only in the one sample that the
        // tests compare.
        SampleOf(*input.full, 0, 0, 0) = SampleOf(*input.sharp_full, 0, 0, 0);
      }
      return OkStatus();
    }
    Deblurrer& deblurrer;
  };
};

struct Analyzer : CameraPerformanceAnalyzer {
  // Builds a string in the same notation as FedNode's patterns, so the two can be compared
  // directly.
  void RecordBlurRefinement(uint32_t, bool processed, bool) override { frames += processed ? 'x' : '-'; }
  std::string frames;
};

class MlDeblurNodeTest : public testing::Test {
 protected:
  MlDeblurNodeTest() { device_.AddController<MLDeblurController>(deblurrer_); }

  std::shared_ptr<MlDeblurNode> MakeNode() {
    return *MlDeblurNode::Make("deblur", {.camera_id = device_.camera, .input_image_size = kSize}, device_, outputs_);
  }
  std::shared_ptr<Image> MakePicture(uint8_t value = 0) {
    auto picture = outputs_->MakeFinishedImage(Yuv420(kSize));
    // Marks a single sample, enough to tell two pictures apart.
    SampleOf(*picture, 0, 0, 0) = value;
    return picture;
  }

  // For every letter a frame: sharp, blurred, or neither.
  std::string Align(const std::string& frames) {
    // A new node for each call, so that it reads the properties in force now and starts with no
    // sharp frame and an empty window.
    const auto node = MakeNode();
    analyzer_.frames.clear();
    node->SetPerformanceAnalyzer(&analyzer_);
    FedNode fed(node);
    for (size_t i = 0; i < frames.size(); ++i) {
      const auto stabilisation = std::make_shared<EisResult>();
      stabilisation->is_sharp_frame = frames[i] == 's';
      stabilisation->trigger_deblur_frame = frames[i] == 'b';
      stabilisation->result_fence.Signal(OkStatus());
      // The next result's port gets this frame's own result. The node must notice that the frame
      // number does not fit, or it would take the next frame for sharp and not keep this one.
      fed.Put(node->request(), MakeRequest(i))
          .Put(node->eis_result(), stabilisation)
          .Put(node->next_eis_result_input(), stabilisation)  // nothing is known of the next yet
          .Put(node->full_image_align(), MakePicture())
          .Put(node->scaled_image_align(), MakePicture())
          .Advance(1, PowerMode::kNormal);
    }
    // A mesh is of no use without the picture it warps, so both must come out for the same frames.
    EXPECT_EQ(fed.Pattern(node->warp_mesh()), fed.Pattern(node->prev_sharp_scaled_yuv()));
    return fed.Pattern(node->warp_mesh());
  }

  ThreeADevice device_;
  Analyzer analyzer_;
  const std::shared_ptr<OutputAllocator> outputs_ = std::make_shared<OutputAllocator>();
  const std::shared_ptr<Deblurrer> deblurrer_ = std::make_shared<Deblurrer>();
};

TEST_F(MlDeblurNodeTest, AnswersEveryFrame) {
  // Makes frames alternate between sharp and blurred though no stabilisation result is fed, so
  // that the run includes both.
  const platform::ScopedProperty period("vendor.camera.blur_refine.is_sharp_frame_every_n_frames", "2");
  const auto node = MakeNode();
  const auto make_request = [](int64_t frame) { return MakeRequest(frame); };
  const auto make_picture = [&](int64_t) { return MakePicture(); };
  std::vector<InputFeed> feeds = {Feed(node->request(), make_request), Feed(node->deblur_request(), make_request)};
  for (const InputProxy& input :
       {node->full_image_align(), node->scaled_image_align(), node->full_image_deblur(), node->scaled_image_deblur(),
        node->warped_full_image_deblur(), node->warped_scaled_image_deblur()}) {
    feeds.push_back(Feed(input, make_picture));
  }
  ExpectAnswersEveryFrame(node, feeds);
}

TEST_F(MlDeblurNodeTest, BlurredFramesAreAlignedToTheLastSharpOneWhileItIsFresh) {
  // Frame 0 has no sharp frame yet. The one kept at 2 serves 3, 5, 6 and 7, but at 8 it is 6
  // requests old, over the limit of 5. Frame 9 brings a new one for 10.
  EXPECT_EQ(Align("b-sb-bbbbsb"), "---x-xxx--x");
  EXPECT_EQ(analyzer_.frames, "---x-xxx--x");
  const platform::ScopedProperty period("vendor.camera.blur_refine.is_sharp_frame_every_n_frames", "3");
  // Frames 0, 3 and 6 count as sharp, and the letters no longer matter.
  EXPECT_EQ(Align("-------"), "-xx-xx-");
}

TEST_F(MlDeblurNodeTest, AlignmentCanBeSwitchedOff) {
  {
    const platform::ScopedProperty bypass("vendor.camera.blur_refine.bypass_frame_alignment", "true");
    // Every frame gets a mesh here, even the sharp one and the one that needs no deblurring.
    EXPECT_EQ(Align("sb-"), "xxx");
    EXPECT_EQ(analyzer_.frames, "") << "nothing was aligned";
  }
  const platform::ScopedProperty drop("vendor.camera.blur_refine.drop_frame_alignment_mesh", "true");
  // The analyzer would see these frames, as not aligned; only the pattern is checked.
  EXPECT_EQ(Align("sb-"), "---");
}

TEST_F(MlDeblurNodeTest, OfAnyWindowOnlySomeAreDeblurred) {
  const platform::ScopedProperty size("vendor.camera.blur_refine.rolling_window_size", "5");
  const platform::ScopedProperty most("vendor.camera.blur_refine.rolling_window_max_deblur_num", "2");
  // Frames 1 and 2 use up the quota, so 3 to 5 are throttled, and the sharp frame 4 is not kept.
  // At 6 the quota is free again, but the sharp frame 0 is too old. Only frame 8 brings a new one,
  // for 9 and 10.
  EXPECT_EQ(Align("sbbbsbbbsbb"), "-xx------xx");
  RollingWindowThrottler throttler(900, 112);
  std::vector<int> deblurred = {0};  // before each frame
  for (int i = 0; i < 3000; ++i) {
    // Every seventh frame declines by itself, so the window also holds gaps that throttling did
    // not cause.
    const bool deblurs = !throttler.IsThrottled() && i % 7 != 0;
    throttler.Push(deblurs);
    deblurred.push_back(deblurred.back() + deblurs);
  }
  int most_in_window = 0;
  // The difference of two running counts 900 apart is the number deblurred in that window, so
  // every full window is checked.
  for (size_t i = 900; i < deblurred.size(); ++i)
    most_in_window = std::max(most_in_window, deblurred[i] - deblurred[i - 900]);
  // Equality shows that the limit is kept and also reached.
  EXPECT_EQ(most_in_window, 112);
}

TEST_F(MlDeblurNodeTest, APictureIsDeblurredWhereItWasAligned) {
  const auto node = MakeNode();
  FedNode fed(node);
  const LogCapture log(android::base::WARNING);
  const auto deblur = [&](bool aligned) {
    fed.Put(node->deblur_request(), MakeRequest(0))
        .Put(node->full_image_deblur(), MakePicture(10))
        .Put(node->scaled_image_deblur(), MakePicture());
    if (aligned) {
      fed.Put(node->warped_full_image_deblur(), MakePicture(20)).Put(node->warped_scaled_image_deblur(), MakePicture());
    }
    fed.Advance();
  };
  for (const bool aligned : {false, true}) {
    deblur(aligned);
    // 20 is the sharp picture's sample, and 10 the picture's own when nothing warped was fed.
    EXPECT_EQ(SampleOf(*fed.Last<Image>(node->deblurred_image()), 0, 0, 0), aligned ? 20 : 10);
    EXPECT_EQ(fed.Last<MlDeblurResult>(node->ml_deblur_result())->deblurred, aligned);
  }
  EXPECT_EQ(log.text(), "");
  deblurrer_->outcome = InternalError("broken");
  deblur(true);
  EXPECT_THAT(log.text(), testing::HasSubstr("broken"));
  // The failed frame yields no picture, not even the blurred one.
  EXPECT_EQ(fed.Pattern(node->deblurred_image()), "xx-");
}

}  // namespace
}  // namespace rezaz

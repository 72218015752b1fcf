/*
 * Checks that the node answers each frame, and that autofocus is not held up by the slow first
 * call. A fake controller stands in for the library and notes, at each call, how many frames the
 * focus output has already answered. Both tests run with batches of one and of four frames.
 */
#include "rezaz/core/software_focus_value/software_focus_value_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

using testing::ElementsAre;

// Finds an empty result in every pyramid, and remembers how many frames were answered before it was asked.
class Meter : public SoftwareFocusValueController {
 public:
  std::string GetName() const override { return "Meter"; }
  StatusOr<std::unique_ptr<SoftwareFocusValueContext>> AcquireContext(const CameraId&) override {
    return std::make_unique<Context>(*this);
  }

  // MakeNode must set this before the node runs, because Process reads its counters unchecked.
  const OutputPort* output = nullptr;
  // One entry for each call of Process, those that fail included.
  std::vector<uint64_t> answered;

 private:
  struct Context : SoftwareFocusValueContext {
    // Refers back to the Meter, which therefore has to outlive its contexts; the fixture holds it.
    explicit Context(Meter& owner) : meter(owner) {}
    StatusOr<std::shared_ptr<SwfvData>> Process(const SwfvInputData& input) override {
      // Noted before the pyramid is looked at, so the warming call, which has none, is counted
      // too.
      meter.answered.push_back(meter.output->GetCounters().total_frames);
      if (input.pyramids == nullptr) return InvalidArgumentError("no pyramid");
      return std::make_shared<SwfvData>();
    }
    Meter& meter;
  };
};

class SoftwareFocusValueNodeTest : public testing::TestWithParam<int32_t> {
 protected:
  std::shared_ptr<SoftwareFocusValueNode> MakeNode() {
    auto node = std::make_shared<SoftwareFocusValueNode>(
        "swfv", meter_, SoftwareFocusValueNodeSpec{.batch_size = GetParam()}, device_.camera);
    meter_->output = node->swfv_data().port();
    return node;
  }
  static std::shared_ptr<GaussianPyramidSet> MakePyramids() {
    return std::make_shared<GaussianPyramidSet>(rezaz_api::ExposureMode{});
  }

  ThreeADevice device_;
  const std::shared_ptr<Meter> meter_ = std::make_shared<Meter>();
};
// One frame is the case where a batch has no rest to drop; four shows that the rest is answered.
INSTANTIATE_TEST_SUITE_P(BatchSizes, SoftwareFocusValueNodeTest, testing::Values(1, 4));

TEST_P(SoftwareFocusValueNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  // The lens position and the shutter are not fed, as Measure can do without them.
  ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t frame) { return MakeRequest(frame); }),
                                 Feed(node->swfv_config(), [](int64_t) { return std::make_shared<SwfvConfig>(); }),
                                 Feed(node->gaussian_pyramid_set(), [](int64_t) { return MakePyramids(); })});
}

// The first call loads the library, which takes long; autofocus must not wait for it.
TEST_P(SoftwareFocusValueNodeTest, TheFirstBatchIsAnsweredBeforeTheLibraryIsReady) {
  const auto node = MakeNode();
  // The pair closes the loop from the ready output to the input that waits for it.
  FedNode fed(node, {{node->last_frame_swfv_ready(), node->swfv_ready()}});
  // Two batches: the first warms up, the second measures.
  for (int frame = 0; frame < 2 * GetParam(); ++frame) {
    fed.Put(node->request(), MakeRequest(frame))
        .Put(node->swfv_config(), std::make_shared<SwfvConfig>())
        .Put(node->gaussian_pyramid_set(), MakePyramids())
        .Advance();
  }
  const uint64_t batch = GetParam();
  // With batches of 4 both calls see 4 answers: the first batch was dropped before the warming
  // call, and nothing of the second is out while it is measured.
  EXPECT_THAT(meter_->answered, ElementsAre(batch, batch));
  // For 4 this reads ----x---, the value being on the first frame of the second batch.
  EXPECT_EQ(fed.Pattern(node->swfv_data()), std::string(batch, '-') + "x" + std::string(batch - 1, '-'));
}

}  // namespace
}  // namespace rezaz

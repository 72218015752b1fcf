/*
 * Checks the camera interface node against a fake front end that records its calls as one string.
 * Start builds a node for a config and takes away the calls recorded so far; each Send then feeds
 * one frame and returns the Bayer buffer that the frame was to fill. A test judges the frame by
 * the fence of that buffer, by the pattern of an output port, where x is a sent payload and - a
 * drop, and by the recorded calls in their order.
 */
#include "rezaz/core/camera_interface/camera_interface_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/fe/test_support/fake_front_end.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

class CameraInterfaceNodeTest : public testing::Test, public FakeFrontEndRig {
 protected:
  void Start(const CameraInterfaceConfig& config) {
    // The feeder goes before the node that it feeds is replaced, and the next one is made only
    // once the new node exists.
    fed_.reset();
    node_ = MakeCameraInterface(config);
    fed_.emplace(node_);
    // Calls made while the node starts would otherwise turn up in the strings that the tests
    // compare.
    front_end->TakeCalls();
  }

  // Gives the buffer that the frame is to be written to.
  std::shared_ptr<Image> Send(PowerMode mode = PowerMode::kUndefined,
                              std::shared_ptr<SensorProperties> properties = Properties(), bool with_request = true) {
    const RawImageSet buffers = BayerBuffers();
    // An input that isn't put reaches the node as a drop when the frame advances, which is how the
    // tests lose a request or the sensor properties.
    if (with_request) fed_->Put(node_->request(), MakeFrontEndRequest(0));
    if (properties != nullptr) fed_->Put(node_->sensor_properties(), std::move(properties));
    // The done fence is built from sensor_start_, so a test that sets an error there lets the
    // sensor's start fail from its next Send on.
    fed_->Put(node_->raw_otf_set_input(), OnTheFlyImages(GetDoneFenceFactory(), sensor_start_))
        .Put(node_->raw_bayer_dma_allocation(), buffers)
        .Advance(1, mode);
    return buffers.GetPrimaryExposure();
  }

  // Doesn't wait: the fence must have its final status by the time Send returns, or the
  // expectation fails.
  static Status Outcome(const std::shared_ptr<Image>& image) {
    return Fence::WaitWithTimeout(image.get(), ZeroDuration());
  }

  Status sensor_start_;
  std::shared_ptr<CameraInterfaceNode> node_;
  std::optional<FedNode> fed_;
};

TEST_F(CameraInterfaceNodeTest, AnswersEveryFrame) {
  // The optional outputs and the dumps are switched on so that the contract is also checked with
  // them in play, once for single frames and once for requests of four.
  for (const int32_t batch_size : {1, 4}) {
    CameraInterfaceConfig config = BayerConfig();
    config.enable_raw_otf_output = config.enable_raw_dual_pd_dma_output = config.enable_raw_vertical_pd_dma_output =
        true;
    config.dump_options.sensor_raw = config.dump_options.pd_raw = true;
    config.frames_per_request = batch_size;
    const auto node = MakeCameraInterface(config);
    ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t number) { return MakeFrontEndRequest(number); }),
                                   Feed(node->sensor_properties(), [](int64_t) { return Properties(); }),
                                   Feed(node->raw_otf_set_input(), [](int64_t) { return OnTheFlyImages(); }),
                                   Feed(node->raw_bayer_dma_allocation(), [](int64_t) { return BayerBuffers(); })});
  }
}

TEST_F(CameraInterfaceNodeTest, AFirstWindowThatIsLostFreesTheSensor) {
  // Each case loses the first window in another way. The second is a plain Send without a power
  // mode and must succeed, so nothing that the lost window held may block it.
  const struct {
    std::function<std::shared_ptr<Image>()> send;
    const char* calls;  // with the next window
  } kLosses[] = {
      {[&] { return Send(PowerMode::kNormal, Properties(), /*with_request=*/false); },
       "Normal(incomplete) process process "},
      {[&] { return Send(PowerMode::kNormal, nullptr); }, "Normal Normal(incomplete) process "},
      {[&] {
         front_end->process_error = InternalError("refused");
         return Send(PowerMode::kNormal);
       },
       "Normal process process Normal(incomplete) process "},
      {[&] {
         // Normal is recorded twice although only the first window carries it: a mode that was
         // refused doesn't count as set and is asked for again.
         front_end->power_mode_error = DeadlineExceededError("no room");
         return Send(PowerMode::kNormal);
       },
       "Normal Normal process "},
  };
  for (const auto& [send, calls] : kLosses) {
    Start(BayerConfig());
    EXPECT_THAT(Outcome(send()), StatusIs(StatusCode::kAborted));
    EXPECT_OK(Outcome(Send()));
    EXPECT_EQ(front_end->TakeCalls(), calls);
    EXPECT_EQ(fed_->Pattern(node_->raw_bayer_dma()), "-x");
  }
}

TEST_F(CameraInterfaceNodeTest, TheLinkCountsAFrameThatIsFlushedAfterTheSensorHasTakenIt) {
  Start(BayerConfig());
  const auto domain = node_->request().port()->GetTimeDomain();
  // The mark is in place before the frame is sent, so the frame is already flushed when it
  // arrives.
  node_->Flush({{domain, FlushMark{domain, 0, 0}}});
  EXPECT_THAT(Outcome(Send(PowerMode::kNormal)), StatusIs(StatusCode::kAborted));
  EXPECT_EQ(front_end->TakeCalls(), "flush Normal process Normal(incomplete) ");
  ASSERT_EQ(front_end->captured.size(), 1);
  // The frame was still processed, but without a buffer to write to, while the caller's buffer has
  // ended as aborted.
  EXPECT_TRUE(front_end->captured[0].bayer.empty());
}

TEST_F(CameraInterfaceNodeTest, ASensorThatRefusesItsStartEndsWhatItsFirstWindowHasPromised) {
  Start(BayerConfig());
  sensor_start_ = UnavailableError("refused");
  // Both windows carry the failed start, yet only one flush is expected, between their two process
  // calls.
  Send(PowerMode::kNormal);
  Send();
  EXPECT_EQ(front_end->TakeCalls(), "Normal process flush process ");
}

TEST_F(CameraInterfaceNodeTest, AStandbyEndsTheBuffersAndEmptiesTheAllocator) {
  Start(BayerConfig());
  Send(PowerMode::kNormal);
  EXPECT_THAT(Outcome(Send(PowerMode::kStandby)), StatusIs(StatusCode::kAborted));
  // A frame without a mode doesn't end the standby: it causes no call and gives the second drop in
  // x--x. Only the kNormal after it powers up again.
  Send();
  Send(PowerMode::kNormal);
  EXPECT_EQ(front_end->TakeCalls(), "Normal process Standby Normal process ");
  EXPECT_EQ(fed_->Pattern(node_->raw_bayer_dma()), "x--x");
  EXPECT_EQ(allocator->flushes, 1);
}

TEST_F(CameraInterfaceNodeTest, PhaseDetectionImagesGoToOwnBuffersOrToTheirStreamWhenItIsRequested) {
  CameraInterfaceConfig config = BayerConfig();
  config.enable_raw_sparse_pd_dma_output = true;
  Start(config);
  // The failed allocation costs the first window its phase detection image only; its Bayer image
  // is still sent, hence xx beside -x.
  allocator->failing_call = 1;
  Send(PowerMode::kNormal);
  Send();
  EXPECT_EQ(fed_->Pattern(node_->raw_bayer_dma()), "xx");
  ASSERT_EQ(fed_->Pattern(node_->raw_sparse_pd_dma()), "-x");
  EXPECT_EQ(fed_->Last<Image>(node_->raw_sparse_pd_dma())->GetSize(), kPdSize);

  // Once a stream is named, the node no longer falls back on buffers of its own: the output is a
  // drop and the front end gets no phase detection buffer.
  config.dma_pd_stream_id = kRawStream + 1;
  Start(config);
  Send(PowerMode::kNormal);
  EXPECT_EQ(fed_->Pattern(node_->raw_sparse_pd_dma()), "-");
  EXPECT_TRUE(front_end->captured[0].pd.empty());
}

TEST_F(CameraInterfaceNodeTest, AFlushDoesNotWaitForALongExposureOrTheFrameAfterIt) {
  Start(BayerConfig());
  // The 300 ms exposure makes its own flush long and also that of the 10 ms frame behind it; the
  // fourth frame is back to a plain flush.
  for (const int milliseconds : {10, 300, 10, 10}) {
    Send(PowerMode::kUndefined, Properties(5, Milliseconds(milliseconds)));
    node_->Flush({});
  }
  EXPECT_EQ(front_end->TakeCalls(), "process flush process flush(long) process flush(long) process flush ");
}

}  // namespace
}  // namespace rezaz

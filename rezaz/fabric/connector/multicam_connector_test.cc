/*
 * Checks with two cameras when a pair of windows becomes ready, how a drop shows up inside a pair,
 * that a restart clears old readiness, and which inputs and frames are refused.
 */
#include "rezaz/fabric/connector/multicam_connector.h"

#include "rezaz/fabric/connector/edge_test_util.h"

namespace rezaz {
namespace {

constexpr int kLeader = 0;
constexpr int kFollower = 1;

TEST(MulticamConnectorTest, PairsTheCamerasWhenBothHaveTheirWindow) {
  TestEdge edge({.size = 2, .offset = -1}, /*cameras=*/2);
  edge.SendDone(0, kLeader);
  edge.SendDone(1, kLeader);
  const auto follower = edge.Send(0, kFollower);
  EXPECT_FALSE(edge.ready());
  EXPECT_TRUE(edge.connector().IsWaitingForFrameDone());
  EXPECT_EQ(edge.connector().GetLastFrameNumber(), 1);
  // One placeholder at -1 for each camera, frames 0 and 1 of the leader and frame 0 of the
  // follower.
  EXPECT_EQ(edge.connector().GetDebugState().queued_frame_count, 5u);

  follower->fence.Signal(OkStatus());
  EXPECT_EQ(edge.Take(), "[_-1/_-1 0/0]");
  // The leader has 0 and 1 for the next window, but the follower still lacks 1.
  EXPECT_FALSE(edge.ready());
  edge.SendDrop(1, kFollower);
  ASSERT_OK_AND_ASSIGN(const RelFrameBundle window, edge.connector().GetInput());
  const Frame& pair = *window[1].frame();
  EXPECT_EQ(Describe(pair), "1/x1");
  EXPECT_TRUE(pair.IsUsable());
  EXPECT_EQ(pair.GetTimeDomain(), edge.domain());
  EXPECT_TRUE((*pair.GetMulticamPayload(MulticamRole::kFollower))->frame()->IsFrameDrop());
}

TEST(MulticamConnectorTest, ANewRunRemembersNoReadiness) {
  TestEdge edge({}, /*cameras=*/2);
  edge.SendDone(0, kLeader);
  edge.SendDone(0, kFollower);
  edge.Restart();
  edge.SendDone(0, kLeader);
  EXPECT_FALSE(edge.ready());
  edge.SendDone(0, kFollower);
  // Had the observer kept the old reports, it would take the new window for one already reported,
  // and Take would find it ready without having been told.
  EXPECT_EQ(edge.Take(), "[0/0]");
}

TEST(MulticamConnectorTest, NeedsAMulticamInputOfTheSamePayload) {
  TimeDomainHolder source;
  TypedOutputPort<TestValue> output("out", source);
  TypedInputPort<TestValue> plain("in");
  InputPort other_payload = MakeMulticamInputPort<TestWork>("in");
  // The first input takes single frames; the second takes pairs, but of another payload.
  for (InputPort* input : {static_cast<InputPort*>(&plain), &other_payload}) {
    EXPECT_THAT(std::make_shared<MulticamConnector>(&output, input, nullptr, 1)->Connect(),
                StatusIs(StatusCode::kFailedPrecondition, ::testing::HasSubstr("out to in")));
  }
}

TEST(MulticamConnectorDeathTest, FramesNeedARoleThatHasAConnector) {
  TestEdge edge({}, /*cameras=*/2);
  // Two cameras make connectors 0 and 1, so 2 is just past the end.
  EXPECT_DEATH(edge.SendDone(0, /*camera=*/2), "connector_idx");
  // Pushed past TestEdge, which would have added the role.
  EXPECT_DEATH(edge.connector().PushFrame(std::make_shared<DropPayloadFrame<TestWork>>(edge.domain(), 0), true),
               "MulticamRoutingInfo not bundled");
}

}  // namespace
}  // namespace rezaz

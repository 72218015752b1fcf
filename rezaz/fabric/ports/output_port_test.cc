/*
 * Sends frames through real output ports and checks what comes out at the other end: the counters,
 * the windows that connected inputs receive, and the calls that reach an analyzer. Tests with
 * consumers connect and start a SimpleConnector before the first frame is sent, then read the
 * window with GetInput. Work payloads carry a fence, so a test decides whether a frame ends before
 * or after it is sent, and with which status.
 */
#include "rezaz/fabric/ports/output_port.h"

#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/connector/simple_connector.h"
#include "rezaz/fabric/test_support/test_payloads.h"

namespace rezaz {
namespace {

class OutputPortTest : public ::testing::Test {
 protected:
  // Stands in for a node's input: the ports under test take their time domain from it.
  TimeDomainHolder source_{std::make_shared<TimeDomain>("sensor")};
};

TEST_F(OutputPortTest, CountsFailuresAsDrops) {
  TypedOutputPort<TestWork> port("out", source_);
  const auto failed = std::make_shared<TestWork>();
  // Signalled before the payload is sent, so Send already sees the error and counts frame 3 as a
  // drop.
  failed->fence.Signal(InternalError("broken"));
  port.SendDrop(0);
  // Its fence is still open when it is sent, so it counts as a payload and ends the streak that
  // frame 0 began. Frames 2 and 3 then make a streak of 2, out of 3 drops in all.
  port.SendPayload(1, std::make_shared<TestWork>());
  port.SendDrop(2);
  port.SendPayload(3, failed);
  EXPECT_EQ(port.DebugStr(),
            "OutputPort {name: out, total_frames: 4, last_frame_produced: 3, total_drops: 3, drop_streak: 2}");
}

TEST_F(OutputPortTest, APayloadReachesAllConsumersWithoutBeingCopied) {
  struct Samples {
    std::vector<int> values;
  };
  TypedOutputPort<Samples> port("out", source_);
  TypedInputPort<Samples> first("first"), second("second");
  const std::shared_ptr<SimpleConnector> connectors[] = {std::make_shared<SimpleConnector>(&port, &first, nullptr),
                                                         std::make_shared<SimpleConnector>(&port, &second, nullptr)};
  for (const auto& connector : connectors) {
    ASSERT_OK(connector->Connect());
    ASSERT_OK(connector->Start());
  }
  Samples samples = {{1, 2, 3}};
  // Moving a vector keeps its heap storage while copying allocates anew, so finding this address
  // at both consumers proves that nothing was copied on the way.
  const int* const storage = samples.values.data();
  port.SendPayload(0, std::move(samples));
  for (const auto& connector : connectors) {
    ASSERT_OK_AND_ASSIGN(const RelFrameBundle window, connector->GetInput());
    EXPECT_EQ((*window[0].frame()->GetPayload<Samples>())->values.data(), storage);
  }
}

TEST_F(OutputPortTest, AnotherPortsPayloadGoesOnUnderANumberOfItsOwn) {
  TypedOutputPort<TestValue> port("out", source_);
  TypedInputPort<TestValue> input("in");
  const auto connector = std::make_shared<SimpleConnector>(&port, &input, nullptr);
  ASSERT_OK(connector->Connect());
  ASSERT_OK(connector->Start());
  const auto other_camera = std::make_shared<TimeDomain>("other sensor");
  // The numbers 70 and 71 differ from each other and from 0, so the checks below can tell which
  // one ended up where.
  const auto frame = std::make_shared<SharedPayloadFrame<TestValue>>(other_camera, /*is_frame_drop=*/false, 70, 71,
                                                                     std::make_shared<TestValue>());
  // The clone takes 0 as both its absolute and its original number, in the port's own time domain.
  port.SendRestampedClone(*frame, 0, MulticamRole::kFollower, /*flag=*/true);

  ASSERT_OK_AND_ASSIGN(const RelFrameBundle window, connector->GetInput());
  const Frame& sent = *window[0].frame();
  EXPECT_EQ(*sent.GetPayload<TestValue>(), *frame->GetPayload<TestValue>());
  EXPECT_EQ(sent.GetTimeDomain(), port.GetTimeDomain());
  EXPECT_EQ(sent.GetAbsoluteFrameNumber(), 0);
  EXPECT_EQ(sent.GetOriginalFrameNumber(), 0);
  ASSERT_OK_AND_ASSIGN(const MulticamRoutingInfo* const routing, sent.GetMulticamRoutingInfo());
  EXPECT_EQ(routing->multicam_role, MulticamRole::kFollower);
  // The number from before the restamping survives in the routing info.
  EXPECT_EQ(routing->pre_routing_info->absolute_frame_number, 70);
  EXPECT_EQ(sent.GetMulticamMarker(), MulticamRoutingInfo::kFlaggedMarker);
}

// A graph drops the frames of a node that has failed, and the nodes after it read their power mode.
TEST_F(OutputPortTest, ADroppedPowerModeIsAnUndefinedOne) {
  const FrameTypePattern pattern = FrameTypePattern::ForControlType(DpmFrame::control_type_id());
  OutputPort port("dpm_mode", pattern, source_);
  InputPort input("dpm_mode", pattern);
  const auto connector = std::make_shared<SimpleConnector>(&port, &input, nullptr);
  ASSERT_OK(connector->Connect());
  ASSERT_OK(connector->Start());
  const Frame::MulticamState multicam_state;
  for (const Frame::MulticamState* const state : {&multicam_state, static_cast<const Frame::MulticamState*>(nullptr)}) {
    // The comparison doubles as the frame number: 0 for the round with a state, 1 for the round
    // without, in the order the port must send them.
    port.SendOwnDrop(state == nullptr, state);
    ASSERT_OK_AND_ASSIGN(const RelFrameBundle window, connector->GetInput());
    EXPECT_EQ(GetPowerModeFromFrame(*window[0].frame()), PowerMode::kUndefined);
    // The multi-camera state arrives just when one was given, while the power mode is undefined
    // either way.
    EXPECT_EQ(window[0].frame()->GetMulticamState().ok(), state != nullptr);
  }
}

TEST_F(OutputPortTest, ReportsTheEndOfAFrameOnlyToTheAnalyzerOfItsTime) {
  struct Analyzer : CameraPerformanceAnalyzer {
    // Called from the fence's listener for unfinished frames. The expected text shows that the
    // drop of frame 0, which was done when sent, arrives here too.
    void RecordPortOutput(uint32_t, int64_t number, std::string_view, std::string_view, uint64_t,
                          bool failed) override {
      StrAppend(&ends, number, failed ? " failed;" : " done;");
    }
    std::string ends;
  } analyzer;
  auto port = std::make_unique<TypedOutputPort<TestWork>>("out", source_);
  // Returns the payload so that the caller can signal its fence later, even after the port is
  // gone.
  const auto send = [&](int64_t number) {
    const auto work = std::make_shared<TestWork>();
    port->SendPayload(number, work);
    return work;
  };
  port->SetPerformanceAnalyzer(&analyzer);
  port->SendDrop(0);
  send(1)->fence.Signal(InternalError("broken"));
  const auto of_old_session = send(2);
  // Setting the same analyzer again still closes the old report, so the end of frame 2 goes
  // unrecorded.
  port->SetPerformanceAnalyzer(&analyzer);
  of_old_session->fence.Signal(OkStatus());
  const auto of_old_port = send(3);
  // The destructor closes the report, so signalling frame 3 afterwards runs a listener that finds
  // no port.
  port.reset();
  of_old_port->fence.Signal(OkStatus());
  EXPECT_EQ(analyzer.ends, "0 done;1 failed;");
}

}  // namespace
}  // namespace rezaz

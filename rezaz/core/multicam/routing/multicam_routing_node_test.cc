/*
 * Checks the routing node against expectations worked out from the requests alone. A RoutingRun
 * draws a random history of leads, followers and standby cameras, gives each camera one source of
 * requests and one of frames, and feeds them in random order. Sinks must be attached before Run,
 * which sends everything. Each frame bears a mark made of its request and camera, so that a test
 * can compare what a sink got with what MadeBy expects. The follower timeout has a test of its
 * own, with arrival orders written by hand.
 */
#include "rezaz/core/multicam/routing/multicam_routing_node.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "platform/test_support/rounds.h"
#include "rezaz/fabric/test_support/manual_graph.h"

namespace rezaz {
namespace {

using enum MulticamRole;
using State = Frame::MulticamState;

constexpr auto kGroup = MulticamInputPortGroupId::kTestFeatureNodeGroup0;
constexpr int kRequests = 30;
constexpr int kDrop = -1;
const std::set<uint32_t> kCameras = {2, 3, 4};

struct Marked {
  int mark;
};

uint32_t CameraIn(MulticamRole role, const State& state) {
  return role == kLeader ? state.lead_camera_id : state.follower_camera_id;
}

// Leads and followers change at random, and the frames of all ports arrive in a random order.
class RoutingRun {
 public:
  // The whole history is drawn here and the order of arrival in Run, both from the seed, so the
  // seed printed by a failure is enough to repeat it.
  RoutingRun(const RoutingRule& rule, int seed) : random_(seed) {
    MulticamRoutingGroupConfig group = {.rule = rule};
    for (const uint32_t camera : kCameras) group.ports_per_camera[camera] = {"port"};
    node = graph_.Add<MulticamRoutingNode>("routing", MulticamRoutingNode::Options(), kCameras,
                                           MulticamRoutingConfig{{kGroup, group}});
    for (const uint32_t camera : kCameras) {
      const auto domain = std::make_shared<CameraTimeDomain>(camera);
      for (const InputProxy& input : {node->GetRequestInput(camera), node->GetInput(camera, kGroup, "port")}) {
        feeds_.push_back({camera, graph_.Add<SourceNode<Marked>>("source" + std::to_string(feeds_.size()), domain)});
        PortProxy::ConnectOrDie(input, feeds_.back().source->output());
      }
    }
    std::vector<uint32_t> order(kCameras.begin(), kCameras.end());
    for (int request = 0; request < kRequests; ++request) {
      if (random_() % 3 == 0) std::ranges::shuffle(order, random_);
      states.push_back({order[0], random_() % 3 == 0 ? State::kNoCamera : order[1], request});
      // The third gets a request as a camera does that goes to standby.
      for (const uint32_t camera : order) {
        if (camera == order[0] || camera == states.back().follower_camera_id || random_() % 4 == 0) {
          // The position in this list is the camera's own frame number, the value is the logical
          // camera's request. If camera 3 has the list 0, 3, 4, its frame 1 belongs to request 3.
          requests_of[camera].push_back(request);
        }
      }
    }
  }

  std::shared_ptr<SinkNode> Watch(const OutputProxy& output) { return graph_.AddSink(output); }

  // Of an output that carries the frames of both roles.
  std::shared_ptr<SinkNode> WatchPairs(const OutputProxy& output) {
    auto sink = graph_.Add<SinkNode>(output.port()->name() + "_sink",
                                     FrameTypePattern::MakeMulticamPattern(output.port()->frame_type_pattern()));
    CHECK_EQ(sink->input().MulticamConnectIfEnabled(output, /*max_num_followers=*/1), OkStatus());
    return sink;
  }

  void Run() {
    graph_.StartAll();
    while (!feeds_.empty()) {
      // A feed sends its own frames in order, but which feed goes next is random. So a frame may
      // come before its request, and one camera may run far ahead of another.
      const auto feed = feeds_.begin() + random_() % feeds_.size();
      const int request = requests_of[feed->camera][feed->sent];
      feed->source->port.SendPayload(feed->sent++, Marked{Mark(feed->camera, request)},
                                     StatusOr<State>(states[request]));
      // Removing the feeds that are done is what ends the loop; the iterator must not be used
      // after this.
      if (feed->sent == requests_of[feed->camera].size()) feeds_.erase(feed);
      graph_.RunUntilIdle();
    }
  }

  // A negative request lies before the start, where delayed feedback first looks. It yields a
  // drop, as does a request without a follower.
  int MadeBy(MulticamRole role, int request) const {
    if (request < 0 || CameraIn(role, states[request]) == State::kNoCamera) return kDrop;
    return Mark(CameraIn(role, states[request]), request);
  }

  std::vector<State> states;
  std::map<uint32_t, std::vector<int>> requests_of;
  std::shared_ptr<MulticamRoutingNode> node;

 private:
  struct Feed {
    uint32_t camera;
    std::shared_ptr<SourceNode<Marked>> source;
    size_t sent = 0;
  };

  // Request 7 of camera 3 gives 73. The marks are distinct as long as camera numbers stay below
  // 10.
  static int Mark(uint32_t camera, int request) { return request * 10 + camera; }

  std::mt19937 random_;
  ManualGraph graph_;
  std::vector<Feed> feeds_;
};

int MarkOf(const Frame& frame) { return frame.IsFrameDrop() ? kDrop : frame.GetPayload<Marked>().value()->mark; }

std::vector<int> MarksIn(const SinkNode& sink) {
  std::vector<int> marks;
  for (const auto& frame : sink.frames) {
    // Numbers must run 0, 1, 2 and so on without a gap or repeat, drops included.
    EXPECT_EQ(frame->GetAbsoluteFrameNumber(), std::ssize(marks));
    marks.push_back(MarkOf(*frame));
  }
  return marks;
}

// With lead to lead and a delay of 2, the camera that leads request 5 gets the frame of whichever
// camera led request 3, marked 34 if that was camera 4. Another camera that has request 5 gets a
// drop for it.
TEST(MulticamRoutingNode, FeedbackReachesTheCameraInTheRoleAndAllOthersGetDrops) {
  for (const FeedbackSettings feedback :
       {FeedbackSettings{kLeader, kFollower}, {kFollower, kLeader, 1}, {kLeader, kLeader, 1}, {kLeader, kLeader, 2}}) {
    for (int seed = 0; seed < platform::Rounds(200); ++seed) {
      RoutingRun run({.feedback_settings = feedback}, seed);
      std::map<uint32_t, std::shared_ptr<SinkNode>> sinks;
      for (const uint32_t camera : kCameras) sinks[camera] = run.Watch(run.node->GetOutput(kGroup, "port", camera));
      run.Run();
      for (const auto& [camera, sink] : sinks) {
        std::vector<int> expected;
        for (const int request : run.requests_of[camera]) {
          const bool receives = CameraIn(feedback.output, run.states[request]) == camera;
          expected.push_back(receives ? run.MadeBy(feedback.input, request - feedback.delay) : kDrop);
        }
        EXPECT_EQ(MarksIn(*sink), expected) << "seed " << seed << ", camera " << camera;
      }
      // The frames of the last requests are still held for later ones that would take them: with a
      // delay of 2, those of requests 28 and 29.
      EXPECT_EQ(run.node->CountPendingFrames(), feedback.delay);
    }
  }
}

// There is one entry for each of the 30 requests, whichever camera led it, because these outputs
// count by the logical camera.
TEST(MulticamRoutingNode, AMergedNodeGetsLeadAndFollowerByTheLogicalCamerasNumbers) {
  for (int seed = 0; seed < platform::Rounds(200); ++seed) {
    RoutingRun run({.has_merged_feature_node_output = true}, seed);
    std::map<MulticamRole, std::shared_ptr<SinkNode>> sinks;
    for (const auto role : {kLeader, kFollower})
      sinks[role] = run.Watch(run.node->GetMergedOutput(kGroup, "port", role));
    run.Run();
    for (const auto& [role, sink] : sinks) {
      std::vector<int> expected;
      for (int request = 0; request < kRequests; ++request) expected.push_back(run.MadeBy(role, request));
      EXPECT_EQ(MarksIn(*sink), expected) << "seed " << seed;
    }
    EXPECT_EQ(run.node->CountPendingFrames(), 0);
  }
}

// A camera on standby gets a pair of drops, and a lead without a follower gets its own frame and a
// drop.
TEST(MulticamRoutingNode, LeadAndFollowerEachGetTheFramesOfBothByTheirOwnNumbers) {
  for (int seed = 0; seed < platform::Rounds(200); ++seed) {
    RoutingRun run({}, seed);
    std::map<uint32_t, std::shared_ptr<SinkNode>> sinks;
    for (const uint32_t camera : kCameras) sinks[camera] = run.WatchPairs(run.node->GetOutput(kGroup, "port", camera));
    run.Run();
    for (const auto& [camera, sink] : sinks) {
      std::vector<std::pair<int, int>> expected, received;
      for (const int request : run.requests_of[camera]) {
        const State& state = run.states[request];
        const bool takes_part = state.lead_camera_id == camera || state.follower_camera_id == camera;
        expected.emplace_back(takes_part ? run.MadeBy(kLeader, request) : kDrop,
                              takes_part ? run.MadeBy(kFollower, request) : kDrop);
      }
      for (const auto& pair : sink->frames) {
        received.emplace_back(MarkOf(*(*pair->GetMulticamPayload(kLeader))->frame()),
                              MarkOf(*(*pair->GetMulticamPayload(kFollower))->frame()));
      }
      EXPECT_EQ(received, expected) << "seed " << seed << ", camera " << camera;
    }
    EXPECT_EQ(run.node->CountPendingFrames(), 0);
  }
}

TEST(MulticamRoutingNode, TheLeadGoesOnWithADropWhenTheFollowerIsLate) {
  constexpr uint32_t kLead = 2, kLate = 4;
  // In the first case l starts the clock of request 0, and F, the next arrival, finds 1 ns passed
  // and sets off the drop. The late f is still paired with request 0 and goes nowhere, so the
  // second f counts for request 1 and is there before L asks for it. In the third case request 0
  // has nothing before it, request 1 gives up on the follower's frame of request 0, and request 2
  // gets that of request 1.
  const struct {
    std::optional<FeedbackSettings> feedback;  // none: a merged node
    std::string_view arrivals;                 // requests of lead and follower, and in small letters their frames
    std::vector<int> marks;                    // of the follower's frames
  } kCases[] = {
      {std::nullopt, "LlFfFfLl", {kDrop, 1}},
      {FeedbackSettings{kFollower, kLeader}, "LFfFfL", {kDrop, 1}},
      {FeedbackSettings{kFollower, kLeader, 1}, "LFLfFfL", {kDrop, kDrop, 1}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.arrivals);
    const RoutingRule rule = {.has_merged_feature_node_output = !c.feedback,
                              .feedback_settings = c.feedback,
                              .follower_timeout = Nanoseconds(1)};
    ManualGraph graph;
    const auto node = graph.Add<MulticamRoutingNode>(
        "routing", MulticamRoutingNode::Options(), std::set{kLead, kLate},
        MulticamRoutingConfig{{kGroup, {.ports_per_camera = {{kLead, {"port"}}, {kLate, {"port"}}}, .rule = rule}}});
    std::map<char, std::shared_ptr<SourceNode<Marked>>> sources;
    for (const auto& [arrival, input] : std::map<char, InputProxy>{{'L', node->GetRequestInput(kLead)},
                                                                   {'l', node->GetInput(kLead, kGroup, "port")},
                                                                   {'F', node->GetRequestInput(kLate)},
                                                                   {'f', node->GetInput(kLate, kGroup, "port")}}) {
      sources[arrival] = graph.Add<SourceNode<Marked>>(std::string(1, arrival));
      PortProxy::ConnectOrDie(input, sources[arrival]->output());
    }
    const auto sink = graph.AddSink(c.feedback ? node->GetOutput(kGroup, "port", kLead)
                                               : node->GetMergedOutput(kGroup, "port", kFollower));
    graph.StartAll();
    std::map<char, int> sent;
    for (const char arrival : c.arrivals) {
      // Counted for each letter, so the second f is the follower's frame 1, made for request 1.
      const int request = sent[arrival]++;
      sources[arrival]->port.SendPayload(request, Marked{request}, StatusOr<State>(State{kLead, kLate, request}));
      graph.RunUntilIdle();
    }
    EXPECT_EQ(MarksIn(*sink), c.marks);
  }
}

// Without a delay the lead would need its own frame of a request as input for that same request. A
// delay of 1 or 2, as in the feedback test, breaks the circle.
TEST(MulticamRoutingNode, RefusesANodeThatWouldWaitForItself) {
  const MulticamRoutingGroupConfig group = {.rule = {.feedback_settings = FeedbackSettings{kLeader, kLeader}}};
  EXPECT_EQ(MulticamRoutingNode::Make("routing", {}, kCameras, {{kGroup, group}}).status().code(),
            StatusCode::kInvalidArgument);
}

}  // namespace
}  // namespace rezaz

/*
 * Plays the holders of three cameras against a real sequencer: requests go in, signalled fences
 * show which cameras may run, and finishing a run resets its fence and reports it. The tests
 * compare the cameras released after each step with the order asked for, and check which reports
 * are refused.
 */
#include "rezaz/fabric/node/node_instance_sequencer.h"

#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using enum OrderingLogicOrder;

CameraId Camera(uint32_t number) { return CameraId(nullptr, number, number); }

// Instances for the cameras 0 to 2, played as their holders would.
class Instances {
 public:
  explicit Instances(OrderingLogic logic) : sequencer(logic) {
    for (uint32_t camera = 0; camera < 3; ++camera) fences_.push_back(sequencer.AddCameraId({camera, "af", "group"}));
  }

  void Request(uint32_t id, uint32_t leader, uint32_t follower, absl::flat_hash_set<CameraId> others = {}) {
    sequencer.OnMulticamInfo({id, Camera(leader), {Camera(follower)}, std::move(others)});
  }

  void Finish(uint32_t camera) {
    // Before the report, which may signal this very fence again: with the leader first, camera 1
    // follows in request 10 and leads 11, so its report releases it anew. A later reset would wipe
    // that signal out.
    fences_[camera]->ResetFence();
    EXPECT_OK(sequencer.RecordProcessInputDone(camera, runs_[camera]++));
  }

  // One digit for each camera that may run, in ascending order.
  std::string Released() const {
    std::string cameras;
    for (size_t camera = 0; camera < fences_.size(); ++camera) {
      if (fences_[camera]->IsSignaled()) StrAppend(&cameras, camera);
    }
    return cameras;
  }

  NodeInstanceSequencer sequencer;

 private:
  std::vector<std::shared_ptr<SoftwareFence>> fences_;
  int64_t runs_[3] = {};
};

TEST(NodeInstanceSequencerTest, ReleasesInstancesInTheOrderAskedFor) {
  // Camera 0 leads the first request and 1 the second, in which 2 takes part too. The lowest released one finishes.
  const std::pair<OrderingLogic, const char*> cases[] = {
      {{kLeaderFirst, false}, "0 1 12 02 2"},  {{kFollowersFirst, false}, "1 0 02 12 2"},
      {{kUnordered, false}, "01 1 012 12 2"},  {{kLeaderFirst, true}, "02 12 12 02 2"},
      {{kUnordered, true}, "012 012 12 12 2"},
  };
  for (const auto& [logic, expected] : cases) {
    Instances instances(logic);
    instances.Request(10, 0, 1);
    instances.Request(11, 1, 0, {Camera(2)});
    // Each step notes who is released and finishes the first of them. In the first case 0 leads, 1
    // follows, then the second request lets 1 and 2 go together, and 0 comes after 1. The loop
    // ends when no fence is signalled, so work that got stuck would leave the text too short.
    std::vector<std::string> steps;
    while (!instances.Released().empty()) instances.Finish(steps.emplace_back(instances.Released())[0] - '0');
    EXPECT_EQ(StrJoin(steps, " "), expected);
  }
}

TEST(NodeInstanceSequencerTest, PassesOverCamerasWithoutAnInstance) {
  Instances instances({});
  // Neither camera has an instance, so this request leaves no work behind that could hold up the
  // next one.
  instances.Request(10, 7, 8);
  EXPECT_EQ(instances.Released(), "");
  // The missing leader is not waited for.
  instances.Request(11, 7, 1);
  EXPECT_EQ(instances.Released(), "1");
}

TEST(NodeInstanceSequencerTest, TellsWhatACameraWaitsFor) {
  Instances instances({});
  instances.Request(10, 0, 1);
  instances.Request(11, 0, 1);
  instances.Request(12, 0, 2);
  EXPECT_EQ(instances.sequencer.GetBlockingWork(0), BlockingWork());
  instances.Finish(0);
  // Camera 0 still has requests 11 and 12 before it, and camera 1 has 10 and 11; only the earliest
  // of each is named, with its frame number.
  EXPECT_EQ(instances.sequencer.GetBlockingWork(2), (BlockingWork{{0, {11, 1}}, {1, {10, 0}}}));
}

TEST(NodeInstanceSequencerTest, AcceptsOnlyTheRunThatItReleasedAndCountsAnewAfterAReset) {
  Instances instances({kLeaderFirst, true});
  NodeInstanceSequencer& sequencer = instances.sequencer;
  instances.Request(10, 0, 1);
  EXPECT_THAT(sequencer.RecordProcessInputDone(1, 0),
              StatusIs(StatusCode::kFailedPrecondition, HasSubstr("not running")));
  EXPECT_THAT(sequencer.RecordProcessInputDone(0, 4),
              StatusIs(StatusCode::kFailedPrecondition, HasSubstr("batch mode")));
  // Releases camera 1, which is still running when the reset comes.
  instances.Finish(0);

  sequencer.Reset();
  instances.Request(0, 0, 1);
  // The fence of camera 1 is still signalled from before, but its work is forgotten and the new
  // one waits for camera 0.
  EXPECT_FALSE(sequencer.RecordProcessInputDone(1, 0).ok());
  // Frame 0 again, where without the reset it would be 1. `Finish` has counted on and cannot be
  // used here.
  EXPECT_OK(sequencer.RecordProcessInputDone(0, 0));
  EXPECT_DEATH(instances.Request(1, 0, 0), "CameraId 0 is repeated in request 1");
}

}  // namespace
}  // namespace rezaz

/*
 * Runs one node in a ManualGraph between a feeding source and a sink for each output, then checks
 * what arrived. NodeTrial wires and starts the graph in its constructor; its sending methods queue
 * frames and run the graph until idle, with next_frame_ numbering the frames across all phases.
 * The sinks keep everything from frame 0 on, so the one check at the end covers all phases
 * together and has to come last.
 */
#include "rezaz/fabric/test_support/node_contract.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/test_support/manual_graph.h"
#include "rezaz/fabric/test_support/pairing_node.h"

namespace rezaz {
namespace {

constexpr int kWindowsToRecover = 12;  // more than any feedback reaches back
constexpr Duration kPatience = Seconds(20);

// An input that takes the frames of one camera.
struct FedInput {
  InputProxy input;
  const InputFeed* feed;  // null: only drops
};

// One output for each input.
class FeedingNode : public Node {
 public:
  explicit FeedingNode(const std::vector<FedInput>& inputs) : Node("feeds") {
    std::vector<OutputPort*> outputs;
    for (const FedInput& fed : inputs) {
      // The input group keeps pointers to the ports, and a deque does not move its elements when
      // it grows at the end.
      outputs.push_back(&ports.emplace_back(fed.input.port()->name(), fed.input.port()->frame_type_pattern(), source));
    }
    AddInputGroup({}, outputs);
  }

  std::string GetClassName() const override { return "FeedingNode"; }
  bool IsSourceNode() const override { return true; }

  TimeDomainHolder source{std::make_shared<CameraTimeDomain>(0)};
  std::deque<OutputPort> ports;
};

class NodeTrial {
 public:
  NodeTrial(const std::shared_ptr<Node>& node, const std::vector<InputFeed>& feeds, std::function<void()> after_frames)
      : after_frames_(std::move(after_frames)) {
    graph_.AddNode(node);
    for (InputPort* input : node->input_ports()) {
      const auto feed = std::ranges::find(feeds, input, &InputFeed::input);
      // Points into the caller's feeds, which must therefore outlive the trial.
      AddInput({node.get(), input}, feed != feeds.end() ? &*feed : nullptr);
      const WindowParams& window = input->window_params();
      batch_size_ = std::max(batch_size_, window.skip);
      // Counts the frames past its own batch that a window needs before it can run. Size 3, skip 1
      // and offset 0 give 2; a plain batch with size 8 and skip 8 gives 0.
      look_ahead_ = std::max(look_ahead_, window.offset.GetValue() + window.size - window.skip);
    }
    feeding_ = graph_.Add<FeedingNode>(inputs_);
    for (size_t i = 0; i < inputs_.size(); ++i) {
      PortProxy::ConnectOrDie(inputs_[i].input, OutputProxy(feeding_.get(), &feeding_->ports[i]));
    }
    for (OutputPort* output : node->output_ports()) {
      // Asynchronous sinks take frames that are still in work, so a fence that never signals shows
      // up in the final check instead of holding back the sink.
      sinks_.push_back(graph_.AddSink({node.get(), output}, {.asynchronous = true}));
    }
    graph_.StartAll();
  }

  // Of a batch, `lost` loses the last frame.
  void Send(int windows, PowerMode mode = PowerMode::kUndefined, const FedInput* lost = nullptr) {
    for (int frame = 0; frame < windows * batch_size_; ++frame) {
      const bool ends_batch = (frame + 1) % batch_size_ == 0;
      // The mode goes out with the first batch only; later frames carry kUndefined.
      Queue(frame < batch_size_ ? mode : PowerMode::kUndefined, ends_batch ? lost : nullptr);
      Run();
    }
  }

  void SendInStandby(int windows) {
    // Queued without running in between, so the node meets all these windows at once.
    for (int frame = 0; frame < windows * batch_size_; ++frame) Queue(PowerMode::kStandby, nullptr, /*lose_all=*/true);
    Run();
  }

  void SendAndFlush() {
    // Two batches are left waiting, so that the flush finds work the node has not yet started.
    for (int frame = 0; frame < 2 * batch_size_; ++frame) Queue(PowerMode::kUndefined, nullptr);
    // Feed sends each payload with its frame number as the request number too, so the last number
    // serves for both in the mark.
    const auto request = static_cast<uint32_t>(next_frame_ - 1);
    const std::shared_ptr<TimeDomain>& domain = feeding_->source.domain();
    graph_.Flush({{domain, FlushMark{domain, next_frame_ - 1, request}}});
    Run();
  }

  // An input for two cameras loses first the lead's frame and later the follower's. Whoever loses it says why, and the
  // node that misses it has nothing to warn of: so it is at every flush.
  void LoseEachInputInTurn() {
    for (const FedInput& fed : inputs_) {
      if (fed.feed == nullptr) continue;
      const LogCapture log(android::base::WARNING);
      Send(1, PowerMode::kUndefined, &fed);
      // A window that reaches back may meet the lost frame only now, so the log is still captured
      // during this good batch.
      Send(1);
      EXPECT_EQ(log.text(), "") << "without a frame of " << fed.input;
    }
  }

  int64_t next_frame() const { return next_frame_; }

  void ExpectEveryFrameAndPayloadsFrom(int64_t first_good_frame) const {
    // A node without outputs has nothing to judge by and passes. Otherwise one usable frame at one
    // sink is enough.
    bool works = sinks_.empty();
    for (const auto& sink : sinks_) {
      SCOPED_TRACE(sink->GetInstanceName());
      // Windows that look past the last frame sent cannot run, so whole batches may be missing at
      // the end. With a look-ahead of 3 and batches of 8, (3 + 7) / 8 * 8 allows 8 missing frames.
      EXPECT_GE(std::ssize(sink->frames), next_frame_ - (look_ahead_ + batch_size_ - 1) / batch_size_ * batch_size_);
      int64_t expected = 0;
      for (const auto& frame : sink->frames) {
        // Counting up from 0 catches gaps, repeats and wrong order alike. As expected is already
        // one ahead afterwards, the comparison below holds from first_good_frame itself on.
        EXPECT_EQ(frame->GetAbsoluteFrameNumber(), expected++);
        ASSERT_TRUE(frame->WaitForDone(kPatience).has_value()) << "frame " << expected - 1 << " stays pending";
        works |= expected > first_good_frame && frame->IsUsable();
      }
    }
    EXPECT_TRUE(works) << "only drops from frame " << first_good_frame << " on";
  }

 private:
  void AddInput(const InputProxy& input, const InputFeed* feed) {
    if (!input.port()->frame_type_pattern().IsMulticamPattern()) return inputs_.push_back({input, feed});
    const auto pair = graph_.Add<PairingNode>(*input.port());
    // An input for two cameras becomes two fed inputs with the same feed, so that each camera's
    // frame can be lost by itself. The pairing node must be in the graph before it connects.
    pair->ConnectTo(input);
    inputs_.push_back({pair->lead(), feed});
    inputs_.push_back({pair->follower(), feed});
  }

  void Queue(PowerMode mode, const FedInput* lost, bool lose_all = false) {
    const int64_t number = next_frame_++;
    for (size_t i = 0; i < inputs_.size(); ++i) {
      OutputPort& source = feeding_->ports[i];
      // Tested first, so that a power-mode port gets its mode even without a feed and when all
      // other inputs lose their frame.
      if (source.is_dpm_port()) {
        source.Send(std::make_shared<DpmFrame>(source.GetTimeDomain(), number, mode, PowerModeUpdateInfo()));
      } else if (inputs_[i].feed == nullptr || &inputs_[i] == lost || lose_all) {
        source.SendOwnDrop(number, nullptr);
      } else {
        inputs_[i].feed->send(source, number);
      }
    }
  }

  void Run() {
    do {
      // Called before each round, since finishing device work may make groups ready again. The
      // loop ends when a round that follows the callback runs nothing.
      if (after_frames_) after_frames_();
    } while (graph_.RunUntilIdle() > 0);
  }

  const std::function<void()> after_frames_;
  ManualGraph graph_;
  std::vector<FedInput> inputs_;
  std::shared_ptr<FeedingNode> feeding_;
  std::vector<std::shared_ptr<SinkNode>> sinks_;
  int32_t batch_size_ = 1;
  int32_t look_ahead_ = 0;
  int64_t next_frame_ = 0;
};

}  // namespace

void ExpectAnswersEveryFrame(const std::shared_ptr<Node>& node, const std::vector<InputFeed>& feeds,
                             const std::function<void()>& after_frames) {
  NodeTrial trial(node, feeds, after_frames);
  trial.Send(2, PowerMode::kNormal);
  trial.LoseEachInputInTurn();
  trial.SendInStandby(2);
  trial.Send(2, PowerMode::kNormal);
  trial.SendAndFlush();
  // Only frames sent after the flush count as proof that the node works again. With batches of one
  // and a single fed input, the five phases before it send 2 frames each, so this is 10.
  const int64_t after_flush = trial.next_frame();
  trial.Send(kWindowsToRecover);
  trial.ExpectEveryFrameAndPayloadsFrom(after_flush);
}

}  // namespace rezaz

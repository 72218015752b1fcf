// Runs one node without threads, and feeds it frame by frame. An input that the test does not name gets a drop:
//
//   FedNode fed(node);
//   fed.Put(node->request(), AeRequest()).Advance();
//   EXPECT_NE(fed.Last<ExposureConfig>(node->exposure_config()), nullptr);
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/test_support/manual_graph.h"

namespace rezaz {

class FedNode {
 public:
  // Starts the node, which is in no graph yet. `edges` feed inputs from the node itself, or from sources in `domain`.
  explicit FedNode(const std::shared_ptr<Node>& node, const std::vector<std::pair<InputProxy, OutputProxy>>& edges = {},
                   std::shared_ptr<TimeDomain> domain = std::make_shared<CameraTimeDomain>(0));

  // For the next frame: a value, or a std::shared_ptr of the port's type.
  template <typename Payload>
  FedNode& Put(const InputProxy& input, Payload payload) {
    OutputPort& port = *feeds_->ports.at(input.port());
    if (multicam_state.has_value()) {
      port.SendPayload(next_frame_, next_frame_, std::move(payload), *multicam_state);
    } else {
      port.SendPayload(next_frame_, next_frame_, std::move(payload));
    }
    return *this;
  }

  // Completes that many frames, of which the first announces `mode`, and runs what is ready.
  void Advance(int frames = 1, PowerMode mode = PowerMode::kUndefined);

  const std::vector<std::shared_ptr<Frame>>& Sent(const OutputProxy& output) const;

  // Null for a drop.
  template <typename T>
  const T* Last(const OutputProxy& output) const {
    CHECK(!Sent(output).empty()) << output << " has sent nothing";
    return Sent(output).back()->GetPayload<T>().value_or(nullptr);
  }

  // "x" for each payload and "-" for each drop.
  std::string Pattern(const OutputProxy& output) const;

  ManualGraph graph;
  std::optional<Frame::MulticamState> multicam_state;  // of the payloads from now on

 private:
  class Feeds : public Node {
   public:
    Feeds(const std::vector<InputPort*>& inputs, std::shared_ptr<TimeDomain> domain);
    std::string GetClassName() const override { return "Feeds"; }
    bool IsSourceNode() const override { return true; }

    TimeDomainHolder source;
    std::map<const InputPort*, std::unique_ptr<OutputPort>> ports;
  };

  std::shared_ptr<Feeds> feeds_;
  std::map<const OutputPort*, std::shared_ptr<SinkNode>> sinks_;
  int64_t next_frame_ = 0;
};

}  // namespace rezaz

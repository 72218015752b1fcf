// Stands before an input that takes the frames of two cameras, as the routing of a logical camera does.
#pragma once

#include <optional>
#include <string>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/ports/output_port.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

class PairingNode : public Node {
 public:
  explicit PairingNode(const InputPort& consumer)
      : Node(consumer.name() + "_pair"),
        lead_("lead", consumer.frame_type_pattern().GetPerCameraPattern()),
        follower_("follower", lead_.frame_type_pattern()),
        pair_("pair", lead_.frame_type_pattern(), lead_) {
    AddInputGroup({&lead_, &follower_}, {&pair_});
  }

  // When both are in a graph.
  void ConnectTo(const InputProxy& consumer) {
    CHECK_EQ(consumer.MulticamConnectIfEnabled({this, &pair_}, /*max_num_followers=*/1), OkStatus());
  }

  InputProxy lead() { return {this, &lead_}; }
  InputProxy follower() { return {this, &follower_}; }

  std::string GetClassName() const override { return "PairingNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override {
    for (const auto& [input, role] :
         {std::pair(&lead_, MulticamRole::kLeader), std::pair(&follower_, MulticamRole::kFollower)}) {
      ASSIGN_OR_RETURN(const auto frame, GetSingleFrame(*input, inputs));
      pair_.Send(frame->CloneWithMulticamState(std::nullopt, role, std::nullopt, /*flag=*/false));
    }
    return OkStatus();
  }

 private:
  InputPort lead_;
  InputPort follower_;
  OutputPort pair_;
};

}  // namespace rezaz

// The ports by which the instances of one 3A node, one for each camera of a logical camera, take turns. A run waits for
// the tokens of the runs that must come before it, and sends its own when its algorithm is done.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

// A node puts the ports that it uses into its group; the others stay silent.
template <typename Token>
class LeadFollowerExchange {
 public:
  // `algorithm` begins the names of the ports: "awb".
  LeadFollowerExchange(const std::string& algorithm, uint32_t camera_id, int32_t batch_size, InputPort& request)
      : input_from_lead_to_follower(algorithm + "_input_from_lead_to_follower_", {.skip = batch_size}),
        input_from_lead_to_lead(algorithm + "_input_from_lead_to_lead_", {.skip = batch_size}),
        input_from_follower_to_lead(algorithm + "_input_from_follower_to_lead_", {.skip = batch_size}),
        output_from_lead_to_follower(algorithm + "_output_from_lead_to_follower_", request),
        output_from_lead_to_lead(algorithm + "_output_from_lead_to_lead_", request),
        output_from_follower_to_lead(algorithm + "_output_from_follower_to_lead_", request),
        camera_id_(camera_id) {}

  // Before the work, so that nobody waits for the token of a role that this camera does not have.
  void DropForOtherRoles(NodeRun& run) {
    ForEachOutput(run, [&](TypedOutputPort<Token>& port, bool has_role) {
      if (!has_role) run.Drop(port, run.batch_size() - 1);
    });
  }

  // After the work. A run that fails leaves this out, and so sends drops.
  void SendTokens(NodeRun& run) {
    ForEachOutput(run, [&](TypedOutputPort<Token>& port, bool has_role) {
      if (has_role) run.SendToBatch(port, Token());
    });
  }

  TypedInputPort<Token> input_from_lead_to_follower;
  TypedInputPort<Token> input_from_lead_to_lead;
  TypedInputPort<Token> input_from_follower_to_lead;
  TypedOutputPort<Token> output_from_lead_to_follower;
  TypedOutputPort<Token> output_from_lead_to_lead;
  TypedOutputPort<Token> output_from_follower_to_lead;

 private:
  // A run without a multi-camera state has no role.
  template <typename Visitor>
  void ForEachOutput(const NodeRun& run, Visitor visit) {
    const std::optional<Frame::MulticamState> state = run.GetMulticamState();
    const bool is_lead = state.has_value() && state->lead_camera_id == camera_id_;
    visit(output_from_lead_to_follower, is_lead);
    visit(output_from_lead_to_lead, is_lead);
    visit(output_from_follower_to_lead, state.has_value() && state->follower_camera_id == camera_id_);
  }

  const uint32_t camera_id_;
};

}  // namespace rezaz

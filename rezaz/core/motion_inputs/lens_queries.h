// Asks what a camera's lens does during each frame, for the nodes that undo it: how focus moves it, and how its
// stabiliser shifts it.
#pragma once

#include <cstdint>

#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/ois/ois_controller.h"
#include "rezaz/core/motion_inputs/sampling_window.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

// A member of its node. Not thread-safe.
class LensQueries {
 public:
  struct Lens {
    ActuatorController* actuator;  // null: focus is not asked for
    OisPowerHandle* stabiliser;    // null: nor is this
    TypedOutputPort<ActuatorReadoutPacket>& focus_output;
    TypedOutputPort<OisSamplePacket>& stabiliser_output;
  };

  explicit LensQueries(const Node& node) : node_(node) {}

  // Sends the answers, which are complete at the end of their interval. One that cannot be had is a log line and a
  // drop, and costs the other nothing. Of the stabiliser's samples each belongs to one frame, and those between frames
  // to none.
  void Ask(NodeRun& run, const Lens& lens, const SamplingInterval& focus, const SamplingInterval& stabiliser);

  // For the node's stop.
  void Reset() { window_.Reset(); }

 private:
  const Node& node_;
  SamplingWindow window_;   // of the stabiliser
  int64_t next_frame_ = 0;  // unless frames are lost
};

}  // namespace rezaz

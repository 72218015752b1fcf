// Turns the tuning tree of a block into its parameters for one frame, for the tuning provider.
//
// Each level of the tree divides one coordinate of the camera state into ranges. The range that holds the frame's
// coordinate gets the level's whole weight; between two ranges the weight is shared by distance; beyond the ends the
// nearest range gets it. The result is the weighted sum of the leaves (interpolator_internals.h has the rules).
//
// Keeps no state; calls with different outputs may run at the same time.
#pragma once

#include <google/protobuf/message.h>

#include "rezaz/api/status/status.h"
#include "rezaz_iq/z3_shared/protos/camera_state.pb.h"
#include "rezaz_iq/z3_shared/protos/tuning_tree.pb.h"

namespace rezaz {

// The type of `out_dynamic_msg`, an object of a generated class, says what the leaves must hold. Whatever is wrong with
// the tree is InvalidArgument; the output is then not to be used.
Status InterpolateTuningTree(const zeruzeve::TuningTree& tree, const zeruzeve::CameraState& camera_state,
                             google::protobuf::Message* out_dynamic_msg);

// The coordinate that a level of this type divides; 0 if it is not set. InvalidArgument for a type that has none.
StatusOr<float> GetLevelCoordinate(const zeruzeve::LevelCoordinates& coordinates, zeruzeve::Level::Type type);

}  // namespace rezaz

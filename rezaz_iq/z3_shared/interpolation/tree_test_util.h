// Builds small tuning trees for tests and benchmarks.
#pragma once

#include <google/protobuf/message.h>

#include <initializer_list>

#include "rezaz_iq/z3_shared/protos/camera_state.pb.h"
#include "rezaz_iq/z3_shared/protos/tuning_tree.pb.h"

namespace rezaz {

// The node has neither a parameter nor a child level, so by itself it is not a usable leaf.
inline zeruzeve::Node MakeNode(float lower, float upper) {
  zeruzeve::Node node;
  node.set_lower(lower);
  node.set_upper(upper);
  return node;
}

// PackFrom stores the type name and the serialized bytes, so later changes to `parameters` do not
// reach the node.
inline zeruzeve::Node MakeLeaf(float lower, float upper, const google::protobuf::Message& parameters) {
  zeruzeve::Node node = MakeNode(lower, upper);
  node.mutable_dynamic_param()->PackFrom(parameters);
  return node;
}

inline zeruzeve::Node MakeBranch(float lower, float upper, zeruzeve::Level child) {
  zeruzeve::Node node = MakeNode(lower, upper);
  *node.mutable_child_level() = std::move(child);
  return node;
}

// The elements of an initializer list are const and are copied, so a caller can use the same node
// in several levels.
inline zeruzeve::Level MakeLevel(zeruzeve::Level::Type type, std::initializer_list<zeruzeve::Node> nodes) {
  zeruzeve::Level level;
  level.set_type(type);
  level.mutable_nodes()->Add(nodes.begin(), nodes.end());
  return level;
}

// Even an empty `top` makes dynamic_top_level present, which differs from a default TuningTree.
inline zeruzeve::TuningTree MakeTree(zeruzeve::Level top) {
  zeruzeve::TuningTree tree;
  *tree.mutable_dynamic_top_level() = std::move(top);
  return tree;
}

// `cct` is the coordinate of CCT levels and `gain` that of GAIN levels.
inline zeruzeve::CameraState MakeState(float cct, float gain = 0) {
  zeruzeve::CameraState state;
  state.mutable_level_coordinates()->set_cct(cct);
  state.mutable_level_coordinates()->set_real_gain(gain);
  return state;
}

}  // namespace rezaz

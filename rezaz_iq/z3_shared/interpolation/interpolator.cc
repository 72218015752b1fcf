/*
 * Walks a tuning tree from the top level down and sums the leaves it reaches, weighted, into one
 * message. The output's type name selects the routines that scale and add. At each level a
 * coordinate of the camera state picks one node, or two neighbours that split the weight, and the
 * walk goes down into them until it meets leaves. The first leaf is parsed into the output itself,
 * later ones into a scratch message that is then added, so the order of the visits matters.
 */
#include "rezaz_iq/z3_shared/interpolation/interpolator.h"

#include <absl/container/flat_hash_map.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string_view>

#include "rezaz/api/strings/strings.h"
#include "rezaz_iq/z3_shared/interpolation/interpolator_internals.h"

namespace rezaz {
namespace {

using ::google::protobuf::Message;
using ::zeruzeve::Level;
using ::zeruzeve::LevelCoordinates;
using ::zeruzeve::Node;

// Ties a level type to the getter of its coordinate. The getter must return float itself, since
// pointers to members do not convert between return types.
struct Axis {
  Level::Type type;
  float (LevelCoordinates::*coordinate)() const;
};

// A level type without a row here is an error when a level of that type is reached.
constexpr Axis kAxes[] = {
    {Level::LED, &LevelCoordinates::led_influence},
    {Level::CCT, &LevelCoordinates::cct},
    {Level::BV, &LevelCoordinates::bv},
    {Level::GAIN, &LevelCoordinates::real_gain},
    {Level::EXP_RATIO, &LevelCoordinates::exp_ratio},
    {Level::SCALER_RATIO, &LevelCoordinates::scaler_ratio},
    {Level::MIRED_CCT, &LevelCoordinates::mired_cct},
    {Level::PRE_SCALER_RATIO, &LevelCoordinates::pre_scaler_ratio},
    {Level::FRAME_COUNT, &LevelCoordinates::frame_count},
    {Level::EXPOSURE_TIME_MSECS, &LevelCoordinates::exposure_time_msecs},
    {Level::DRC_GAIN, &LevelCoordinates::drc_gain},
    {Level::DARK_BOOST, &LevelCoordinates::dark_boost},
    {Level::PORTRAIT_GAIN, &LevelCoordinates::portrait_gain},
    {Level::LTM_DIGITAL_GAIN, &LevelCoordinates::ltm_digital_gain},
    {Level::LENS_POSITION, &LevelCoordinates::lens_position},
    {Level::ZAVAV_RATIO, &LevelCoordinates::zavav_ratio},
    {Level::SENSOR_JUNCTION_TEMPERATURE, &LevelCoordinates::sensor_junction_temperature},
    {Level::DEVICE_SKIN_TEMPERATURE, &LevelCoordinates::device_skin_temperature},
    {Level::COLOR_CHECKER_SCENE_CONFIDENCE, &LevelCoordinates::color_checker_scene_confidence},
    {Level::AMBERLYN_VALUE, &LevelCoordinates::amberlyn_value},
    {Level::INV_SCALER_RATIO, &LevelCoordinates::inv_scaler_ratio},
    {Level::INV_PRE_SCALER_RATIO, &LevelCoordinates::inv_pre_scaler_ratio},
    {Level::PYRAMID_LEVEL, &LevelCoordinates::pyramid_level},
    {Level::SNAPSHOT_STAGE, &LevelCoordinates::snapshot_stage},
};

// Levels with more nodes than this are searched by halving.
constexpr int kMaxNodesToScan = 8;

// Ranges that lie no further apart than this are not blended.
constexpr float kSmallestGap = 1e-6f;

// Shares are whole multiples of the inverse of this, so that the weights of a tree add up to exactly 1.
constexpr float kWeightSteps = 1 << 20;

const InterpolatedType* FindType(std::string_view full_name) {
  // Built once, on the first call. The map keeps views of the names and pointers to the entries,
  // so the tables have to outlive it. Where two tables list the same name, the first wins.
  static const auto types = [] {
    absl::flat_hash_map<std::string_view, const InterpolatedType*> by_name;
    for (const auto table : {CommonTypesDispatch, BrackenfoldTypesDispatch, LscTablesDispatch, DavadTypesDispatch}) {
      for (const InterpolatedType& type : table()) by_name.try_emplace(type.full_name, &type);
    }
    return by_name;
  }();
  const auto found = types.find(full_name);
  return found == types.end() ? nullptr : found->second;
}

// The first node whose range does not end below x, or else the last. A NaN stops at the first.
int FindNode(const Level& level, float x) {
  const auto& nodes = level.nodes();
  const auto ends_below = [x](const Node& node) { return node.upper() < x; };
  // Halving needs nodes whose upper ends ascend; both searches then stop at the same node.
  const auto found = nodes.size() > kMaxNodesToScan ? std::partition_point(nodes.begin(), nodes.end(), ends_below)
                                                    : std::find_if_not(nodes.begin(), nodes.end(), ends_below);
  // Beyond the last range the search returns the end, which becomes the last node. An empty level
  // would give -1, so the caller refuses it first.
  return std::min<int>(found - nodes.begin(), nodes.size() - 1);
}

// What `next` gets of the weight when x lies in the gap between two nodes.
float ShareOfNext(const Node& previous, const Node& next, float x, float weight) {
  const float gap = next.lower() - previous.upper();
  if (gap <= kSmallestGap) return 0;
  const float t = std::fmax(std::fmin((x - previous.upper()) / gap, 1.0f), 0.0f);  // Unlike clamp, takes NaN to 1.
  // With ranges that end at 3000 and start at 5000, x = 3500 and a weight of 1, the share is 0.25.
  // The caller gives the previous node the exact remainder.
  return std::round(weight * t * kWeightSteps) / kWeightSteps;
}

bool Packs(const google::protobuf::Any& any, std::string_view full_name) {
  const std::string_view url = any.type_url();
  // The slash stops a longer name from matching: for a.B, t/a.B passes but t/x.a.B does not.
  return url.ends_with(full_name) && url.substr(0, url.size() - full_name.size()).ends_with('/');
}

// One walk of a tree, which sums its leaves into `out`.
struct TreeWalk {
  Status WeightedAddLevel(const Level& level, float weight) {
    if (level.nodes().empty()) return InvalidArgumentError(StrCat("Empty level. ", type.full_name));
    const StatusOr<float> x = GetLevelCoordinate(coordinates, level.type());
    if (!x.ok()) return x.status();

    const int index = FindNode(level, *x);
    const Node& node = level.nodes(index);
    // Below the first range there is no previous node, so the first one takes the whole weight.
    const bool in_gap = index > 0 && *x < node.lower();
    if (!in_gap) return WeightedAddNode(node, weight);

    const Node& previous = level.nodes(index - 1);
    const float share = ShareOfNext(previous, node, *x, weight);
    // The lower node goes first, so that its leaf decides the fields that are no floats, unless
    // its weight is 0.
    if (Status status = WeightedAddNode(previous, weight - share); !status.ok()) return status;
    return WeightedAddNode(node, share);
  }

  Status WeightedAddNode(const Node& node, float weight) {
    // A node without weight is not even parsed, so it can neither fail nor decide the structure of
    // the result.
    if (weight == 0) return OkStatus();
    if (node.has_child_level()) return WeightedAddLevel(node.child_level(), weight);
    if (AddLeaf(node.dynamic_param(), weight)) return OkStatus();
    return InvalidArgumentError(StrCat("Failed to Unpack node. ", type.full_name));
  }

  bool AddLeaf(const google::protobuf::Any& leaf, float weight) {
    if (!Packs(leaf, type.full_name)) return false;
    // A size of 0 means that nothing has been taken yet. An empty leaf leaves it so, and the next
    // leaf is then taken whole, which gives the same sum because absent floats count as 0.
    if (out->ByteSizeLong() == 0) {
      if (!out->ParseFromString(leaf.value())) return false;
      if (weight != 1) type.scale(out, weight);
      return true;
    }
    // Made on demand, so a frame that lies within one range at each level does without it.
    if (later_leaf == nullptr) later_leaf = type.make();
    if (!later_leaf->ParseFromString(leaf.value())) return false;
    type.add(*later_leaf, out, weight);
    return true;
  }

  const LevelCoordinates& coordinates;
  const InterpolatedType& type;
  // Not owned. Must be empty when the walk starts, because AddLeaf recognises the first leaf by
  // that.
  Message* out;
  std::unique_ptr<Message> later_leaf;  // all but the first are parsed into this one, whose lists keep their memory
};

}  // namespace

Status InterpolateTuningTree(const zeruzeve::TuningTree& tree, const zeruzeve::CameraState& camera_state,
                             Message* out_dynamic_msg) {
  if (out_dynamic_msg == nullptr) return InvalidArgumentError("out_dynamic_msg is nullptr.");
  if (!tree.has_dynamic_top_level()) return InvalidArgumentError("Tree does not have dynamic_top_level.");
  // The two errors above leave the output as it was; later ones leave it empty or partly summed.
  out_dynamic_msg->Clear();

  const std::string& type_name = out_dynamic_msg->GetDescriptor()->full_name();
  const InterpolatedType* type = FindType(type_name);
  if (type == nullptr) return InvalidArgumentError(StrCat("WeightedAddLevel: Unsupported type: ", type_name));
  TreeWalk walk{camera_state.level_coordinates(), *type, out_dynamic_msg};
  return walk.WeightedAddLevel(tree.dynamic_top_level(), 1);
}

StatusOr<float> GetLevelCoordinate(const LevelCoordinates& coordinates, Level::Type type) {
  const Axis* axis = std::ranges::find(kAxes, type, &Axis::type);
  if (axis == std::end(kAxes)) return InvalidArgumentError(StrCat("Unexpected node type: ", Level::Type_Name(type)));
  return (coordinates.*axis->coordinate)();
}

}  // namespace rezaz

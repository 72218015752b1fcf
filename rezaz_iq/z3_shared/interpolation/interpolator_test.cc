/*
 * Checks how InterpolateTuningTree blends the leaves of a tree into one message: which nodes of a
 * level share the weight, how weights multiply from level to level, which errors a malformed tree
 * gives, and which coordinate a level type reads. Most tests build a top level from marked leaves
 * and pass it to Weights, which wraps it in a tree, interpolates at the given coordinates and
 * returns the blended gains. Those gains are compared with weights worked out by hand.
 */
#include "rezaz_iq/z3_shared/interpolation/interpolator.h"

#include <absl/strings/ascii.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <vector>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_iq/z3_shared/interpolation/tree_test_util.h"
#include "rezaz_iq/z3_shared/protos/lsc_tables.pb.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::zeruzeve::Level;
using ::zeruzeve::LscTables;
using ::zeruzeve::Node;

// A leaf that marks its own place in a list, so that a result lists the weight of each leaf.
Node Leaf(float lower, float upper, int place, int places) {
  // The width is set to the place as well, so that a test can tell which leaf an integer field
  // came from.
  LscTables tables;
  tables.set_width(place);
  for (int i = 0; i < places; ++i) tables.add_lsc_grid_gain_r(i == place);
  return MakeLeaf(lower, upper, tables);
}

StatusOr<std::vector<float>> Weights(const Level& top, float cct, float gain = 0) {
  LscTables out;
  // The output starts with a stale gain. The lists the tests expect hold no 99, so the
  // interpolation has to replace old contents instead of adding to them.
  out.add_lsc_grid_gain_r(99);
  if (Status status = InterpolateTuningTree(MakeTree(top), MakeState(cct, gain), &out); !status.ok()) return status;
  return std::vector<float>(out.lsc_grid_gain_r().begin(), out.lsc_grid_gain_r().end());
}

// Inside a gap the share grows linearly from the upper end of one node to the lower end of the
// next: 12.5 between 10 and 20 gives the next node (12.5 - 10) / (20 - 10) = 0.25. Shares are
// rounded to steps of 2^-20: 3100 between 3000 and 4000 is 0.1, or 104857.6 steps, which becomes
// 104858. The other node gets the remaining 943718, so the two still add up to 1.
TEST(InterpolatorTest, SharesTheWeightOfALevel) {
  const struct {
    const char* what;
    // Odd lists have fixed results too. Of two equal ranges the first wins, an unsorted list gives
    // 5 to its first node although the second one holds it, and a gap of a few float steps goes
    // wholly to the lower node.
    std::vector<std::pair<float, float>> ranges;
    // NaN is expected to select the first node, and infinity the last.
    float x;
    // In the list of nine nodes, 13 lies midway between places 6 and 7, hence 0.5 for each of them
    // and 0 elsewhere.
    std::vector<float> weights;
  } cases[] = {
      {"below all", {{0, 10}, {20, 30}}, -5, {1, 0}},
      {"on an upper end", {{0, 10}, {20, 30}}, 10, {1, 0}},
      {"in the gap", {{0, 10}, {20, 30}}, 12.5, {0.75, 0.25}},
      {"on a lower end", {{0, 10}, {20, 30}}, 20, {0, 1}},
      {"above all", {{0, 10}, {20, 30}}, INFINITY, {0, 1}},
      {"NaN", {{0, 10}, {20, 30}}, NAN, {1, 0}},
      {"rounded share", {{2000, 3000}, {4000, 5000}}, 3100, {943718 * 0x1p-20f, 104858 * 0x1p-20f}},
      {"one node", {{0, 1}}, 7, {1}},
      {"tiny gap", {{0, 1}, {1.0000005f, 2}}, 1.0000002f, {1, 0}},
      {"equal ranges", {{5, 5}, {5, 5}}, 5, {1, 0}},
      {"unsorted", {{20, 30}, {0, 10}}, 5, {1, 0}},
      {"NaN range", {{0, 10}, {NAN, NAN}}, 15, {0, 1}},
      {"endless gap", {{-INFINITY, -INFINITY}, {INFINITY, INFINITY}}, 0, {0, 1}},
      {"searched by halving",
       {{0, 0}, {2, 2}, {4, 4}, {6, 6}, {8, 8}, {10, 10}, {12, 12}, {14, 14}, {16, 16}},
       13,
       {0, 0, 0, 0, 0, 0, 0.5, 0.5, 0}},
  };
  for (const auto& [what, ranges, x, weights] : cases) {
    Level level = MakeLevel(Level::CCT, {});
    for (const auto& [lower, upper] : ranges) {
      // Taken before the node is added, so the first leaf gets place 0.
      const int place = level.nodes_size();
      *level.add_nodes() = Leaf(lower, upper, place, ranges.size());
    }
    EXPECT_THAT(Weights(level, x), IsOkAndHolds(weights)) << what;
  }
}

TEST(InterpolatorTest, WeightsMultiplyDownTheLevels) {
  Node warm = MakeBranch(0, 10, MakeLevel(Level::GAIN, {Leaf(1, 1, 0, 3), Leaf(9, 16, 1, 3)}));
  warm.mutable_dynamic_param()->set_value("ignored beside a child level");
  const Level top = MakeLevel(Level::CCT, {warm, Leaf(20, 30, 2, 3)});
  EXPECT_THAT(Weights(top, 12.5, 5), IsOkAndHolds(ElementsAre(0.375, 0.375, 0.25)));
  EXPECT_THAT(Weights(top, 5, 7), IsOkAndHolds(ElementsAre(0.25, 0.75, 0)));
  EXPECT_THAT(Weights(top, 15, 100), IsOkAndHolds(ElementsAre(0, 0.5, 0.5)));
}

// At 9 the second leaf has a share of 0.9, yet the width is that of the first: integers are
// neither blended nor taken from the heaviest leaf.
TEST(InterpolatorTest, TheFirstLeafThatHoldsAnythingGivesTheIntegers) {
  LscTables out;
  ASSERT_OK(InterpolateTuningTree(MakeTree(MakeLevel(Level::CCT, {Leaf(0, 0, 1, 3), Leaf(10, 10, 2, 3)})), MakeState(9),
                                  &out));
  EXPECT_EQ(out.width(), 1);

  // An empty leaf is skipped as the source of the integers and the list size, but its share of
  // 0.75 is not handed to the other leaf, which keeps 0.25.
  const Level empty_first = MakeLevel(Level::CCT, {MakeLeaf(0, 0, LscTables()), Leaf(4, 4, 1, 2)});
  EXPECT_THAT(Weights(empty_first, 1), IsOkAndHolds(ElementsAre(0, 0.25)));
}

// The empty leaf comes last with a share of 0.5. If the message unpacked for the leaf before it
// were still in use, the second gain would be 0.75 instead of 0.25.
TEST(InterpolatorTest, ALeafAddsNothingOfTheLeafBeforeIt) {
  const Node split = MakeBranch(0, 0, MakeLevel(Level::GAIN, {Leaf(0, 0, 0, 2), Leaf(2, 2, 1, 2)}));
  const Level top = MakeLevel(Level::CCT, {split, MakeLeaf(2, 2, LscTables())});
  EXPECT_THAT(Weights(top, 1, 1), IsOkAndHolds(ElementsAre(0.25, 0.25)));
}

// At 5 both nodes of a pair have a share of 0.5, so the bad one at 10 has to be unpacked. At 1e-7
// its share is 1e-8, far below half a step of 2^-20, so it counts as 0.
TEST(InterpolatorTest, NamesWhatIsWrongWithATree) {
  const Node good = Leaf(0, 0, 0, 1);
  Node broken = Leaf(10, 10, 0, 1);
  // Cuts the last byte off the serialized message, so that it no longer parses.
  broken.mutable_dynamic_param()->mutable_value()->pop_back();
  Node indexed = MakeNode(10, 10);
  indexed.set_dynamic_param_index(0);
  Node longer_name = Leaf(10, 10, 0, 1);
  // Ends in the expected name, but the full name after the slash is a different one, so a mere
  // suffix comparison would wrongly accept it.
  longer_name.mutable_dynamic_param()->set_type_url("types/other.zeruzeve.LscTables");

  const std::string no_leaf = "Failed to Unpack node. zeruzeve.LscTables";
  const std::pair<Level, std::string> cases[] = {
      {MakeLevel(Level::UNKNOWN, {}), "Empty level. zeruzeve.LscTables"},
      {MakeLevel(Level::CCT, {good, MakeBranch(10, 10, {})}), "Empty level. zeruzeve.LscTables"},
      {MakeLevel(Level::LMV_STRENGTH, {good}), "Unexpected node type: LMV_STRENGTH"},
      {MakeLevel(static_cast<Level::Type>(11), {good}), "Unexpected node type: "},
      {MakeLevel(Level::CCT, {broken}), no_leaf},
      {MakeLevel(Level::CCT, {good, broken}), no_leaf},
      {MakeLevel(Level::CCT, {good, indexed}), no_leaf},
      {MakeLevel(Level::CCT, {good, longer_name}), no_leaf},
      {MakeLevel(Level::CCT, {good, MakeLeaf(10, 10, zeruzeve::LscCropInfo())}), no_leaf},
  };
  for (const auto& [level, message] : cases) EXPECT_EQ(Weights(level, 5).status(), InvalidArgumentError(message));
  // A node whose share rounds to nothing is not looked at.
  EXPECT_OK(Weights(MakeLevel(Level::CCT, {good, broken}), 1e-7).status());

  // The null output is reported before the missing top level, and a refused call leaves the old
  // width of 3 in place.
  LscTables out;
  out.set_width(3);
  EXPECT_EQ(InterpolateTuningTree({}, {}, nullptr), InvalidArgumentError("out_dynamic_msg is nullptr."));
  EXPECT_EQ(InterpolateTuningTree({}, {}, &out), InvalidArgumentError("Tree does not have dynamic_top_level."));
  EXPECT_EQ(out.width(), 3);
  Node unsupported;
  EXPECT_EQ(InterpolateTuningTree(MakeTree({}), {}, &unsupported),
            InvalidArgumentError("WeightedAddLevel: Unsupported type: zeruzeve.Node"));
}

// The walk recurses. What keeps a file from overflowing the stack is that the parser refuses such a depth.
TEST(InterpolatorTest, DeepTreesAreWalkedAndRefusedAsFiles) {
  // The 500 nodes keep the default range 0 to 0, so coordinate 0 passes the whole weight down to
  // the single leaf. Each step nests two messages, a Level and a Node, which goes far beyond
  // protobuf's default recursion limit of 100 when the tree is parsed.
  zeruzeve::TuningTree tree;
  Level* level = tree.mutable_dynamic_top_level();
  for (int depth = 0; depth < 500; ++depth) {
    level->set_type(Level::CCT);
    level = level->add_nodes()->mutable_child_level();
  }
  *level = MakeLevel(Level::GAIN, {Leaf(0, 0, 0, 1)});
  EXPECT_THAT(Weights(tree.dynamic_top_level(), 0), IsOkAndHolds(ElementsAre(1)));
  EXPECT_FALSE(zeruzeve::TuningTree().ParseFromString(tree.SerializeAsString()));
}

// Goes through the fields by reflection, so a new coordinate without a level type of the same name
// fails here until it is added to other_names.
TEST(InterpolatorTest, EachLevelTypeReadsTheCoordinateOfItsName) {
  const std::map<std::string, std::string> other_names = {{"led_influence", "LED"}, {"real_gain", "GAIN"}};
  const auto* descriptor = zeruzeve::LevelCoordinates::descriptor();
  for (int i = 0; i < descriptor->field_count(); ++i) {
    const std::string& name = descriptor->field(i)->name();
    Level::Type type;
    ASSERT_TRUE(
        Level::Type_Parse(other_names.contains(name) ? other_names.at(name) : absl::AsciiStrToUpper(name), &type));
    zeruzeve::LevelCoordinates coordinates;
    // Only this one field is set, so a type that reads any other coordinate does not return 7.
    coordinates.GetReflection()->SetFloat(&coordinates, descriptor->field(i), 7);
    EXPECT_THAT(GetLevelCoordinate(coordinates, type), IsOkAndHolds(7)) << name;
  }
}

}  // namespace
}  // namespace rezaz

/*
 * Checks the grid arithmetic and the tint profile against results that can be worked out by hand.
 * Planes go in where linear steps must come through unchanged, single points where a filter's
 * weights must show. Near compares shapes before values.
 */
#include "rezaz_iq/davad/davad_tables.h"

#include <cmath>

#include <gtest/gtest.h>

#include "rezaz_iq/davad/tint_profile.h"

namespace rezaz::davad {
namespace {

Table Plane(int rows, int cols, float down, float across, float origin = 0) {
  Table table(rows, cols);
  for (int r = 0; r < rows; ++r) {
    for (int c = 0; c < cols; ++c) table(r, c) = origin + down * r + across * c;
  }
  return table;
}

testing::AssertionResult Near(const Table& a, const Table& b) {
  if (a.rows() == b.rows() && a.cols() == b.cols() && (a - b).abs().maxCoeff() < 1e-3f)
    return testing::AssertionSuccess();
  return testing::AssertionFailure() << a << "\nis not\n" << b;
}

TEST(DavadTablesTest, APlaneSurvivesTheWayToTheCellsAndBack) {
  const Table nodes = Plane(5, 6, 2, -3);
  const Table cells = UpsampleNodesToCells(nodes);
  // Cells lie half a node apart, the first a quarter of a node in: slopes 2 and -3 become 1 and
  // -1.5, the origin 0.25 * 2 - 0.25 * 3 = -0.25.
  EXPECT_TRUE(Near(cells, Plane(8, 10, 1, -1.5f, -0.25f)));
  const Field differences = CellDifferencesToNodeDifferences(Differences(cells));
  const auto [u, v] = IntegrateNodeDifferences({differences, {-differences.x, -differences.y}}, {2}, {4});
  EXPECT_TRUE(Near(u, nodes - nodes(2, 4)));
  EXPECT_TRUE(Near(v, nodes(2, 4) - nodes));
  EXPECT_TRUE(Near(Smooth(nodes), nodes));
}

TEST(DavadTablesTest, IntegrationAveragesTwoWaysThatDisagree) {
  const Field difference = {Table{{1, 0}, {0, 0}}, Table::Zero(2, 2)};
  // The last node gets 1 by way of the top right and 0 by way of the bottom left, hence 0.5.
  EXPECT_TRUE(Near(IntegrateNodeDifferences({difference, difference}, {0}, {0})[0], Table{{0, 1}, {0, 0.5f}}));
}

TEST(DavadTablesTest, TakesLogarithmsOfAllMagnitudes) {
  const Table values = Eigen::ArrayXf::LinSpaced(2000, -18, 88).exp().transpose();
  const Table logs = values.log();
  EXPECT_LT(((LogOfProduct(values, Table::Ones(1, 2000)) - logs) / (1 + logs.abs())).abs().maxCoeff(), 3e-7f);

  const Table odd = LogOfProduct(Table{{0, -1, INFINITY, NAN}}, Table::Ones(1, 4));
  EXPECT_TRUE(Near(odd.leftCols(2), Table::Constant(1, 2, std::log(1e-8f))));
  EXPECT_TRUE(odd.rightCols(2).isNaN().all());
}

TEST(DavadTablesTest, FiltersSpreadAPoint) {
  Table point = Table::Zero(4, 4);
  point(1, 1) = 16;
  EXPECT_TRUE(Near(Smooth(point), Table{{0, 0, 0, 0}, {0, 4, 2, 0}, {0, 2, 1, 0}, {0, 0, 0, 0}}));
  EXPECT_TRUE(Near(LocalAdaptationFilter(point, 0.5f), Table{{4, 8, 4, 2}, {8, 16, 8, 4}, {4, 8, 4, 2}, {2, 4, 2, 1}}));
  const Field edges = Differences(Plane(4, 4, 1, 1));
  EXPECT_TRUE(Near(AccumulateEdgesToNodes(edges), Table{{1, 3, 1}, {3, 8, 3}, {1, 3, 1}}));
}

TEST(TintProfileTest, SamplesTheCropUpToTheEdges) {
  // The crop is the right half, so it starts at sample 8 of 0 to 16 and spans 8. Over 32 node
  // steps that is 0.25 a step, over 64 cells 0.125; downwards 12 samples over 24 steps give 50.
  const TintProfile profile =
      PrepareTintProfile(Plane(13, 17, 100, 1), RegionOfInterest({1600, 1200}, Rect(800, 0, 1600, 1200)), 25, 33);
  EXPECT_TRUE(Near(profile.nodes, Plane(25, 33, 50, 0.25f, 8)));
  EXPECT_TRUE(Near(profile.cell_differences.x.leftCols(63), Table::Constant(48, 63, 0.125f)));
  EXPECT_TRUE(Near(profile.cell_differences.y.topRows(47), Table::Constant(47, 64, 25)));
}

}  // namespace
}  // namespace rezaz::davad

// Arithmetic on the two grids of the dynamic lens-shading correction: the nodes of the shading tables, and the cells of
// the statistics, of which two by two lie between four nodes. Shapes are the caller's to get right.
#pragma once

#include <Eigen/Core>

namespace rezaz::davad {

using Table = Eigen::ArrayXXf;

// Something that has a horizontal and a vertical part. For differences between neighbours, `x` has one column and `y`
// one row fewer than the table that they are of.
struct Field {
  Table x;
  Table y;
};

Field Differences(const Table& table);
Field NeighbourMinimum(const Table& table);
Field NeighbourMean(const Table& table);

// 1-2-1 along rows and columns; the ends of each stay.
Table Smooth(const Table& table);

// The sum of all entries, each weighted by (1 - alpha) to the power of its steps away. Not normalised.
Table LocalAdaptationFilter(const Table& table, float alpha);

Table UpsampleNodesToCells(const Table& nodes);

// Each cell gets the mean of the differences on its two sides.
Field AverageDifferencesToCells(const Field& differences);

// The differences between nodes, from the change over each cell or from the differences between cells.
Field CellFieldToNodeDifferences(const Field& cells);
Field CellDifferencesToNodeDifferences(const Field& differences);

// Gives each node the terms of the edges between the cells around it.
Table AccumulateEdgesToNodes(const Field& edges);

// The table with those differences that is 0 at the start. Where they contradict one another, the two ways are
// averaged.
Table IntegrateNodeDifferences(const Field& differences, int start_row, int start_col);

// The mean of the integrals from the corners, the middles of the sides and the centre.
Table IntegrateFromNineStarts(const Field& differences);

}  // namespace rezaz::davad

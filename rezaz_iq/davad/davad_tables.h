// Arithmetic on the two grids of the dynamic lens-shading correction: the nodes of the shading tables, and the cells of
// the statistics, of which two by two lie between four nodes. Shapes are the caller's to get right.
#pragma once

#include <array>
#include <initializer_list>

#include <Eigen/Core>

namespace rezaz::davad {

using Table = Eigen::Array<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

template <typename T>
using PerRatio = std::array<T, 2>;  // U, V

// Something that has a horizontal and a vertical part. For differences between neighbours, each stands in the place of
// the first of the two; the last column of `x` and the last row of `y`, which have no neighbour, are 0.
struct Field {
  Table x;
  Table y;
};

Field operator*(Field a, const Field& b);
Field SubtractMultiple(Field a, float factor, const Field& b);

float SumOfProducts(const Table& a, const Table& b, const Table& c);

Field Differences(const Table& table);
Field NeighbourMinimum(const Table& table);
Field NeighbourMean(const Table& table);

// ln(a * b), and no less than ln(1e-8). NaN where the product is not finite.
Table LogOfProduct(Table a, const Table& b);

// 1-2-1 along rows and columns; the ends of each stay.
Table Smooth(Table table);
Field SmoothDifferences(Field differences);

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

// The tables with those differences that are 0 at the start. Where the differences contradict one another, the two ways
// to a node are averaged. With several rows and columns: the mean of the tables from all nodes in which they meet.
PerRatio<Table> IntegrateNodeDifferences(const PerRatio<Field>& differences, std::initializer_list<int> start_rows,
                                         std::initializer_list<int> start_cols);

// From the corners, the middles of the sides and the centre.
PerRatio<Table> IntegrateFromNineStarts(const PerRatio<Field>& differences);

}  // namespace rezaz::davad

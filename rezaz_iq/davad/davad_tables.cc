#include "rezaz_iq/davad/davad_tables.h"

#include <algorithm>

namespace rezaz::davad {
namespace {

// Each operation is written for the horizontal direction.
template <typename Operation>
Table Vertically(Operation horizontally, const Table& table) {
  return horizontally(table.transpose()).transpose();
}

template <typename Operation>
Field EachWay(Operation horizontally, const Table& x, const Table& y) {
  return {horizontally(x), Vertically(horizontally, y)};
}

template <typename Operation>
Table BothWays(Operation horizontally, const Table& table) {
  return Vertically(horizontally, horizontally(table));
}

auto AllButLastColumn(const Table& table) { return table.leftCols(table.cols() - 1); }
auto AllButFirstColumn(const Table& table) { return table.rightCols(table.cols() - 1); }

Table HorizontalMean(const Table& in) { return (AllButLastColumn(in) + AllButFirstColumn(in)) * 0.5f; }

// The rows of cells lie at a quarter and three quarters of the way between two rows of nodes. Each pair is extrapolated
// to both, and a row of nodes takes the mean of what it gets.
Table CellRowsToNodeRows(const Table& cells) {
  Table nodes = Table::Zero(cells.rows() / 2 + 1, cells.cols());
  for (int i = 0; i + 1 < nodes.rows(); ++i) {
    nodes.row(i) += (3 * cells.row(2 * i) - cells.row(2 * i + 1)) * 0.25f;
    nodes.row(i + 1) += (3 * cells.row(2 * i + 1) - cells.row(2 * i)) * 0.25f;
  }
  nodes.topRows(1) *= 2;
  nodes.bottomRows(1) *= 2;
  return nodes;
}

}  // namespace

Field Differences(const Table& table) {
  return EachWay([](const Table& in) -> Table { return AllButFirstColumn(in) - AllButLastColumn(in); }, table, table);
}

Field NeighbourMinimum(const Table& table) {
  return EachWay([](const Table& in) -> Table { return AllButFirstColumn(in).min(AllButLastColumn(in)); }, table,
                 table);
}

Field NeighbourMean(const Table& table) { return EachWay(HorizontalMean, table, table); }

Table Smooth(const Table& table) {
  return BothWays(
      [](Table in) -> Table {
        in.middleCols(1, in.cols() - 2) = HorizontalMean(HorizontalMean(in));
        return in;
      },
      table);
}

Table LocalAdaptationFilter(const Table& table, float alpha) {
  return BothWays(
      [decay = 1 - alpha](const Table& in) -> Table {
        Table forwards = in;
        Table backwards = in;
        for (int c = 1; c < in.cols(); ++c) forwards.col(c) += decay * forwards.col(c - 1);
        for (int c = in.cols() - 2; c >= 0; --c) backwards.col(c) += decay * backwards.col(c + 1);
        return forwards + backwards - in;
      },
      table);
}

Table UpsampleNodesToCells(const Table& nodes) {
  return BothWays(
      [](const Table& in) -> Table {
        Table cells(in.rows(), 2 * in.cols() - 2);
        for (int c = 0; c < cells.cols(); ++c) {
          cells.col(c) = in.col(c / 2) + (in.col(c / 2 + 1) - in.col(c / 2)) * (c % 2 == 0 ? 0.25f : 0.75f);
        }
        return cells;
      },
      nodes);
}

Field AverageDifferencesToCells(const Field& differences) {
  return EachWay(
      [](const Table& in) -> Table {
        Table cells(in.rows(), in.cols() + 1);
        cells << in.leftCols(1), HorizontalMean(in), in.rightCols(1);
        return cells;
      },
      differences.x, differences.y);
}

Field CellFieldToNodeDifferences(const Field& cells) {
  return EachWay(
      [](const Table& in) -> Table {
        Table across(in.rows(), in.cols() / 2);
        for (int j = 0; j < across.cols(); ++j) across.col(j) = in.col(2 * j) + in.col(2 * j + 1);
        return CellRowsToNodeRows(across);
      },
      cells.x, cells.y);
}

Field CellDifferencesToNodeDifferences(const Field& differences) {
  return CellFieldToNodeDifferences(AverageDifferencesToCells(differences));
}

Table AccumulateEdgesToNodes(const Field& edges) {
  const Field terms = EachWay(
      [](const Table& in) -> Table {
        // An edge inside a node's four cells counts whole; one on their border is shared with the next node.
        Table nodes = Table::Zero(in.rows() / 2 + 1, (in.cols() + 1) / 2 + 1);
        for (int edge = 0; edge < in.cols(); ++edge) {
          for (int row = 0; row < in.rows(); ++row) {
            nodes((row + 1) / 2, (edge + 1) / 2) += 0.5f * in(row, edge);
            nodes((row + 1) / 2, edge / 2 + 1) += 0.5f * in(row, edge);
          }
        }
        return nodes;
      },
      edges.x, edges.y);
  return terms.x + terms.y;
}

Table IntegrateNodeDifferences(const Field& differences, int start_row, int start_col) {
  Table out(differences.x.rows(), differences.y.cols());
  const auto from_beside = [&](int r, int c) {
    return c > start_col ? out(r, c - 1) + differences.x(r, c - 1) : out(r, c + 1) - differences.x(r, c);
  };
  const auto from_above_or_below = [&](int r, int c) {
    return r > start_row ? out(r - 1, c) + differences.y(r - 1, c) : out(r + 1, c) - differences.y(r, c);
  };
  const auto value = [&](int r, int c) {
    if (r == start_row) return c == start_col ? 0 : from_beside(r, c);
    return c == start_col ? from_above_or_below(r, c) : (from_above_or_below(r, c) + from_beside(r, c)) * 0.5f;
  };
  const auto fill_column = [&](int c) {
    for (int r = start_row; r < out.rows(); ++r) out(r, c) = value(r, c);
    for (int r = start_row - 1; r >= 0; --r) out(r, c) = value(r, c);
  };
  for (int c = start_col; c < out.cols(); ++c) fill_column(c);
  for (int c = start_col - 1; c >= 0; --c) fill_column(c);
  return out;
}

Table IntegrateFromNineStarts(const Field& differences) {
  const int rows = differences.x.rows();
  const int cols = differences.y.cols();
  Table sum = Table::Zero(rows, cols);
  for (const int row : {0, rows / 2, rows - 1}) {
    for (const int col : {0, cols / 2, cols - 1}) sum += IntegrateNodeDifferences(differences, row, col);
  }
  return sum / 9;
}

}  // namespace rezaz::davad

#include "rezaz_iq/davad/davad_tables.h"

#include <algorithm>

namespace rezaz::davad {
namespace {

// Each operation is written for the horizontal direction, and gets a transposed view for the vertical one.
template <typename Operation>
Field EachWay(Operation horizontally, const Table& x, const Table& y) {
  Field out;
  horizontally(x, out.x);
  horizontally(y.transpose(), out.y.transpose());
  return out;
}

template <typename Operation>
Table BothWays(Operation horizontally, const Table& table) {
  Table across;
  horizontally(table, across);
  Table out;
  horizontally(across.transpose(), out.transpose());
  return out;
}

auto AllButLastColumn(const auto& table) { return table.leftCols(table.cols() - 1); }
auto AllButFirstColumn(const auto& table) { return table.rightCols(table.cols() - 1); }

auto HorizontalMean(const auto& in) { return (AllButLastColumn(in) + AllButFirstColumn(in)) * 0.5f; }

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
  return EachWay([](const auto& in, auto&& out) { out = AllButFirstColumn(in) - AllButLastColumn(in); }, table, table);
}

Field NeighbourMinimum(const Table& table) {
  return EachWay([](const auto& in, auto&& out) { out = AllButFirstColumn(in).min(AllButLastColumn(in)); }, table,
                 table);
}

Field NeighbourMean(const Table& table) {
  return EachWay([](const auto& in, auto&& out) { out = HorizontalMean(in); }, table, table);
}

Table Smooth(const Table& table) {
  return BothWays(
      [](const auto& in, auto&& out) {
        out = in;
        const auto between = HorizontalMean(in).eval();
        out.middleCols(1, in.cols() - 2) = HorizontalMean(between);
      },
      table);
}

Table LocalAdaptationFilter(const Table& table, float alpha) {
  return BothWays(
      [decay = 1 - alpha](const auto& in, auto&& out) {
        Table forwards = in;
        Table backwards = in;
        for (int c = 1; c < in.cols(); ++c) forwards.col(c) += decay * forwards.col(c - 1);
        for (int c = in.cols() - 2; c >= 0; --c) backwards.col(c) += decay * backwards.col(c + 1);
        out = forwards + backwards - in;
      },
      table);
}

Table UpsampleNodesToCells(const Table& nodes) {
  return BothWays(
      [](const auto& in, auto&& out) {
        out.resize(in.rows(), 2 * in.cols() - 2);
        for (int c = 0; c < out.cols(); ++c) {
          out.col(c) = in.col(c / 2) + (in.col(c / 2 + 1) - in.col(c / 2)) * (c % 2 == 0 ? 0.25f : 0.75f);
        }
      },
      nodes);
}

Field AverageDifferencesToCells(const Field& differences) {
  return EachWay(
      [](const auto& in, auto&& out) {
        out.resize(in.rows(), in.cols() + 1);
        out.leftCols(1) = in.leftCols(1);
        out.middleCols(1, in.cols() - 1) = HorizontalMean(in);
        out.rightCols(1) = in.rightCols(1);
      },
      differences.x, differences.y);
}

Field CellFieldToNodeDifferences(const Field& cells) {
  return EachWay(
      [](const auto& in, auto&& out) {
        Table across(in.rows(), in.cols() / 2);
        for (int j = 0; j < across.cols(); ++j) across.col(j) = in.col(2 * j) + in.col(2 * j + 1);
        out = CellRowsToNodeRows(across);
      },
      cells.x, cells.y);
}

Field CellDifferencesToNodeDifferences(const Field& differences) {
  return CellFieldToNodeDifferences(AverageDifferencesToCells(differences));
}

Table AccumulateEdgesToNodes(const Field& edges) {
  const Field terms = EachWay(
      [](const auto& in, auto&& out) {
        // An edge inside a node's four cells counts whole; one on their border is shared with the next node.
        Table nodes = Table::Zero(in.rows() / 2 + 1, (in.cols() + 1) / 2 + 1);
        for (int edge = 0; edge < in.cols(); ++edge) {
          for (int row = 0; row < in.rows(); ++row) {
            nodes((row + 1) / 2, (edge + 1) / 2) += 0.5f * in(row, edge);
            nodes((row + 1) / 2, edge / 2 + 1) += 0.5f * in(row, edge);
          }
        }
        out = nodes;
      },
      edges.x, edges.y);
  return terms.x + terms.y;
}

Table IntegrateNodeDifferences(const Field& differences, int start_row, int start_col) {
  const auto& [across, down] = differences;
  Table out(across.rows(), down.cols());
  const auto fill_column = [&](int c, auto from_beside) {
    const auto average = [&](int r, float from_above_or_below) {
      return c == start_col ? from_above_or_below : (from_above_or_below + from_beside(r)) * 0.5f;
    };
    out(start_row, c) = from_beside(start_row);
    for (int r = start_row + 1; r < out.rows(); ++r) out(r, c) = average(r, out(r - 1, c) + down(r - 1, c));
    for (int r = start_row - 1; r >= 0; --r) out(r, c) = average(r, out(r + 1, c) - down(r, c));
  };
  fill_column(start_col, [](int) { return 0.0f; });
  for (int c = start_col + 1; c < out.cols(); ++c) {
    fill_column(c, [&](int r) { return out(r, c - 1) + across(r, c - 1); });
  }
  for (int c = start_col - 1; c >= 0; --c) {
    fill_column(c, [&](int r) { return out(r, c + 1) - across(r, c); });
  }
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

#include "rezaz_iq/davad/davad_tables.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <vector>

#include "platform/processor/widest_vectors.h"

namespace rezaz::davad {
namespace {

WIDEST_VECTORS void Multiply(const float* b, int count, float* a) {
  for (int i = 0; i < count; ++i) a[i] *= b[i];
}

WIDEST_VECTORS void SubtractMultiple(float factor, const float* b, int count, float* a) {
  for (int i = 0; i < count; ++i) a[i] -= factor * b[i];
}

// Several sums go on side by side, so that none has to wait for the one before.
constexpr int kSums = 8;

WIDEST_VECTORS void AddProducts(const float* a, const float* b, const float* c, int count, float* sums) {
  float local[kSums] = {};
  for (int i = 0; i < count; i += kSums) {
    for (int k = 0; k < kSums; ++k) local[k] += a[i + k] * b[i + k] * c[i + k];
  }
  for (int k = 0; k < kSums; ++k) sums[k] = local[k];
}

// These run over whole tables, in which the next value in a row is one `step` away, and that in a column a row's
// length. What they make of the end of one row and the start of the next is for the caller to overwrite.
using NeighbourLoop = void(const float* in, int step, int count, float* out);

WIDEST_VECTORS void Subtract(const float* in, int step, int count, float* out) {
  for (int i = 0; i < count; ++i) out[i] = in[i + step] - in[i];
}

WIDEST_VECTORS void TakeMinimum(const float* in, int step, int count, float* out) {
  for (int i = 0; i < count; ++i) out[i] = std::min(in[i], in[i + step]);
}

WIDEST_VECTORS void TakeMean(const float* in, int step, int count, float* out) {
  for (int i = 0; i < count; ++i) out[i] = (in[i] + in[i + step]) * 0.5f;
}

WIDEST_VECTORS void Take121(const float* in, int step, int count, float* out) {
  for (int i = 0; i < count; ++i) out[i] = ((in[i] + in[i + step]) + (in[i + step] + in[i + 2 * step])) * 0.25f;
}

Table WithShapeOf(const Table& table) { return Table(table.rows(), table.cols()); }
Field WithShapeOf(const Field& field) { return {WithShapeOf(field.x), WithShapeOf(field.y)}; }

Field ForNeighbours(NeighbourLoop loop, const Table& table) {
  Field out = {WithShapeOf(table), WithShapeOf(table)};
  const int width = table.cols();
  loop(table.data(), 1, table.size() - 1, out.x.data());
  loop(table.data(), width, table.size() - width, out.y.data());
  out.x.col(width - 1).setZero();
  out.y.bottomRows(1).setZero();
  return out;
}

// The series of the inverse hyperbolic tangent, which loops can run for several numbers at once.
float Log(float x) {
  constexpr int32_t kSqrtHalf = std::bit_cast<int32_t>(0.70710678f);
  const auto bits = std::bit_cast<int32_t>(x);
  const int32_t exponent = (bits - kSqrtHalf) >> 23;
  const auto mantissa = std::bit_cast<float>(bits - (exponent << 23));  // from sqrt(1/2) to sqrt(2)
  const float t = (mantissa - 1) / (mantissa + 1);
  const float t2 = t * t;
  const float series = 2 * t * ((((t2 / 9 + 1.0f / 7) * t2 + 1.0f / 5) * t2 + 1.0f / 3) * t2 + 1);
  return exponent * 0.69314718f + series + (x - x);  // the last is NaN for what is not finite
}

WIDEST_VECTORS void TakeLogOfProduct(const float* b, int count, float* a) {
  for (int i = 0; i < count; ++i) a[i] = Log(std::max(a[i] * b[i], 1e-8f));
}

// Only the first `rows` and `cols` are smoothed.
void Smooth(int rows, int cols, Table& table) {
  const int width = table.cols();
  Table across = WithShapeOf(table);
  Take121(table.data(), 1, table.size() - 2, across.data() + 1);
  across.col(0) = table.col(0);
  for (int c = cols - 1; c < width; ++c) across.col(c) = table.col(c);

  Take121(across.data(), width, table.size() - 2 * width, table.data() + width);
  table.topRows(1) = across.topRows(1);
  table.bottomRows(table.rows() - rows + 1) = across.bottomRows(table.rows() - rows + 1);
}

// Between two nodes lie two cells, at a quarter and three quarters of the way.
WIDEST_VECTORS void UpsampleAcross(const float* nodes, int count, float* cells) {
  for (int i = 0; i < count; ++i) {
    const float rise = nodes[i + 1] - nodes[i];
    cells[2 * i] = nodes[i] + rise * 0.25f;
    cells[2 * i + 1] = nodes[i] + rise * 0.75f;
  }
}

WIDEST_VECTORS void Blend(const float* from, const float* to, float fraction, int count, float* out) {
  for (int i = 0; i < count; ++i) out[i] = from[i] + (to[i] - from[i]) * fraction;
}

WIDEST_VECTORS void AddPairs(const float* in, int count, float* out) {
  for (int i = 0; i < count; ++i) out[i] = in[2 * i] + in[2 * i + 1];
}

// A node, or a row of them, from the cells on its two sides: both pairs are extrapolated to it, and it takes the mean.
auto AtNode(const auto& before_last, const auto& last, const auto& next, const auto& after_next) {
  return ((3 * last - before_last) + (3 * next - after_next)) * 0.25f;
}
auto AtEnd(const auto& nearest, const auto& next) { return (3 * nearest - next) * 0.5f; }

WIDEST_VECTORS void ExtrapolateAcross(const float* cells, int intervals, float* nodes) {
  nodes[0] = AtEnd(cells[0], cells[1]);
  for (int i = 1; i < intervals; ++i) {
    nodes[i] = AtNode(cells[2 * i - 2], cells[2 * i - 1], cells[2 * i], cells[2 * i + 1]);
  }
  nodes[intervals] = AtEnd(cells[2 * intervals - 1], cells[2 * intervals - 2]);
}

// Integrals that go on side by side: of U and V from the top down, and of U and V from the bottom up.
using Lanes = Eigen::Array4f;
using LanesOfRow = std::vector<Lanes>;  // one for each node

WIDEST_VECTORS void FillLanes(const float* a, const float* b, const float* c, const float* d, int count, float* lanes) {
  for (int i = 0; i < count; ++i) {
    lanes[4 * i] = a[i];
    lanes[4 * i + 1] = b[i];
    lanes[4 * i + 2] = c[i];
    lanes[4 * i + 3] = d[i];
  }
}

WIDEST_VECTORS void AddLanes(const float* lanes, int count, float* a, float* b, float* c, float* d) {
  for (int i = 0; i < count; ++i) {
    a[i] += lanes[4 * i];
    b[i] += lanes[4 * i + 1];
    c[i] += lanes[4 * i + 2];
    d[i] += lanes[4 * i + 3];
  }
}

// Takes `sums` from the row before to this one, by what they gain on the way down and then across, and adds them to
// `total`.
void IntegrateRow(const Lanes* across, const Lanes* down, int start_col, int cols, Lanes* sums, Lanes* total) {
  const auto set = [=](int c, const Lanes& value) {
    sums[c] = value;
    total[c] += value;
    return value;
  };
  const Lanes start = set(start_col, sums[start_col] + down[start_col]);
  Lanes node = start;
  for (int c = start_col + 1; c < cols; ++c) node = set(c, (sums[c] + down[c] + node + across[c - 1]) * 0.5f);
  node = start;
  for (int c = start_col - 1; c >= 0; --c) node = set(c, (sums[c] + down[c] + node - across[c]) * 0.5f);
}

// Begins integrals in this row, which is met from above and from below: `total` gets half of each.
void BeginRow(const LanesOfRow& across, const Lanes& starts, int start_col, LanesOfRow& sums, LanesOfRow& total) {
  const auto add = [&](int c, const Lanes& value) {
    sums[c] += value;
    total[c] += value * 0.5f;
    return value;
  };
  Lanes node = Lanes::Zero();
  for (int c = start_col + 1; c < sums.size(); ++c) node = add(c, node + starts * across[c - 1]);
  node = Lanes::Zero();
  for (int c = start_col - 1; c >= 0; --c) node = add(c, node - starts * across[c]);
}

}  // namespace

Field operator*(Field a, const Field& b) {
  Multiply(b.x.data(), b.x.size(), a.x.data());
  Multiply(b.y.data(), b.y.size(), a.y.data());
  return a;
}

Field SubtractMultiple(Field a, float factor, const Field& b) {
  SubtractMultiple(factor, b.x.data(), b.x.size(), a.x.data());
  SubtractMultiple(factor, b.y.data(), b.y.size(), a.y.data());
  return a;
}

float SumOfProducts(const Table& a, const Table& b, const Table& c) {
  const int whole = a.size() / kSums * kSums;
  Eigen::Array<float, kSums, 1> sums;
  AddProducts(a.data(), b.data(), c.data(), whole, sums.data());
  float sum = sums.sum();
  for (int i = whole; i < a.size(); ++i) sum += a.data()[i] * b.data()[i] * c.data()[i];
  return sum;
}

Field Differences(const Table& table) { return ForNeighbours(Subtract, table); }
Field NeighbourMinimum(const Table& table) { return ForNeighbours(TakeMinimum, table); }
Field NeighbourMean(const Table& table) { return ForNeighbours(TakeMean, table); }

Table LogOfProduct(Table a, const Table& b) {
  TakeLogOfProduct(b.data(), b.size(), a.data());
  return a;
}

Table Smooth(Table table) {
  Smooth(table.rows(), table.cols(), table);
  return table;
}

Field SmoothDifferences(Field differences) {
  auto& [x, y] = differences;
  Smooth(x.rows(), x.cols() - 1, x);
  Smooth(y.rows() - 1, y.cols(), y);
  return differences;
}

Table LocalAdaptationFilter(const Table& table, float alpha) {
  const auto filter_across = [decay = 1 - alpha](const Table& in) -> Table {
    Table forwards = in;
    Table backwards = in;
    for (int c = 1; c < in.cols(); ++c) forwards.col(c) += decay * forwards.col(c - 1);
    for (int c = in.cols() - 2; c >= 0; --c) backwards.col(c) += decay * backwards.col(c + 1);
    return forwards + backwards - in;
  };
  return filter_across(filter_across(table).transpose()).transpose();
}

Table UpsampleNodesToCells(const Table& nodes) {
  Table across(nodes.rows(), 2 * nodes.cols());  // The last two columns lie beyond the nodes.
  UpsampleAcross(nodes.data(), nodes.size() - 1, across.data());
  Table cells(2 * nodes.rows() - 2, 2 * nodes.cols() - 2);
  for (int r = 0; r < cells.rows(); ++r) {
    Blend(&across(r / 2, 0), &across(r / 2 + 1, 0), r % 2 == 0 ? 0.25f : 0.75f, cells.cols(), &cells(r, 0));
  }
  return cells;
}

Field AverageDifferencesToCells(const Field& differences) {
  const auto& [x, y] = differences;
  const int width = x.cols();
  Field cells = WithShapeOf(differences);
  TakeMean(x.data(), 1, x.size() - 1, cells.x.data() + 1);
  cells.x.col(0) = x.col(0);
  cells.x.col(width - 1) = x.col(width - 2);
  TakeMean(y.data(), width, y.size() - width, cells.y.data() + width);
  cells.y.topRows(1) = y.topRows(1);
  cells.y.bottomRows(1) = y.middleRows(y.rows() - 2, 1);
  return cells;
}

Field CellFieldToNodeDifferences(const Field& cells) {
  const int down = cells.x.rows() / 2;  // intervals between nodes
  const int across = cells.x.cols() / 2;
  Field nodes = {Table::Zero(down + 1, across + 1), Table::Zero(down + 1, across + 1)};

  Table x_changes(2 * down, across);
  AddPairs(cells.x.data(), x_changes.size(), x_changes.data());
  auto x = nodes.x.leftCols(across);
  x.row(0) = AtEnd(x_changes.row(0), x_changes.row(1));
  for (int r = 1; r < down; ++r) {
    x.row(r) =
        AtNode(x_changes.row(2 * r - 2), x_changes.row(2 * r - 1), x_changes.row(2 * r), x_changes.row(2 * r + 1));
  }
  x.row(down) = AtEnd(x_changes.row(2 * down - 1), x_changes.row(2 * down - 2));

  Table y_changes(1, 2 * across);
  for (int r = 0; r < down; ++r) {
    y_changes = cells.y.row(2 * r) + cells.y.row(2 * r + 1);
    ExtrapolateAcross(y_changes.data(), across, &nodes.y(r, 0));
  }
  return nodes;
}

Field CellDifferencesToNodeDifferences(const Field& differences) {
  return CellFieldToNodeDifferences(AverageDifferencesToCells(differences));
}

Table AccumulateEdgesToNodes(const Field& edges) {
  const auto& [x, y] = edges;
  Table nodes = Table::Zero(x.rows() / 2 + 1, x.cols() / 2 + 1);
  // An edge inside a node's four cells counts whole; one on their border is shared with the next node.
  for (int r = 0; r < x.rows(); ++r) {
    for (int c = 0; c < x.cols(); ++c) {
      nodes((r + 1) / 2, (c + 1) / 2) += 0.5f * (x(r, c) + y(r, c));
      nodes((r + 1) / 2, c / 2 + 1) += 0.5f * x(r, c);
      nodes(r / 2 + 1, (c + 1) / 2) += 0.5f * y(r, c);
    }
  }
  return nodes;
}

PerRatio<Table> IntegrateNodeDifferences(const PerRatio<Field>& differences, std::initializer_list<int> start_rows,
                                         std::initializer_list<int> start_cols) {
  const auto& [u, v] = differences;
  const int rows = u.x.rows();
  const int cols = u.x.cols();
  const auto starts_at = [&](int row) -> float { return std::ranges::find(start_rows, row) != start_rows.end(); };

  // For each start column, the sum of the integrals from the start rows so far. It goes on as each of them does, since
  // a step only adds and halves.
  const LanesOfRow zeros(cols, Lanes::Zero());
  std::vector<LanesOfRow> integrals(start_cols.size(), zeros);
  Lanes starts = Lanes::Zero();
  LanesOfRow across = zeros, down = zeros, total = zeros;
  LanesOfRow all_across = zeros;  // of all integrals together
  PerRatio<Table> out = {Table::Zero(rows, cols), Table::Zero(rows, cols)};
  for (int top = 0, bottom = rows - 1; top < rows; ++top, --bottom) {
    FillLanes(&u.x(top, 0), &v.x(top, 0), &u.x(bottom, 0), &v.x(bottom, 0), cols, across[0].data());
    if (top > 0) FillLanes(&u.y(top - 1, 0), &v.y(top - 1, 0), &u.y(bottom, 0), &v.y(bottom, 0), cols, down[0].data());
    const Lanes starts_onwards = starts * Lanes(1, 1, -1, -1);
    for (int c = 0; c < cols; ++c) {
      all_across[c] = starts * across[c];
      down[c] *= starts_onwards;
      total[c].setZero();
    }
    const float starts_down = starts_at(top);
    const float starts_up = starts_at(bottom);
    const Lanes new_starts(starts_down, starts_down, starts_up, starts_up);
    for (size_t i = 0; i < integrals.size(); ++i) {
      const int start_col = start_cols.begin()[i];
      IntegrateRow(all_across.data(), down.data(), start_col, cols, integrals[i].data(), total.data());
      if ((new_starts != 0).any()) BeginRow(across, new_starts, start_col, integrals[i], total);
    }
    starts += new_starts;
    AddLanes(total[0].data(), cols, &out[0](top, 0), &out[1](top, 0), &out[0](bottom, 0), &out[1](bottom, 0));
  }
  for (Table& table : out) table /= start_rows.size() * start_cols.size();
  return out;
}

PerRatio<Table> IntegrateFromNineStarts(const PerRatio<Field>& differences) {
  const int rows = differences[0].x.rows();
  const int cols = differences[0].x.cols();
  return IntegrateNodeDifferences(differences, {0, rows / 2, rows - 1}, {0, cols / 2, cols - 1});
}

}  // namespace rezaz::davad

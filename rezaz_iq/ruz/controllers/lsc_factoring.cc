/*
 * Splits a gain grid into a coarse residual, with one value for each odd row and column, and the
 * full grid divided by that residual interpolated. The product of both gives the old gains back.
 */
#include "rezaz_iq/ruz/controllers/lsc_factoring.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "rezaz_iq/z3_shared/translator_utils/lsc_channels.h"

namespace rezaz {
namespace {

// The node must not lie on the edge, as its eight neighbours are read too.
float SmallestGainAround(const zeruzeve::LscTables& tables, int row, int col) {
  float smallest = std::numeric_limits<float>::infinity();
  for (const LscChannel* gains : ChannelsOf(tables)) {
    for (int r = row - 1; r <= row + 1; ++r) {
      for (int c = col - 1; c <= col + 1; ++c) smallest = std::fmin(smallest, gains->Get(r * tables.width() + c));
    }
  }
  return smallest;
}

// The one or two of `count` odd nodes that are nearest to a node.
std::pair<int, int> NearestOddNodes(int node, int count) {
  // Node 4 lies between odd nodes 1 and 2, which are grid positions 3 and 5. Node 3 gets 1 twice,
  // and the edges repeat the outermost one.
  return {std::max(node - 1, 0) / 2, std::min(node / 2, count - 1)};
}

}  // namespace

Status FactorLscTables(const zeruzeve::LscTables& full, zeruzeve::LscTables* factored, std::vector<float>* residual) {
  const int width = full.width();
  const int height = full.height();
  if (width % 2 == 0 || height % 2 == 0) return InvalidArgumentError("full_lsc dimensions must be odd.");
  if (width < 3 || height < 3 || !HasGrid(full, width, height))
    return InvalidArgumentError("full_lsc has too few values.");

  residual->clear();
  for (int row = 1; row < height; row += 2) {
    for (int col = 1; col < width; col += 2) residual->push_back(std::max(1.0f, SmallestGainAround(full, row, col)));
  }
  const auto along_row = [&](int odd_row, int col) {
    const auto [left, right] = NearestOddNodes(col, width / 2);
    return ((*residual)[odd_row * (width / 2) + left] + (*residual)[odd_row * (width / 2) + right]) * 0.5f;
  };
  *factored = full;
  for (int row = 0; row < height; ++row) {
    const auto [above, below] = NearestOddNodes(row, height / 2);
    for (int col = 0; col < width; ++col) {
      // No more than the node's own gain, if that is at least 1, so such gains do not fall below
      // 1.
      const float shared = (along_row(above, col) + along_row(below, col)) * 0.5f;
      for (LscChannel* gains : MutableChannelsOf(*factored)) (*gains)[row * width + col] /= shared;
    }
  }
  return OkStatus();
}

}  // namespace rezaz

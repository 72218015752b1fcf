/*
 * Resamples the four gain channels of a lens-shading table onto another grid or a crop of the
 * image. LscCrop has PlaceNodes find, once per axis, which two old nodes each new node lies
 * between, then blends in two passes: along the columns into a scratch buffer, then between that
 * buffer's rows. LscDownsample2x picks nodes and blends nothing. Where new gains are computed,
 * they go into a table of their own that is moved to the output last, so input and output may be
 * one object.
 */
#include "rezaz_iq/z3_shared/translator_utils/lsc_table_geometry.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "platform/processor/widest_vectors.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz_iq/z3_shared/translator_utils/lsc_channels.h"

namespace rezaz {
namespace {

using zeruzeve::LscTables;

// Accepts more values than nodes, since the readers stop at width times height, but not fewer. The
// product is taken in 64 bits because two dimensions from a message can overflow 32.
Status CheckFilled(const LscTables& tables) {
  constexpr std::array<const char*, kLscChannels> kNames = {"r", "gr", "gb", "b"};
  for (int i = 0; i < kLscChannels; ++i) {
    const int size = ChannelsOf(tables)[i]->size();
    if (size >= int64_t{tables.width()} * tables.height()) continue;
    return InvalidArgumentErrorBuilder() << "A shading table of " << tables.width() << " x " << tables.height()
                                         << " has only " << size << " values in lsc_grid_gain_" << kNames[i] << ".";
  }
  return OkStatus();
}

// Their gains are for the caller to set.
LscTables MakeTables(int width, int height) {
  LscTables tables;
  tables.set_width(width);
  tables.set_height(height);
  for (LscChannel* gains : MutableChannelsOf(tables)) {
    // AddNAlreadyReserved needs the capacity that Reserve secures, and gives the field its full
    // size for writes through mutable_data.
    gains->Reserve(width * height);
    gains->AddNAlreadyReserved(width * height);
  }
  return tables;
}

// Where a new node lies between two old ones, on one axis.
struct Between {
  int first;
  int second;
  // 0 is all first, 1 all second.
  float fraction;
};

// Positions count in old nodes: with 17 nodes over 4032 pixels, a crop from 1008 of length 2016
// starts at 1008 * 16 / 4032 = 4, and 17 new nodes lie 16 * 2016 / (4032 * 16) = 0.5 apart.
std::vector<Between> PlaceNodes(int64_t image, int64_t crop_start, int64_t crop_length, int old_nodes, int new_nodes) {
  const int last = old_nodes - 1;
  const float step = static_cast<float>(last * crop_length) / static_cast<float>(image * std::max(new_nodes - 1, 1));
  float position = static_cast<float>(crop_start * last) / static_cast<float>(image);
  std::vector<Between> places(new_nodes);
  for (Between& place : places) {
    // Capping at last - 1 makes the far edge the end of a pair, with a fraction of about 1,
    // instead of a start with no successor. With one old node, last is 0 and both indices become
    // 0.
    const int first = std::max(std::min(SaturatingCast<int>(position), last - 1), 0);
    place = {first, std::min(first + 1, last), position - first};
    position += step;
  }
  return places;
}

float Blend(float from, float to, float fraction) { return std::fma(to - from, fraction, from); }

WIDEST_VECTORS void BlendAcross(const float* row, const Between* columns, int count, float* out) {
  for (int i = 0; i < count; ++i) {
    out[i] = Blend(row[columns[i].first], row[columns[i].second], columns[i].fraction);
  }
}

WIDEST_VECTORS void BlendRows(const float* from, const float* to, float fraction, int count, float* out) {
  for (int i = 0; i < count; ++i) out[i] = Blend(from[i], to[i], fraction);
}

}  // namespace

StatusOr<RegionOfInterest> MakeRegionOfInterest(Size image_size, const Rect& crop) {
  if (image_size.width < 1 || image_size.height < 1 || crop.left() >= image_size.width || crop.right() <= 0 ||
      crop.top() >= image_size.height || crop.bottom() <= 0) {
    return InvalidArgumentErrorBuilder() << "The crop " << crop << " misses the image of " << image_size;
  }
  // Cuts each edge to the image; minmax then swaps edges given in reverse, so top 20 and bottom 10
  // become 10 and 20.
  const auto [left, right] = std::minmax({std::max(crop.left(), 0), std::min(crop.right(), image_size.width)});
  const auto [top, bottom] = std::minmax({std::max(crop.top(), 0), std::min(crop.bottom(), image_size.height)});
  return RegionOfInterest(image_size, Rect(left, top, right, bottom));
}

Status LscCrop(const RegionOfInterest& roi, int32_t out_height, int32_t out_width, const LscTables& in,
               LscTables* out) {
  if (out == nullptr) return InvalidArgumentError("output is nullptr.");
  if (in.width() < 1 || in.height() < 1) return InvalidArgumentError("Input width or height <= 0.");
  if (out_width < 1 || out_height < 1) return InvalidArgumentError("Output width or height <= 0.");
  RETURN_IF_ERROR(CheckFilled(in));
  const Size& image = roi.image_size();
  const Rect& crop = roi.crop_rect();
  if (crop == Rect(0, 0, image.width, image.height) && out_width == in.width() && out_height == in.height()) {
    *out = in;
    return OkStatus();
  }
  // A region can be empty even inside the image, as when left equals right.
  if (crop.width() < 1 || crop.height() < 1) return InvalidArgumentError("Crop margins are wrong.");

  const std::vector<Between> columns = PlaceNodes(image.width, crop.left(), crop.width(), in.width(), out_width);
  const std::vector<Between> rows = PlaceNodes(image.height, crop.top(), crop.height(), in.height(), out_height);
  LscTables cropped = MakeTables(out_width, out_height);
  std::vector<float> across(in.height() * out_width);  // the rows of `in`, at the new columns
  for (int channel = 0; channel < kLscChannels; ++channel) {
    const float* const gains = ChannelsOf(in)[channel]->data();
    // Each old row is blended across once, though several new rows may draw on it.
    for (int y = 0; y < in.height(); ++y) {
      BlendAcross(gains + y * in.width(), columns.data(), out_width, &across[y * out_width]);
    }
    float* target = MutableChannelsOf(cropped)[channel]->mutable_data();
    for (const Between& row : rows) {
      BlendRows(&across[row.first * out_width], &across[row.second * out_width], row.fraction, out_width, target);
      target += out_width;
    }
  }
  *out = std::move(cropped);
  return OkStatus();
}

Status LscCrop(const RegionOfInterest& roi, const LscTables& in, LscTables* out) {
  return LscCrop(roi, in.height(), in.width(), in, out);
}

Status LscDownsample2x(const LscTables& in, LscTables* out) {
  if (out == nullptr) return InvalidArgumentError("out is nullptr.");
  // Odd sizes keep the first and last nodes, and so the image's edges: 5 columns give 0, 2 and 4.
  // Zero and negative sizes fail here too, as their remainder is never 1.
  if (in.width() % 2 != 1 || in.height() % 2 != 1) return InvalidArgumentError("Input Lsc dimensions must be odd.");
  RETURN_IF_ERROR(CheckFilled(in));
  LscTables halved = MakeTables(in.width() / 2 + 1, in.height() / 2 + 1);
  for (int channel = 0; channel < kLscChannels; ++channel) {
    const float* const gains = ChannelsOf(in)[channel]->data();
    float* target = MutableChannelsOf(halved)[channel]->mutable_data();
    for (int y = 0; y < in.height(); y += 2) {
      for (int x = 0; x < in.width(); x += 2) *target++ = gains[y * in.width() + x];
    }
  }
  *out = std::move(halved);
  return OkStatus();
}

}  // namespace rezaz

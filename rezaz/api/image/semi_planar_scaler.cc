#include "rezaz/api/image/semi_planar_scaler.h"

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include <libyuv/planar_functions.h>
#include <libyuv/scale.h>

namespace rezaz {
namespace {

constexpr int32_t kMinSide = 2;

// Begins at even coordinates, where a chroma sample does.
SemiPlanarView CropToShape(SemiPlanarView image, Size shape) {
  const auto fit = [](int32_t side, int64_t wanted) {
    return static_cast<int32_t>(std::clamp<int64_t>(wanted, kMinSide, side));
  };
  const Size size = {fit(image.size.width, int64_t{image.size.height} * shape.width / shape.height),
                     fit(image.size.height, int64_t{image.size.width} * shape.height / shape.width)};
  const ptrdiff_t left = (image.size.width - size.width) / 2 & ~1;
  const ptrdiff_t top = (image.size.height - size.height) / 2 & ~1;
  image.luma += top * image.luma_stride + left;
  image.chroma += top / 2 * image.chroma_stride + left;
  image.size = size;
  return image;
}

// Plane by plane: pairs are scaled from single samples, with their noise and a tint.
void ScaleChroma(const SemiPlanarView& from, const SemiPlanarView& to) {
  const Size source = {from.size.width / 2, from.size.height / 2};
  const Size target = {to.size.width / 2, to.size.height / 2};
  std::vector<uint8_t> large[2], small[2];
  for (auto& plane : large) plane.resize(source.area());
  for (auto& plane : small) plane.resize(target.area());
  libyuv::SplitUVPlane(from.chroma, from.chroma_stride, large[0].data(), source.width, large[1].data(), source.width,
                       source.width, source.height);
  for (int i = 0; i < 2; ++i) {
    libyuv::ScalePlane(large[i].data(), source.width, source.width, source.height, small[i].data(), target.width,
                       target.width, target.height, libyuv::kFilterBox);
  }
  if (from.cr_first != to.cr_first) std::swap(small[0], small[1]);
  libyuv::MergeUVPlane(small[0].data(), target.width, small[1].data(), target.width, to.chroma, to.chroma_stride,
                       target.width, target.height);
}

}  // namespace

void ScaleSemiPlanar(const SemiPlanarView& source, const SemiPlanarView& destination) {
  const SemiPlanarView& to = destination;
  if (std::min({source.size.width, source.size.height, to.size.width, to.size.height}) < kMinSide) return;
  const SemiPlanarView from = CropToShape(source, to.size);

  libyuv::ScalePlane(from.luma, from.luma_stride, from.size.width, from.size.height, to.luma, to.luma_stride,
                     to.size.width, to.size.height, libyuv::kFilterBox);
  ScaleChroma(from, to);
}

}  // namespace rezaz

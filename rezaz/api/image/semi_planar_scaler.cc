#include "rezaz/api/image/semi_planar_scaler.h"

#include <algorithm>
#include <cstddef>

#include <libyuv/planar_functions.h>
#include <libyuv/scale.h>
#include <libyuv/scale_uv.h>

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

}  // namespace

void ScaleSemiPlanar(const SemiPlanarView& source, const SemiPlanarView& destination) {
  const SemiPlanarView& to = destination;
  if (std::min({source.size.width, source.size.height, to.size.width, to.size.height}) < kMinSide) return;
  const SemiPlanarView from = CropToShape(source, to.size);

  libyuv::ScalePlane(from.luma, from.luma_stride, from.size.width, from.size.height, to.luma, to.luma_stride,
                     to.size.width, to.size.height, libyuv::kFilterBox);
  const Size pairs = {to.size.width / 2, to.size.height / 2};
  libyuv::UVScale(from.chroma, from.chroma_stride, from.size.width / 2, from.size.height / 2, to.chroma,
                  to.chroma_stride, pairs.width, pairs.height, libyuv::kFilterBox);
  if (from.cr_first != to.cr_first) {
    libyuv::SwapUVPlane(to.chroma, to.chroma_stride, to.chroma, to.chroma_stride, pairs.width, pairs.height);
  }
}

}  // namespace rezaz

#include "rezaz/memory/semi_planar/mapped_semi_planar.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

bool IsSemiPlanar(const ImageFormat& format) {
  return format.GetHalPixelFormat() == HalPixelFormat::YCBCR_420_888 && format.GetInterleavedChromaOrder().has_value();
}

StatusOr<MappedSemiPlanar> MappedSemiPlanar::Make(const Image& image, BufferAccessMode mode) {
  const ImageFormat& format = image.format();
  if (!IsSemiPlanar(format)) return InvalidArgumentError("Only interleaved YCBCR_420_888 supported");
  ASSIGN_OR_RETURN(auto mapping, Image::MappedImage::Make(image, mode));
  const SemiPlanarView view = {
      .size = image.GetSize(),
      .luma = mapping->GetPointer(0),
      .chroma = mapping->GetPointer(1),
      .luma_stride = format.components()[0].row_stride_bytes,
      .chroma_stride = format.components()[1].row_stride_bytes,
      .cr_first = format.GetInterleavedChromaOrder() == ImageFormat::InterleavedChromaOrder::kCrCb};
  return MappedSemiPlanar{view, std::move(mapping)};
}

}  // namespace rezaz

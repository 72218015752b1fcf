#include "rezaz/memory/make_image.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

StatusOr<std::shared_ptr<Image>> MakeImage(ImageFormat format, Image::Sideband sideband,
                                           std::vector<std::shared_ptr<Buffer>> buffers, bool skip_size_check) {
  if (std::ssize(buffers) != format.GetNumBuffers()) {
    return InvalidArgumentError(StrCat("Wrong number of buffers (", buffers.size(),
                                       ") passed to MakeImage for this format, expected: ", format.GetNumBuffers()));
  }
  for (size_t i = 0; i < buffers.size(); ++i) {
    if (buffers[i] == nullptr) return InvalidArgumentError(StrCat("buffers[", i, "] is nullptr"));
    const uint64_t expected = format.GetBufferSizes()[i];
    if (!skip_size_check && buffers[i]->GetSize() < expected) {
      return InvalidArgumentError(
          StrCat("buffers[", i, "] size: ", buffers[i]->GetSize(), " is smaller than expected size: ", expected));
    }
  }
  CHECK_GE(format.GetNumComponents(), 1);
  return Image::Make(format, std::move(sideband), std::move(buffers));
}

StatusOr<std::shared_ptr<Image>> MakeRaw10Image(Size size, Image::Sideband sideband, std::shared_ptr<Buffer> buffer,
                                                bool skip_size_check) {
  ASSIGN_OR_RETURN(const auto format, ImageFormat::Make(size, HalPixelFormat::RAW10), "Unable to make ImageFormat");
  return MakeImage(format, std::move(sideband), {std::move(buffer)}, skip_size_check);
}

StatusOr<std::shared_ptr<Image>> MakePrivateFormatImage(Size size, Image::Sideband sideband,
                                                        std::shared_ptr<Buffer> buffer, bool skip_size_check) {
  ASSIGN_OR_RETURN(const auto format, ImageFormat::Make(size, HalPixelFormat::RGB_PLANAR_16));
  return MakeImage(format, std::move(sideband), {std::move(buffer)}, skip_size_check);
}

StatusOr<std::shared_ptr<Image>> MakeYuv420Image(Size size, Image::Sideband sideband, std::shared_ptr<Buffer> buffer,
                                                 bool skip_size_check,
                                                 std::optional<ImageFormat::InterleavedChromaOrder> chroma_order,
                                                 std::optional<int> stride_alignment) {
  const HalImageFormat hal_format(HalPixelFormat::YCBCR_420_888, stride_alignment);
  const auto order = chroma_order.value_or(ImageFormat::InterleavedChromaOrder::kCrCb);
  ASSIGN_OR_RETURN(const auto format, ImageFormat::Make(size, hal_format, order), "Unable to make ImageFormat");
  return MakeImage(format, std::move(sideband), {std::move(buffer)}, skip_size_check);
}

}  // namespace rezaz

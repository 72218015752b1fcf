// Images over buffers that were allocated elsewhere. InvalidArgument when a buffer is missing or, unless that check is
// skipped, too small for the format.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/memory/image.h"

namespace rezaz {

// Fatal for a format without components.
StatusOr<std::shared_ptr<Image>> MakeImage(ImageFormat format, Image::Sideband sideband,
                                           std::vector<std::shared_ptr<Buffer>> buffers, bool skip_size_check = false);

StatusOr<std::shared_ptr<Image>> MakeRaw10Image(Size size, Image::Sideband sideband, std::shared_ptr<Buffer> buffer,
                                                bool skip_size_check = false);

// RGB_PLANAR_16.
StatusOr<std::shared_ptr<Image>> MakePrivateFormatImage(Size size, Image::Sideband sideband,
                                                        std::shared_ptr<Buffer> buffer, bool skip_size_check = false);

// Cr comes first unless an order is given.
StatusOr<std::shared_ptr<Image>> MakeYuv420Image(
    Size size, Image::Sideband sideband, std::shared_ptr<Buffer> buffer, bool skip_size_check = false,
    std::optional<ImageFormat::InterleavedChromaOrder> chroma_order = std::nullopt,
    std::optional<int> stride_alignment = std::nullopt);

}  // namespace rezaz

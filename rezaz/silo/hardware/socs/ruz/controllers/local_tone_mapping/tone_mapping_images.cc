/*
 * Compares an image with one of two fixed layouts and reports the first deviation as an invalid
 * argument. The two entry points differ only in the layout they pass. Validate goes from the whole
 * to the parts, and its order matters: the buffer count and the component count have to be settled
 * before the single buffer is read and the components are indexed.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/tone_mapping_images.h"

#include <cstdint>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

using enum ImageFormat::ComponentContent;

struct Layout {
  const char* missing;
  const char* wrong_size;
  Size size;  // none: any
  int num_components;
  int bits_per_pixel;
  ImageFormat::ComponentContent first_content;  // the others follow it
};
constexpr Layout kScaledImage = {"Missing image", "Invalid scaled rgb image size ", kToneMappingImageSize, 3, 16, kRed};
constexpr Layout kMask = {"Missing mask", "Invalid segmentation mask size ", {}, 1, 8, kLuma};

// A layout without a size, as the mask has, takes anything from 1 x 1 up. The scaled image has to
// match its size exactly.
bool Fits(Size size, const Layout& layout) {
  return layout.size.area() > 0 ? size == layout.size : size.width >= 1 && size.height >= 1;
}

Status ValidateComponent(const ImageFormat::Component& component, int index, const Layout& layout) {
  // A plane of 256 x 192 at 16 bits has rows of 256 * 16 / 8 = 512 bytes, so the three planes must
  // start at 0, 98304 and 196608, with no padding between rows or planes.
  const int row_bytes = component.size.width * layout.bits_per_pixel / 8;
  const auto invalid = [&](const char* what, auto value) {
    return InvalidArgumentErrorBuilder() << "Invalid component " << what << value << " on component " << index;
  };
  const auto misplaced = [&](const char* what, int value) {
    return InvalidArgumentErrorBuilder() << "Invalid component " << what << " " << value << " for component "
                                         << ImageFormat::ComponentContentToString(component.content);
  };
  if (!Fits(component.size, layout)) return invalid("size ", component.size);
  if (component.bits_per_pixel != layout.bits_per_pixel) return invalid("bits/pixel ", component.bits_per_pixel);
  if (component.pixel_stride != 1) return invalid("pixel stride ", component.pixel_stride);
  if (component.pixel_phase != 0) return misplaced("pixel phase", component.pixel_phase);
  // The expected content is counted up from the first one, so the enumerators after kRed have to
  // stand in the order of the planes.
  if (static_cast<int>(component.content) != static_cast<int>(layout.first_content) + index) {
    return InvalidArgumentErrorBuilder() << "Invalid component "
                                         << ImageFormat::ComponentContentToString(component.content)
                                         << " for component " << index;
  }
  if (component.offset != index * row_bytes * component.size.height) return misplaced("byte offset", component.offset);
  if (component.row_stride_bytes != row_bytes) return misplaced("row stride", component.row_stride_bytes);
  return OkStatus();
}

Status Validate(const Image* image, const Layout& layout) {
  if (image == nullptr) return InvalidArgumentError(layout.missing);
  if (!Fits(image->GetSize(), layout)) return InvalidArgumentErrorBuilder() << layout.wrong_size << image->GetSize();
  if (image->GetNumBuffers() != 1) {
    return InvalidArgumentErrorBuilder() << "Invalid buffer count " << image->GetNumBuffers();
  }
  const auto& components = image->format().components();
  if (static_cast<int>(components.size()) != layout.num_components) {
    return InvalidArgumentErrorBuilder() << "Invalid component count " << components.size();
  }
  // Summed in 64 bits. The checks of offset and row stride have ruled out gaps, so the sum is the
  // full extent of the image, 3 * 512 * 192 = 294912 bytes for the scaled one. A larger buffer is
  // accepted.
  uint64_t needed = 0;
  for (int index = 0; index < layout.num_components; ++index) {
    RETURN_IF_ERROR(ValidateComponent(components[index], index, layout));
    needed += uint64_t{1} * components[index].row_stride_bytes * components[index].size.height;
  }
  if (const uint64_t size = image->GetSingleBuffer().GetSize(); size < needed) {
    return InvalidArgumentErrorBuilder() << "Insufficient buffer space to hold a full image. " << needed
                                         << " bytes needed, but only have " << size;
  }
  return OkStatus();
}

}  // namespace

Status ValidateScaledImage(const Image* image) { return Validate(image, kScaledImage); }
Status ValidateSegmentationMask(const Image* image) { return Validate(image, kMask); }

}  // namespace rezaz

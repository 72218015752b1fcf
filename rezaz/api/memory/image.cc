/*
 * Puts a format, its sideband data and the buffers behind it together as one image, with one fence
 * for all of them. AllocateImage gets buffers from an allocator and passes them to Image::Make,
 * which refuses a wrong number or a null one before the constructor looks at their fences.
 * MappedImage maps all the buffers and finds each component by its buffer index and offset.
 */
#include "rezaz/api/memory/image.h"

#include <algorithm>
#include <sstream>
#include <utility>

#include "rezaz/api/image/data_space_to_string.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

// Null when no buffer has a fence. The buffers themselves must not be null, which Image::Make sees
// to.
Fence* FirstFence(const std::vector<std::shared_ptr<Buffer>>& buffers) {
  for (const auto& buffer : buffers) {
    if (Fence* fence = buffer->GetFence()) return fence;
  }
  return nullptr;
}

// Compares fences by address, so buffers that share one count as having a single fence. Fences of
// null, A, A give false; A, null, B give true.
bool HaveSeveralFences(const std::vector<std::shared_ptr<Buffer>>& buffers) {
  return std::ranges::any_of(buffers, [first = FirstFence(buffers)](const auto& buffer) {
    return buffer->GetFence() != nullptr && buffer->GetFence() != first;
  });
}

}  // namespace

std::string Image::Sideband::DebugStr() const {
  std::vector<std::pair<std::string, std::string>> fields;
  if (color_filter_arrangement) {
    fields.emplace_back("color_filter_arrangement", ColorFilterArrangementToString(*color_filter_arrangement));
  }
  if (crop_region) fields.emplace_back("crop_region", crop_region->DebugStr());
  if (buffer_metadata) fields.emplace_back("buffer_metadata", StrCat(*buffer_metadata));
  // The start of exposure may be known only later, so its value is read only once it is set; until
  // then the field is left out.
  if (start_of_exposure != nullptr && start_of_exposure->IsSet()) {
    fields.emplace_back("start_of_exposure", StrCat(start_of_exposure->value()));
  }
  if (data_space) fields.emplace_back("data_space", DataSpaceToString(*data_space));
  if (dynamic_range_profile) fields.emplace_back("dynamic_range_profile", rezaz_api::ToString(*dynamic_range_profile));
  if (global_motion) fields.emplace_back("global_motion", (std::ostringstream() << *global_motion).str());
  if (warp_crop_applied) fields.emplace_back("warp_crop_applied", "1");
  return BuildRezazDebugStrWithStrings("Sideband", fields);
}

// Maps the buffers in order. If one fails, its error is returned and the mappings made so far end
// with the vector.
StatusOr<std::unique_ptr<Image::MappedImage>> Image::MappedImage::Make(const Image& image, BufferAccessMode mode) {
  std::vector<std::unique_ptr<BufferMapping>> mappings;
  mappings.reserve(image.buffers().size());
  for (int i = 0; i < image.GetNumBuffers(); ++i) {
    Buffer& buffer = *image.buffers()[i];
    // A buffer that is too small refuses the format's size, so no pointer into the image leaves its memory.
    const uint64_t size = std::max(buffer.GetSize(), image.format().GetBufferSizes()[i]);
    // A buffer of 100 bytes under a format that needs 120 is asked for 120 and fails. One of 200
    // is mapped in full, which for a HwBuffer means cache maintenance of the whole buffer, not of
    // a part.
    ASSIGN_OR_RETURN(mappings.emplace_back(), buffer.Map(0, size, mode));
  }
  return std::make_unique<MappedImage>(image.format(), std::move(mappings));
}

Image::MappedImage::MappedImage(ImageFormat format, std::vector<std::unique_ptr<BufferMapping>> mappings)
    : format_(format), mappings_(std::move(mappings)) {}

// Several components may lie in the same buffer and differ only in offset. The offset counts from
// the start of the buffer, which fits because Make maps from 0. An index out of range is fatal.
uint8_t* Image::MappedImage::GetPointer(int component) const {
  CHECK(component >= 0 && component < format_.GetNumComponents()) << "No component " << component;
  const ImageFormat::Component& layout = format_.components()[component];
  return mappings_[layout.buffer_index]->GetData() + layout.offset;
}

// The count must match because MappedImage::Make uses one index for both the buffers and the
// format's sizes. Nulls are refused because the constructor and the fence methods dereference
// every buffer unchecked.
StatusOr<std::shared_ptr<Image>> Image::Make(ImageFormat format, Sideband sideband,
                                             std::vector<std::shared_ptr<Buffer>> buffers) {
  if (std::ssize(buffers) != format.GetNumBuffers()) {
    return InvalidArgumentError(StrCat("Image needs ", format.GetNumBuffers(), " buffers, got ", buffers.size()));
  }
  for (size_t i = 0; i < buffers.size(); ++i) {
    if (buffers[i] == nullptr) return InvalidArgumentError(StrCat("Image buffer ", i, " is null"));
  }
  return std::make_shared<Image>(Buffer::Sigil(), format, std::move(sideband), std::move(buffers));
}

Image::Image(Buffer::Sigil, ImageFormat format, Sideband sideband, std::vector<std::shared_ptr<Buffer>> buffers)
    : format_(format), sideband_(std::move(sideband)), buffers_(std::move(buffers)) {
  // Merging happens once, here, and only for fences that differ. A fence that a buffer gets later
  // does not become part of a merged one, so fences have to be set before the image is made.
  if (HaveSeveralFences(buffers_)) merged_fence_ = MergeFences({buffers_.begin(), buffers_.end()});
}

BufferCompression Image::GetBufferCompression() const { return HalPixelFormatToBufferCompression(GetHalPixelFormat()); }

// The first buffer speaks for all of them; an image without buffers has no transport.
BufferTransport Image::GetTransport() const {
  return buffers_.empty() ? BufferTransport::kNone : buffers_.front()->properties().transport;
}

Buffer& Image::GetSingleBuffer() const {
  CHECK_EQ(buffers_.size(), 1U);
  return *buffers_.front();
}

void Image::SetSideband(Sideband sideband) { sideband_ = std::move(sideband); }

// Without a merged fence the buffers are asked again at each call. Null means that no buffer has a
// fence.
Fence* Image::GetFence() const { return merged_fence_ != nullptr ? merged_fence_.get() : FirstFence(buffers_); }

bool Image::IsSignalable() const {
  return std::ranges::any_of(buffers_, [](const auto& buffer) { return buffer->IsSignalable(); });
}

// Passes over buffers that cannot be signalled or already are, so those finished earlier keep
// their own status.
void Image::SignalFences(const Status& status) {
  for (const auto& buffer : buffers_) {
    if (buffer->IsSignalable() && !buffer->IsSignaled()) buffer->Signal(status);
  }
}

std::string Image::DebugStr() const {
  return BuildRezazDebugStr("Image", {{"format", format_.DebugStr()}, {"sideband", sideband_.DebugStr()}});
}

// GetPointer takes an index, so the component is looked up again by value. If two are equal, the
// first is found, and its pointer is the same since buffer and offset are equal too.
StatusOr<MappedComponent> GetComponentFor(const Image::MappedImage& image, ImageFormat::ComponentContent content) {
  ASSIGN_OR_RETURN(const ImageFormat::Component component, image.format().GetComponentFor(content));
  const auto& components = image.format().components();
  return MappedComponent{component, image.GetPointer(std::ranges::find(components, component) - components.begin())};
}

// An allocation without an image format is an error here, even if it has buffers. The image shares
// ownership of the buffers, which therefore outlive the local allocation.
StatusOr<std::shared_ptr<Image>> AllocateImage(Allocator& allocator, const Image::Sideband& sideband,
                                               const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                               SourceLocation location) {
  ASSIGN_OR_RETURN(const Allocation allocation, allocator.Allocate(spec, metadata, location));
  if (!allocation.image_format().has_value()) {
    return InvalidArgumentError("Allocating an image but allocator did not give us back an image format.");
  }
  return Image::Make(*allocation.image_format(), sideband, allocation.buffers());
}

StatusOr<std::shared_ptr<Image>> AllocateImage(Allocator& allocator, const FenceFactory& fence_factory,
                                               const Image::Sideband& sideband, const AllocationSpec& spec,
                                               const AllocationLogMetadata& metadata, SourceLocation location) {
  // An empty factory is fatal before anything is allocated.
  CHECK(fence_factory);
  ASSIGN_OR_RETURN(const Allocation allocation, allocator.Allocate(spec, metadata, location));
  if (!allocation.image_format().has_value()) {
    return InvalidArgumentError(
        "Allocating an image with custom fence but allocator did not give us back an image format.");
  }
  // The factory is called once for each buffer, and this has to come before Image::Make, whose
  // constructor decides whether to merge. Two buffers with a new fence each give an image with a
  // merged fence, done when both are.
  for (const auto& buffer : allocation.buffers()) buffer->SetDoneFence(fence_factory());
  return Image::Make(*allocation.image_format(), sideband, allocation.buffers());
}

}  // namespace rezaz

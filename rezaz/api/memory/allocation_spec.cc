#include "rezaz/api/memory/allocation_spec.h"

#include <fmt/format.h>

#include <vector>

#include "absl/hash/hash.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

std::string AllocationFlagsToString(AllocationFlags flags) {
  static constexpr std::pair<AllocationFlags, const char*> kNames[] = {
      {kAllocUncached, "Uncached"},   {kAllocSlcReservation, "SlcReservation"}, {kAllocSecure, "Secure"},
      {kAllocHeap, "Heap"},           {kAllocIpcSharable, "IpcSharable"},       {kAllocFramework, "Framework"},
      {kAllocGpuAccess, "GpuAccess"}, {kAllocJpegInput, "JpegInput"},
  };
  if (flags == kAllocDefault) return "Default";
  std::vector<std::string> names;
  for (const auto& [flag, name] : kNames) {
    if (flags & flag) names.emplace_back(name);
    flags &= ~flag;
  }
  if (flags != 0) names.push_back(fmt::format("{:#x}", flags));
  return StrJoin(names, "+ ");
}

AllocationSpec::AllocationSpec(uint64_t size, AllocationFlags flags, FenceFactory fence_factory)
    : request_(SizeRequest{size, flags}), fence_factory_(std::move(fence_factory)) {
  CHECK_GT(GetSize().value_or(0), 0UL);
}

AllocationSpec::AllocationSpec(ImageFormat image, AllocationFlags flags, FenceFactory fence_factory)
    : request_(ImageRequest{image, flags}), fence_factory_(std::move(fence_factory)) {
  CHECK_GT(GetSize().value_or(0), 0UL);
}

AllocationSpec::AllocationSpec(FrameworkImageRequest request, FenceFactory fence_factory)
    : request_(request), fence_factory_(std::move(fence_factory)) {}

std::optional<uint64_t> AllocationSpec::GetSize() const {
  if (const auto* request = std::get_if<SizeRequest>(&request_)) return request->size;
  if (const ImageFormat* format = image_format()) return format->GetSizeInBytes();
  return std::nullopt;
}

std::optional<AllocationFlags> AllocationSpec::flags() const {
  if (const auto* request = std::get_if<SizeRequest>(&request_)) return request->flags;
  if (const auto* request = std::get_if<ImageRequest>(&request_)) return request->flags;
  return std::nullopt;
}

const ImageFormat* AllocationSpec::image_format() const {
  const auto* request = std::get_if<ImageRequest>(&request_);
  return request == nullptr ? nullptr : &request->image;
}

Status AllocationSpec::CheckSizeAvailable() const {
  return GetSize().has_value() ? OkStatus() : NotFoundError("Size not available: " + DebugStr());
}

StatusOr<AllocationFlags> AllocationSpec::GetFlags() const {
  if (const std::optional<AllocationFlags> value = flags()) return *value;
  return NotFoundError("Flags not available:" + DebugStr());
}

StatusOr<ImageFormat> AllocationSpec::GetImageFormat() const {
  if (const ImageFormat* format = image_format()) return *format;
  return NotFoundError("Image format not available:" + DebugStr());
}

StatusOr<FrameworkImageRequest> AllocationSpec::GetFrameworkImageRequest() const {
  if (const auto* request = std::get_if<FrameworkImageRequest>(&request_)) return *request;
  return NotFoundError("Not a framework image request");
}

std::string AllocationSpec::DebugStr() const {
  constexpr std::string_view kTitle = "AllocationSpec";
  if (const auto* request = std::get_if<FrameworkImageRequest>(&request_)) {
    return BuildRezazDebugStr(kTitle,
                              {{"request_id", StrCat(request->request_id)}, {"stream_id", StrCat(request->stream_id)}});
  }
  if (const ImageFormat* format = image_format()) {
    return BuildRezazDebugStr(kTitle, {{"image", format->DebugStr()}, {"flags", StrCat(*flags())}});
  }
  return BuildRezazDebugStr(kTitle, {{"size", StrCat(*GetSize())}, {"flags", StrCat(*flags())}});
}

size_t AllocationSpec::Hash() const {
  const size_t kind = request_.index();
  if (const auto* request = std::get_if<SizeRequest>(&request_))
    return absl::HashOf(kind, request->size, request->flags);
  if (const auto* request = std::get_if<ImageRequest>(&request_)) {
    return absl::HashOf(kind, request->image, request->flags);
  }
  return absl::HashOf(kind, std::get<FrameworkImageRequest>(request_));
}

}  // namespace rezaz

#include "rezaz/core/z3agui/image_exchange.h"

#include <algorithm>
#include <numeric>

#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/utils/tuning/tuning_utils.h"

namespace rezaz {
namespace {

// As far as both reach.
Status CopyInjectedBytesIntoImage(std::span<const uint8_t> bytes, const Image& image) {
  for (size_t index = 0; index < image.buffers().size() && !bytes.empty(); ++index) {
    const size_t size = std::min<size_t>(image.format().GetBufferSizes()[index], bytes.size());
    ASSIGN_OR_RETURN(const auto mapping, image.buffers()[index]->Map(0, size, BufferAccessMode::kReadWrite));
    std::ranges::copy(bytes.first(size), mapping->GetData());
    bytes = bytes.subspan(size);
  }
  return OkStatus();
}

std::string DescribeColorSpace(const Image::Sideband& sideband) {
  const auto* const color_space =
      sideband.data_space ? std::get_if<rezaz_api::ColorSpace>(&*sideband.data_space) : nullptr;
  if (color_space == nullptr) return "";
  const StatusOr<YuvColorSpaceInfo> info =
      ToYuvColorSpace(*color_space, sideband.dynamic_range_profile.value_or(rezaz_api::DynamicRangeProfile::kStandard));
  if (!info.ok()) return "";
  return fmt::format("_{}_{}_{}{}", static_cast<int>(info->primaries), static_cast<int>(info->transfer_function),
                     static_cast<int>(info->rgb_to_yuv), info->is_full_range ? "_full_range" : "");
}

}  // namespace

std::string MakeImageLabel(const Image& image) {
  const ImageFormat& format = image.format();
  const std::string label =
      fmt::format("{}_{}x{}", static_cast<uint32_t>(format.GetHalPixelFormat()), format.GetWidth(), format.GetHeight());
  if (format.IsRaw(/*verbose=*/false).ok() || format.components().empty()) return label;
  const auto chroma_order = format.GetInterleavedChromaOrder().value_or(ImageFormat::InterleavedChromaOrder::kCbCr);
  return fmt::format("{}_{}{}_{}", label, format.components().front().row_stride_bytes,
                     DescribeColorSpace(image.GetSideband()),
                     ImageFormat::InterleavedChromaOrderToString(chroma_order));
}

uint64_t GetPropertyId(std::string_view label, int32_t camera_id) {
  return z3a_coordinator::HashKey(label) + static_cast<uint64_t>(int64_t{camera_id});
}

void ExchangeImage(z3a_coordinator::CommunicationManager& manager, z3a_coordinator::CommunicationManager::Property kind,
                   std::string_view label, const Image& image, int64_t frame_number, int32_t camera_id,
                   SourceLocation location) {
  if (!manager.HasClients() || !manager.IsActive()) return;
  if (!image.format().IsRaw(/*verbose=*/false).ok()) manager.CheckAndNotifyIdChange(camera_id);
  const uint64_t id = GetPropertyId(label, camera_id);
  const std::vector<uint8_t> injected = manager.FetchOverride(id, frame_number);
  if (manager.IsKeyRequested(id)) {
    manager.PublishImage(location, kind, label, z3a_coordinator::HashKey(label), image, frame_number, camera_id);
  }
  if (const Status status = CopyInjectedBytesIntoImage(injected, image); !status.ok()) {
    LOG_EVERY_N_SEC(ERROR, 1) << "Send image data failed. Get mapped handle of buffer error: " << status;
  }
}

Status CopyBytesIntoImage(std::span<const uint8_t> bytes, const Image& image) {
  const std::vector<int32_t>& planes = image.format().GetPlaneSizes();
  if (const size_t expected = std::reduce(planes.begin(), planes.end(), size_t{0}); bytes.size() != expected) {
    return InternalErrorBuilder() << "input image size != calculated image size : " << bytes.size()
                                  << " != " << expected;
  }
  return CopyInjectedBytesIntoImage(bytes, image);
}

}  // namespace rezaz

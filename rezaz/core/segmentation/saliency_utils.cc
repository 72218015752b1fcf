#include "rezaz/core/segmentation/saliency_utils.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/data_types/shutter_notification.h"

namespace rezaz {
namespace {

constexpr uint8_t kMarked = 153;

// The source element in the middle of each target element.
int Sample(int index, float scale, int source_length) {
  return std::min(source_length - 1, static_cast<int>(std::lround(scale * 0.5f + scale * index)));
}

bool Holds(size_t bytes, Size size, int bits) {
  const auto elements = static_cast<uint64_t>(std::max(size.width, 0)) * std::max(size.height, 0);
  return bytes >= (elements * bits + 7) / 8;
}

}  // namespace

Status SetSaliencyTimestampFromShutter(const Frame* shutter, SaliencyData& data) {
  if (shutter == nullptr || !shutter->IsUsable()) return OkStatus();
  ASSIGN_OR_RETURN(const ShutterNotification* const notification, shutter->GetPayload<ShutterNotification>(),
                   "Failed to get ShutterNotification payload");
  CHECK(notification->GetFence()->IsSignaled());
  ASSIGN_OR_RETURN(data.timestamp, notification->GetStartOfExposureTimestamp(),
                   "Failed to get timestamp from shutter notification");
  return OkStatus();
}

Status FillSimplifiedSaliencyMaps(SaliencyData& data) {
  RETURN_IF_ERROR(SimplifyMap(data.GetSaliencyHeatMapBuffer(), data.heat_map_size(), data.simplified_heat_map_size(),
                              /*bits_per_element=*/4, data.GetSimplifiedSaliencyHeatMapBuffer()));
  return SimplifyMap(data.GetSaliencySegmentationMaskBuffer(), data.segmentation_mask_size(),
                     data.simplified_segmentation_mask_size(), /*bits_per_element=*/1,
                     data.GetSimplifiedSaliencySegmentationMaskBuffer());
}

Status SimplifyMap(std::span<const uint8_t> source, Size source_size, Size target_size, uint8_t bits_per_element,
                   std::span<uint8_t> target) {
  const int bits = bits_per_element;
  if (bits != 1 && bits != 2 && bits != 4 && bits != 8) {
    return InvalidArgumentError("Unsupported bits_per_element value. Only powers of 2 (1, 2, 4, 8) are supported.");
  }
  if (source.data() == nullptr || target.data() == nullptr || !Holds(source.size(), source_size, 8) ||
      !Holds(target.size(), target_size, bits)) {
    return InvalidArgumentError("Invalid input arguments.");
  }
  std::ranges::fill(target, 0);
  if (target_size.width < 1 || target_size.height < 1 || source_size.width < 1 || source_size.height < 1) {
    return OkStatus();
  }
  const float x_scale = static_cast<float>(source_size.width) / target_size.width;
  const float y_scale = static_cast<float>(source_size.height) / target_size.height;
  size_t first_bit = 0;
  for (int y = 0; y < target_size.height; ++y) {
    const uint8_t* const row = source.data() + size_t(Sample(y, y_scale, source_size.height)) * source_size.width;
    for (int x = 0; x < target_size.width; ++x, first_bit += bits) {
      const uint8_t value = row[Sample(x, x_scale, source_size.width)];
      const int element = bits == 1 ? value >= kMarked : value >> (8 - bits);
      target[first_bit / 8] |= element << first_bit % 8;
    }
  }
  return OkStatus();
}

}  // namespace rezaz

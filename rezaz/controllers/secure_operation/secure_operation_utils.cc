#include "rezaz/controllers/secure_operation/secure_operation_utils.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kFaceAuthMaxInflightBuffers{
    "vendor.camera.debug.face_auth_max_inflight_buffers", 5,
    "buffers that each stream of face authentication has in flight"};

constexpr int32_t kMinBuffersWithoutJank = 3;

struct ProtectedMemory {
  int32_t width_alignment;  // pixels
  int64_t budget;           // bytes
  int32_t reserved_buffers;
};

ProtectedMemory GetProtectedMemory() {
  constexpr int32_t kFirstRevisionWithLargeBudget = 10;
  const int32_t revision = EnumToValue(kChipRevision.value_or(ChipRevision::kRuzProA0));
  if (revision < kFirstRevisionWithLargeBudget) return {64, 12 << 20, 0};
  return {revision == kFirstRevisionWithLargeBudget ? 64 : 128, 16 << 20, 2};
}

double BytesPerPixel(HalPixelFormat format) {
  if (format == HalPixelFormat::YCBCR_P010) return 3;
  if (format != HalPixelFormat::YCBCR_420_888)
    LOG(ERROR) << " stream format " << FormatToString(format) << " not supported";
  return 1.5;
}

}  // namespace

int32_t GetSecureOperationMaxBuffers(const GenericSize<int>& size, HalPixelFormat format) {
  const ProtectedMemory memory = GetProtectedMemory();
  const double aligned_width = std::ceil(1.0 * size.width / memory.width_alignment) * memory.width_alignment;
  const int32_t frame_bytes = SaturatingCast<int32_t>(aligned_width * size.height * BytesPerPixel(format));
  const int64_t fitting = frame_bytes > 0 ? memory.budget / frame_bytes : 0;
  const int32_t acquired = GetIntProperty("ro.surface_flinger.max_frame_buffer_acquired_buffers", 2);
  const auto count =
      static_cast<int32_t>(std::clamp<int64_t>(fitting - acquired - memory.reserved_buffers, 1, INT32_MAX));
  if (count < kMinBuffersWithoutJank) {
    LOG(WARNING) << "Secured preview stream configured to " << count << " which is less than minimum required buffers "
                 << kMinBuffersWithoutJank << " to avoid jank.";
  }
  return count;
}

int32_t GetFaceAuthMaxInflightBuffers() { return kFaceAuthMaxInflightBuffers.Get(); }

std::array<int32_t, 4> CropRegionFromMargins(const GenericSize<int>& size, const GenericSize<int>& margins) {
  return {margins.width, margins.height, size.width - 2 * margins.width, size.height - 2 * margins.height};
}

}  // namespace rezaz

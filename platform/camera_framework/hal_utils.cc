/*
 * Classifies streams by direction, format, usage and data space, checks metadata structure, and
 * decides whether new session parameters fit a running session. Both session comparisons split the
 * parameters in two: `OtherParameters` gathers everything except the frame-rate range for an exact
 * comparison, and `FpsRange` supplies the range for a looser one. These helpers return views into
 * the metadata, which must stay unchanged while they are in use.
 */
#include "platform/camera_framework/hal_utils.h"

#include <algorithm>
#include <map>
#include <span>
#include <string_view>

#include "platform/android/metadata/camera_metadata_tags.h"

namespace android::vorivu_camera_hal {
namespace {

using ::aidl::android::hardware::graphics::common::BufferUsage;

constexpr int64_t kVideoCallUseCase = 5;
constexpr int32_t kMaxFpsOfNormalModes = 30;

bool IsOutput(const Stream& stream) { return stream.stream_type == StreamType::kOutput; }

// The bytes of every entry but the frame-rate range, by tag.
std::map<uint32_t, std::string_view> OtherParameters(const HalCameraMetadata* session) {
  std::map<uint32_t, std::string_view> parameters;
  camera_metadata_ro_entry_t entry;
  // A null session ends the loop at once and gives an empty map; otherwise `GetByIndex` ends it by
  // failing past the last entry.
  for (size_t i = 0; session != nullptr && session->GetByIndex(i, &entry) == OK; ++i) {
    if (entry.tag == ANDROID_CONTROL_AE_TARGET_FPS_RANGE) continue;
    // The view spans the raw value bytes, 8 for two int32 values, and comparing views compares
    // those bytes rather than addresses.
    parameters.try_emplace(entry.tag, reinterpret_cast<const char*>(entry.data.u8),
                           entry.count * camera_metadata_type_size[entry.type]);
  }
  return parameters;
}

// Null metadata and a missing range both give an empty span.
std::span<const int32_t> FpsRange(const HalCameraMetadata* session) {
  if (session == nullptr) return {};
  return session->Get<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
}

// The size checks guard the indexing. Two missing ranges therefore do not count as having the same
// upper end.
bool HaveSameUpperEnd(std::span<const int32_t> a, std::span<const int32_t> b) {
  return a.size() == 2 && b.size() == 2 && a[1] == b[1];
}

}  // namespace

bool IsVideoStream(const Stream& stream) {
  return IsOutput(stream) && (stream.usage & static_cast<uint64_t>(BufferUsage::VIDEO_ENCODER));
}

bool IsRawStream(const Stream& stream) {
  using enum ui::PixelFormat;
  return IsOutput(stream) &&
         (stream.format == RAW16 || stream.format == RAW10 || stream.format == RAW12 || stream.format == RAW_OPAQUE);
}

bool IsJPEGSnapshotStream(const Stream& stream) {
  using enum ui::Dataspace;
  return IsOutput(stream) && stream.format == ui::PixelFormat::BLOB &&
         (stream.data_space == JFIF || stream.data_space == LEGACY_JFIF || stream.data_space == JPEG_R);
}

bool IsStreamUseCasesVideoCall(const Stream& stream) { return stream.use_case == kVideoCallUseCase; }

bool IsAbsentOrSound(const HalCameraMetadata* metadata) {
  // The null argument means that no expected size is given for comparison.
  return metadata == nullptr || validate_camera_metadata_structure(metadata->GetRawCameraMetadata(), nullptr) == OK;
}

bool AreSettingsSound(const HalCameraMetadata* settings, const PhysicalMetadata& physical_camera_settings) {
  // Null physical settings pass, as they are permitted in a request.
  return IsAbsentOrSound(settings) && std::ranges::all_of(physical_camera_settings, [](const auto& entry) {
           return IsAbsentOrSound(entry.second.get());
         });
}

bool IsSessionParameterCompatible(const HalCameraMetadata* old_session, const HalCameraMetadata* new_session) {
  if (OtherParameters(old_session) != OtherParameters(new_session)) return false;
  const auto old_range = FpsRange(old_session);
  const auto new_range = FpsRange(new_session);
  // Equal ranges pass at any rate, also when both are missing. Otherwise {15, 30} to {30, 30}
  // passes, while {30, 120} to {120, 120} fails because 120 exceeds 30. `HaveSameUpperEnd` must
  // come first, since it ensures that `new_range[1]` exists.
  return std::ranges::equal(old_range, new_range) ||
         (HaveSameUpperEnd(old_range, new_range) && new_range[1] <= kMaxFpsOfNormalModes);
}

bool IsHighSpeedModeFpsCompatible(StreamConfigurationMode mode, const HalCameraMetadata* old_session,
                                  const HalCameraMetadata* new_session) {
  // There is no limit on the rate here, so {30, 120} to {120, 120} passes, but both sessions must
  // state a range.
  return mode == StreamConfigurationMode::kConstrainedHighSpeed &&
         HaveSameUpperEnd(FpsRange(old_session), FpsRange(new_session)) &&
         OtherParameters(old_session) == OtherParameters(new_session);
}

}  // namespace android::vorivu_camera_hal

#include "rezaz/api/algo/data_types/common.h"

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/algo/data_types/vsync_aligned_timestamp.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"

namespace rezaz {
namespace {

template <typename T>
void Insert(CameraMetadata& metadata, uint32_t tag, const std::vector<T>& values, int type) {
  metadata.InsertOrUpdate(tag, CameraMetadata::Entry<T>(values.size(), values.data()), type);
}

}  // namespace

int64_t GetVsyncAlignedTimestamp(const OisSample& sample, bool prefer_vsync_aligned) {
  return FindVsyncAlignedTimestamp(sample, prefer_vsync_aligned);
}

std::pair<int64_t, int64_t> ComputeExposureWindow(int64_t start_ns, Duration rolling_shutter_skew,
                                                  Duration exposure_time, int32_t row_count, uint32_t row) {
  const double share_of_readout = row_count > 0 ? (row - 1.0) / row_count : 0.0;
  return {start_ns, start_ns + ToInt64Nanoseconds(exposure_time + rolling_shutter_skew * share_of_readout)};
}

std::shared_ptr<OisSamplePacket> OisSamplePacket::MakePending() { return std::make_shared<OisSamplePacket>(); }

std::shared_ptr<OisSamplePacket> OisSamplePacket::MakeReady(std::vector<OisSample> samples) {
  auto packet = MakePending();
  packet->samples_ = std::move(samples);
  packet->fence_.Signal(OkStatus());
  return packet;
}

Fence* OisSamplePacket::GetFence() const { return &fence_; }

std::shared_ptr<const CameraMetadata> OisSamplePacket::GetMetadata() const {
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  // After an error, such as a dropped frame's, the reader may still be adding samples.
  if (const FenceState state = fence_.WaitForDone(ZeroDuration()); !state || !state->ok()) return metadata;

  std::vector<int64_t> timestamps;
  std::vector<float> x_shifts;
  std::vector<float> y_shifts;
  for (const OisSample& sample : samples_) {
    if (!sample.offset) continue;
    timestamps.push_back(sample.vsync_aligned_timestamp_ns.value_or(sample.kernel_timestamp_ns));
    x_shifts.push_back(sample.offset->x);
    y_shifts.push_back(sample.offset->y);
  }
  if (timestamps.empty()) return metadata;
  Insert(*metadata, ANDROID_STATISTICS_OIS_TIMESTAMPS, timestamps, TYPE_INT64);
  Insert(*metadata, ANDROID_STATISTICS_OIS_X_SHIFTS, x_shifts, TYPE_FLOAT);
  Insert(*metadata, ANDROID_STATISTICS_OIS_Y_SHIFTS, y_shifts, TYPE_FLOAT);
  return metadata;
}

absl::flat_hash_set<uint32_t> OisSamplePacket::GetMetadataTags() const {
  return {ANDROID_STATISTICS_OIS_TIMESTAMPS, ANDROID_STATISTICS_OIS_X_SHIFTS, ANDROID_STATISTICS_OIS_Y_SHIFTS};
}

AmberlynMetadataPayload::AmberlynMetadataPayload(std::shared_ptr<const CameraMetadata> metadata,
                                                 std::shared_ptr<Fence> fence)
    : metadata_(std::move(metadata)), fence_(std::move(fence)) {}

Fence* AmberlynMetadataPayload::GetFence() const { return fence_.get(); }

absl::flat_hash_set<uint32_t> AmberlynMetadataPayload::GetMetadataTags() const {
  if (metadata_ == nullptr) return {};
  return GetTagsFromMetadata(*metadata_);
}

}  // namespace rezaz

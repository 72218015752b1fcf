// Samples of the optical image stabiliser, and the metadata of a settling aperture.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include <absl/container/flat_hash_set.h>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

struct OisSample {
  int64_t kernel_timestamp_ns = 0;  // boot clock, stamped by the kernel
  int64_t arrival_timestamp_ns = 0;
  std::optional<int64_t> vsync_aligned_timestamp_ns;
  Point dac;                     // raw position of the two axes
  std::optional<PointF> offset;  // pixels of the full-resolution image
  std::optional<PointF> angle;   // degrees
};

// Falls back to the kernel's time, with a warning, when the sample has no aligned one.
int64_t GetVsyncAlignedTimestamp(const OisSample& sample, bool prefer_vsync_aligned = true);

// Start and end, in ns, of the time in which row `row` (from 1) of `row_count` is exposed.
std::pair<int64_t, int64_t> ComputeExposureWindow(int64_t start_ns, Duration rolling_shutter_skew,
                                                  Duration exposure_time, int32_t row_count, uint32_t row);

// The samples of one interval, oldest first. Read them only after the fence.
class OisSamplePacket : public MetadataSource, public FencedObject {
 public:
  static std::shared_ptr<OisSamplePacket> MakePending();  // signalled later
  static std::shared_ptr<OisSamplePacket> MakeReady(std::vector<OisSample> samples);
  const std::vector<OisSample>& samples() const { return samples_; }
  std::vector<OisSample>& mutable_samples() { return samples_; }  // only before Signal()
  Fence* GetFence() const override;

  // Timestamps and shifts of the samples that have an offset; empty until the packet is signalled.
  std::shared_ptr<const CameraMetadata> GetMetadata() const override;
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override;

 private:
  std::vector<OisSample> samples_;
  mutable SoftwareFence fence_;
};

// A frame's result metadata that is done once the aperture has settled; without a fence, at once.
class AmberlynMetadataPayload : public MetadataSource, public FencedObject {
 public:
  AmberlynMetadataPayload(std::shared_ptr<const CameraMetadata> metadata, std::shared_ptr<Fence> fence);
  Fence* GetFence() const override;  // null without a fence
  std::shared_ptr<const CameraMetadata> GetMetadata() const override { return metadata_; }
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override;

 private:
  std::shared_ptr<const CameraMetadata> metadata_;
  std::shared_ptr<Fence> fence_;
};

}  // namespace rezaz

// Good inputs for the nodes between the sensor and the first YUV image, and an allocator for their outputs.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/core/data_types/request_payload.h"

namespace rezaz {

inline constexpr int32_t kRawStream = 7;

// Manual exposure without boost, and every processing mode FAST.
std::shared_ptr<CameraMetadata> MakeFrontEndSettings();

RequestPayload MakeFrontEndRequest(uint32_t id, absl::flat_hash_set<int32_t> streams = {kRawStream},
                                   std::shared_ptr<const CameraMetadata> settings = MakeFrontEndSettings());

std::shared_ptr<AwbFrameData> MakeDaylightAwbData();

// A buffer that says that devices reach it, and has no memory.
std::shared_ptr<Buffer> MakeEmptyDmaBuffer(uint64_t size, const FenceFactory& fence_factory);

// Stands in for the framework too, whose buffers all have one format. Without a parent, its buffers have no memory.
class StreamAllocator : public Allocator {
 public:
  explicit StreamAllocator(ImageFormat stream_format, std::shared_ptr<Allocator> parent = nullptr);

  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override;
  void Flush() override { ++flushes; }
  void DumpState(std::ostream&) override {}
  std::string GetInstanceName() const override { return "streams"; }
  std::string DebugStr() const override { return "StreamAllocator"; }

  std::atomic<int> calls = 0;
  std::atomic<int> failing_call = 0;  // counted from 1
  std::atomic<int> flushes = 0;

 private:
  const ImageFormat stream_format_;
  const std::shared_ptr<Allocator> parent_;
};

}  // namespace rezaz

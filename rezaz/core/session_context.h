// What a session offers to the graph that it runs: builders and nodes learn from it what to build, and report results
// to it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/api/time/time.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/core/data_types/internal_camera_mapper.h"

namespace rezaz {

class DeviceContext;
class FrameworkAllocator;
class GraphConfiguration;

struct ShutterInfo {
  int64_t soe_timestamp = 0;      // start of exposure, ns, boot clock
  int64_t readout_timestamp = 0;  // start of frame
  Duration frame_duration = {};
  std::vector<StreamGroupState> stream_groups = {};

  bool IsDrop() const { return soe_timestamp == 0 && readout_timestamp == 0; }
};

// Outlives the graph. Frame numbers here are the framework's.
class SessionContext {
 public:
  using PhysicalMetadata = absl::flat_hash_map<CameraId, std::shared_ptr<const CameraMetadata>>;
  static constexpr uint32_t kNoInflightLimit = UINT32_MAX;

  virtual ~SessionContext() = default;

  // Results, from any thread.

  virtual Status OnShutterNotify(uint32_t frame_number, const ShutterInfo& shutter, const CameraId& camera_id) = 0;

  // Null metadata: this part of the result is lost. The pointer then refers to the empty metadata that was reported.
  virtual Status OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata, uint32_t frame_number,
                                     const CameraId& camera_id, uint32_t partial_result,
                                     const PhysicalMetadata& physical_metadata) = 0;

  // No descriptors: the image is lost, its buffer goes back unfilled.
  virtual Status OnImageFrameDone(std::vector<int32_t> fds, int32_t stream_id, uint32_t frame_number,
                                  std::optional<int64_t> buffer_metadata) = 0;

  // No error, whatever the name says: of each group, the streams named will produce an image for the frame, the others
  // will not.
  virtual void OnFrameError(uint32_t frame_number, uint32_t camera_id,
                            const std::vector<StreamGroupState>& stream_groups, bool return_unused_buffers) = 0;

  // While the graph is built: what the framework is told about the streams of a camera.

  virtual void UpdateHalMaxBuffers(const CameraId& camera_id,
                                   const absl::flat_hash_map<int32_t, int32_t>& max_buffers) = 0;
  virtual void UpdateHalStreamUsage(const CameraId& camera_id,
                                    const absl::flat_hash_map<int32_t, uint64_t>& usage_to_add) = 0;
  virtual void UpdateHalPixelFormat(const CameraId& camera_id, int32_t stream_id, HalPixelFormat format) = 0;

  // How many buffers of a stream may be in the graph, and how many frames before their shutter. A stream limit of 0
  // blocks; a front-end limit of 0 is none. The getters are called for every request, also from workers of the graph
  // while a caller is blocked in InjectRequest: they must not wait for that caller.

  virtual void LimitStreamInflightRequests(const absl::flat_hash_map<int32_t, uint32_t>& limits) = 0;
  virtual void LimitFrontendInflightRequests(const CameraId& camera_id, uint32_t limit) = 0;
  virtual uint32_t GetStreamInflightLimit(int32_t stream_id) const = 0;            // or kNoInflightLimit
  virtual uint32_t GetFrontendInflightLimit(const CameraId& camera_id) const = 0;  // or kNoInflightLimit

  // Configuration and allocators are null until streams were configured and the graph is being built.

  virtual DeviceContext* GetDeviceContext() const = 0;
  virtual GraphConfiguration* GetGraphConfiguration() const = 0;
  virtual std::shared_ptr<Allocator> GetGraphAllocator() const = 0;
  virtual FrameworkAllocator* GetFrameworkAllocator() const = 0;
  virtual const CameraId& GetCameraId() const = 0;  // as opened: the logical camera of a multi-camera session
  virtual uint32_t GetPartialResultCount(const CameraId& camera_id) const = 0;
  virtual StatusOr<ThreadPool*> GetThreadPool() const = 0;
  virtual uint64_t GetSessionOpenArgument() const = 0;  // the device's state now: 0 open, 4 folded
  virtual bool IsSoleOpenSession() const = 0;           // no other session held the device when this one was opened
  virtual int32_t GetStreamBufferPrefetchSize() const = 0;
  virtual std::shared_ptr<InternalCameraIdMap> GetInternalCameraIdMap() const = 0;
};

}  // namespace rezaz

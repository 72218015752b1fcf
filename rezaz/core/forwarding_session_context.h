// A session context in front of another one, for nodes that run a graph of their own inside the session's. Passes on
// every call that a subclass does not override.
#pragma once

#include <utility>

#include "rezaz/core/session_context.h"

namespace rezaz {

class ForwardingSessionContext : public SessionContext {
 public:
  // The target is not owned.
  explicit ForwardingSessionContext(SessionContext* target) : target_(target) {}

  Status OnShutterNotify(uint32_t frame_number, const ShutterInfo& shutter, const CameraId& camera_id) override {
    return target_->OnShutterNotify(frame_number, shutter, camera_id);
  }
  Status OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata, uint32_t frame_number,
                             const CameraId& camera_id, uint32_t partial_result,
                             const PhysicalMetadata& physical_metadata) override {
    return target_->OnMetadataFrameDone(metadata, frame_number, camera_id, partial_result, physical_metadata);
  }
  Status OnImageFrameDone(std::vector<int32_t> fds, int32_t stream_id, uint32_t frame_number,
                          std::optional<int64_t> buffer_metadata) override {
    return target_->OnImageFrameDone(std::move(fds), stream_id, frame_number, buffer_metadata);
  }
  void OnFrameError(uint32_t frame_number, uint32_t camera_id, const std::vector<StreamGroupState>& stream_groups,
                    bool return_unused_buffers) override {
    target_->OnFrameError(frame_number, camera_id, stream_groups, return_unused_buffers);
  }

  void UpdateHalMaxBuffers(const CameraId& camera_id,
                           const absl::flat_hash_map<int32_t, int32_t>& max_buffers) override {
    target_->UpdateHalMaxBuffers(camera_id, max_buffers);
  }
  void UpdateHalStreamUsage(const CameraId& camera_id,
                            const absl::flat_hash_map<int32_t, uint64_t>& usage_to_add) override {
    target_->UpdateHalStreamUsage(camera_id, usage_to_add);
  }
  void UpdateHalPixelFormat(const CameraId& camera_id, int32_t stream_id, HalPixelFormat format) override {
    target_->UpdateHalPixelFormat(camera_id, stream_id, format);
  }

  void LimitStreamInflightRequests(const absl::flat_hash_map<int32_t, uint32_t>& limits) override {
    target_->LimitStreamInflightRequests(limits);
  }
  void LimitFrontendInflightRequests(const CameraId& camera_id, uint32_t limit) override {
    target_->LimitFrontendInflightRequests(camera_id, limit);
  }
  uint32_t GetStreamInflightLimit(int32_t stream_id) const override {
    return target_->GetStreamInflightLimit(stream_id);
  }
  uint32_t GetFrontendInflightLimit(const CameraId& camera_id) const override {
    return target_->GetFrontendInflightLimit(camera_id);
  }

  DeviceContext* GetDeviceContext() const override { return target_->GetDeviceContext(); }
  GraphConfiguration* GetGraphConfiguration() const override { return target_->GetGraphConfiguration(); }
  std::shared_ptr<Allocator> GetGraphAllocator() const override { return target_->GetGraphAllocator(); }
  FrameworkAllocator* GetFrameworkAllocator() const override { return target_->GetFrameworkAllocator(); }
  const CameraId& GetCameraId() const override { return target_->GetCameraId(); }
  uint32_t GetPartialResultCount(const CameraId& camera_id) const override {
    return target_->GetPartialResultCount(camera_id);
  }
  StatusOr<ThreadPool*> GetThreadPool() const override { return target_->GetThreadPool(); }
  uint64_t GetSessionOpenArgument() const override { return target_->GetSessionOpenArgument(); }
  bool IsSoleOpenSession() const override { return target_->IsSoleOpenSession(); }
  int32_t GetStreamBufferPrefetchSize() const override { return target_->GetStreamBufferPrefetchSize(); }
  std::shared_ptr<InternalCameraIdMap> GetInternalCameraIdMap() const override {
    return target_->GetInternalCameraIdMap();
  }

 protected:
  SessionContext* target() const { return target_; }
  // For a cached graph that changes its session; only while it does not run.
  void SetTarget(SessionContext* target) { target_ = target; }

 private:
  SessionContext* target_;
};

}  // namespace rezaz

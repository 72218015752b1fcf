// Hands out the framework's own output buffers: the request path registers each one for its request and stream, and a
// node allocates it with that FrameworkImageRequest. One registration serves one allocation.
//
// The framework lends the same few buffers again and again, so one FrameworkBuffer is kept for each descriptor, and
// with it its mappings and its enrolments with devices. Thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/memory/allocation_registry.h"
#include "rezaz/memory/framework_buffer.h"
#include "rezaz/memory/free_image_buffer.h"

namespace rezaz {

class InternalStreamManager;
using FrameworkImageBuffer = FreeImageBuffer;

class FrameworkAllocator : public Allocator {
 public:
  // `provider` is not owned; null when the framework sends every buffer with its request. The manager may be null.
  static StatusOr<std::shared_ptr<FrameworkAllocator>> Create(
      StreamBufferProvider* provider, std::shared_ptr<InternalStreamManager> internal_stream_manager);
  FrameworkAllocator(StreamBufferProvider* provider, std::shared_ptr<InternalStreamManager> internal_stream_manager);
  // Fatal while an allocation is out.
  ~FrameworkAllocator() override;

  // InvalidArgument for a key that is registered, or an unusable description. Waits up to 100 ms for a buffer that the
  // graph still uses from an earlier request, and then aborts that use.
  virtual Status RegisterImage(const FrameworkImageRequest& key, const FrameworkImageBuffer& image,
                               const AllocationLogMetadata& metadata);
  // Keeps a registration that is there, and does not wait. Only tests call it.
  virtual Status RegisterImageIfAbsent(const FrameworkImageRequest& key, const FrameworkImageBuffer& image,
                                       const AllocationLogMetadata& metadata);
  virtual void UnregisterImage(const FrameworkImageRequest& key);

  // Asks the provider for an image that is not registered; NotFound without one. Waits up to 500 ms for the acquire
  // fence, and uses up the registration even when that fails.
  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override;

  // The framework frees these buffers. Those in use get their fence aborted, and stay usable.
  void RemoveBuffer(Span<const int32_t> fds);
  bool IsCached(int32_t fd) const;
  // Drops the idle buffers, and the others when they are released.
  void Flush() override;

  // For a cached graph, while it does not run; null while no session has it.
  void SetStreamBufferProvider(StreamBufferProvider* provider) { stream_buffer_provider_ = provider; }
  virtual std::shared_ptr<InternalStreamManager> GetInternalStreamManager() const { return internal_stream_manager_; }

  void DumpState(std::ostream& os) override;
  std::string GetInstanceName() const override { return "framework"; }
  std::string DebugStr() const override;

 private:
  struct RegisteredImage {
    Allocation allocation;
    std::shared_ptr<Fence> acquire_fence;
  };
  struct CachedBuffer {
    uint64_t buffer_id;  // the framework's; a descriptor's number alone may come to stand for another buffer
    std::shared_ptr<FrameworkBuffer> buffer;
  };
  struct FrameworkAllocationRecord;
  // What has left the cache. Declared before the locks, it frees the buffers after they are released.
  using DroppedBuffers = std::vector<std::shared_ptr<FrameworkBuffer>>;

  bool IsRegistered(const FrameworkImageRequest& key) const;
  void WaitUntilFree(int32_t fd);
  // False when the key is registered already.
  StatusOr<bool> Register(const FrameworkImageRequest& key, const FrameworkImageBuffer& image,
                          const AllocationLogMetadata& metadata);
  std::optional<RegisteredImage> TakeRegistration(const FrameworkImageRequest& key);
  Status RequestFromFramework(StreamBufferProvider& provider, const FrameworkImageRequest& key);
  void Release(const FrameworkAllocationRecord& record);

  std::shared_ptr<Buffer> FindOrMakeBuffer(const FrameworkImageBuffer& image, const ImageFormat& format, size_t index,
                                           const AllocationLogMetadata& metadata, DroppedBuffers& dropped)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(fd_cache_mutex_);
  std::shared_ptr<FrameworkBuffer> Uncache(int32_t fd) ABSL_EXCLUSIVE_LOCKS_REQUIRED(fd_cache_mutex_);

  std::atomic<StreamBufferProvider*> stream_buffer_provider_;
  const std::shared_ptr<InternalStreamManager> internal_stream_manager_;
  AllocationRegistry registry_;

  mutable Mutex registered_images_mutex_;  // taken before fd_cache_mutex_
  absl::flat_hash_map<FrameworkImageRequest, RegisteredImage> registered_images_
      ABSL_GUARDED_BY(registered_images_mutex_);

  mutable Mutex fd_cache_mutex_;
  CondVar fd_freed_cv_;
  absl::flat_hash_map<int32_t, CachedBuffer> fd_cache_ ABSL_GUARDED_BY(fd_cache_mutex_);
  // Allocations that are out, by descriptor and by stream.
  absl::flat_hash_map<int32_t, int32_t> fd_in_use_counts_ ABSL_GUARDED_BY(fd_cache_mutex_);
  absl::flat_hash_map<int32_t, int32_t> stream_request_counts_ ABSL_GUARDED_BY(fd_cache_mutex_);
  uint64_t flush_generation_ ABSL_GUARDED_BY(fd_cache_mutex_) = 0;
};

}  // namespace rezaz

// The interface of everything that gives out buffers. Allocators form a tree: those that cache, cap or choose draw from
// their parents. Nobody gives memory back by a call: dropping the buffers of an allocation releases it, and an
// allocator must outlive what it has handed out.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/memory/allocation_tracker.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

class Allocation : public Printable {
 public:
  // Fatal when a format is given that has another number of buffers.
  Allocation(std::vector<std::shared_ptr<Buffer>> buffers, std::optional<ImageFormat> image_format);

  const std::vector<std::shared_ptr<Buffer>>& buffers() const { return buffers_; }
  const std::optional<ImageFormat>& image_format() const { return image_format_; }

  // Of all buffers.
  uint64_t GetSizeInBytes() const;

  std::string DebugStr() const override;

 private:
  std::vector<std::shared_ptr<Buffer>> buffers_;
  std::optional<ImageFormat> image_format_;
};

class Allocator : public virtual Printable {
 public:
  ~Allocator() override;

  // Thread-safe in every allocator. `location` is the caller's, for reports of what is outstanding.
  virtual StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                        SourceLocation location) = 0;

  // Lets an allocator that caches draw ahead of the first requests, `count` of each spec. Others answer OK.
  virtual Status Preallocate(const std::vector<AllocationSpec>& specs, const AllocationLogMetadata& metadata);
  virtual Status Preallocate(const std::vector<AllocationSpec>& specs, const AllocationLogMetadata& metadata,
                             int32_t count);

  // Drops what this allocator has cached. It does not reach parents or children.
  virtual void Flush();

  virtual void DumpState(std::ostream& os) = 0;
  std::string GetInstanceName() const override = 0;
  std::string DebugStr() const override = 0;

  virtual Span<const std::shared_ptr<Allocator>> GetParents() const;

  // An allocator is a child of its parents from its construction to its destruction.
  void AddChild(Allocator* child);
  void RemoveChild(Allocator* child);
  // A snapshot for reports; a child may be gone a moment later.
  std::vector<Allocator*> GetChildren() const;

  void SetAllocationTracker(std::shared_ptr<AllocationTracker> tracker);

 protected:
  Allocator(std::vector<std::shared_ptr<Allocator>> parents, FenceFactory done_fence_factory);

  const FenceFactory& done_fence_factory() const { return done_fence_factory_; }
  // The spec's own factory or, when that is empty, the allocator's.
  const FenceFactory& FenceFactoryFor(const AllocationSpec& spec) const;

  // Null: log nothing.
  std::shared_ptr<AllocationTracker> allocation_tracker() const;
  // Tells the tracker, if there is one, what has just happened to the buffers.
  void Track(AllocationTracker::Event event, std::string_view allocator_class, const AllocationSpec& spec,
             Span<const std::shared_ptr<Buffer>> buffers, const AllocationLogMetadata& metadata) const;

 private:
  mutable Mutex mutex_;
  absl::flat_hash_set<Allocator*> children_ ABSL_GUARDED_BY(mutex_);
  const std::vector<std::shared_ptr<Allocator>> parents_;
  const FenceFactory done_fence_factory_;
  std::shared_ptr<AllocationTracker> tracker_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz

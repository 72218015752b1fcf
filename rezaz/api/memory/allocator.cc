/*
 * Implements what allocators share: the Allocation they return, the links of the tree, and the
 * reports to a tracker. An allocator holds its parents by shared pointer and registers with them
 * as a raw pointer, which its destructor takes out again, so parents outlive their children. One
 * mutex guards the children and the tracker; the parents and the fence factory are const and need
 * no lock.
 */
#include "rezaz/api/memory/allocator.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

Allocation::Allocation(std::vector<std::shared_ptr<Buffer>> buffers, std::optional<ImageFormat> image_format)
    : buffers_(std::move(buffers)), image_format_(std::move(image_format)) {
  if (image_format_.has_value()) {
    CHECK_EQ(buffers_.size(), static_cast<size_t>(image_format_->GetNumBuffers()));
  }
}

uint64_t Allocation::GetSizeInBytes() const {
  uint64_t bytes = 0;
  for (const auto& buffer : buffers_) bytes += buffer->GetSize();
  return bytes;
}

std::string Allocation::DebugStr() const {
  std::vector<std::string> texts;
  // Null buffers are tolerated in this text only; GetSizeInBytes follows each pointer.
  for (const auto& buffer : buffers_) texts.push_back(buffer == nullptr ? "nullptr" : buffer->DebugStr());
  std::vector<std::pair<std::string, std::string>> fields = {{"buffers", StrJoin(texts, ", ")}};
  if (image_format_.has_value()) fields.emplace_back("image_format", image_format_->DebugStr());
  return BuildRezazDebugStrWithStrings("Allocation", fields);
}

Allocator::Allocator(std::vector<std::shared_ptr<Allocator>> parents, FenceFactory done_fence_factory)
    : parents_(std::move(parents)), done_fence_factory_(std::move(done_fence_factory)) {
  // Parents must be non-null. One that is listed twice still has a single entry for this child, as
  // it keeps a set.
  for (const auto& parent : parents_) parent->AddChild(this);
}

Allocator::~Allocator() {
  for (const auto& parent : parents_) parent->RemoveChild(this);
}

Status Allocator::Preallocate(const std::vector<AllocationSpec>&, const AllocationLogMetadata&) { return OkStatus(); }

Status Allocator::Preallocate(const std::vector<AllocationSpec>&, const AllocationLogMetadata&, int32_t) {
  return OkStatus();
}

void Allocator::Flush() {}

Span<const std::shared_ptr<Allocator>> Allocator::GetParents() const { return parents_; }

void Allocator::AddChild(Allocator* child) {
  MutexLock lock(mutex_);
  children_.insert(child);
}

void Allocator::RemoveChild(Allocator* child) {
  MutexLock lock(mutex_);
  children_.erase(child);
}

std::vector<Allocator*> Allocator::GetChildren() const {
  MutexLock lock(mutex_);
  return {children_.begin(), children_.end()};
}

void Allocator::SetAllocationTracker(std::shared_ptr<AllocationTracker> tracker) {
  MutexLock lock(mutex_);
  // After the swap the parameter holds the old tracker, which is released once the lock is gone,
  // so its destructor does not run under mutex_.
  tracker_.swap(tracker);
}

const FenceFactory& Allocator::FenceFactoryFor(const AllocationSpec& spec) const {
  // The result refers into the spec or this allocator, so it must not be kept beyond the life of
  // either.
  return spec.fence_factory() ? spec.fence_factory() : done_fence_factory_;
}

std::shared_ptr<AllocationTracker> Allocator::allocation_tracker() const {
  MutexLock lock(mutex_);
  return tracker_;
}

void Allocator::Track(AllocationTracker::Event event, std::string_view allocator_class, const AllocationSpec& spec,
                      Span<const std::shared_ptr<Buffer>> buffers, const AllocationLogMetadata& metadata) const {
  // Works on its own shared pointer, so the tracker survives the call even if another thread
  // replaces it, and mutex_ is not held while the tracker takes its own lock.
  if (const auto tracker = allocation_tracker()) {
    tracker->LogEvent(event, GetCurrentBootTimeNanos(), GetInstanceName(), allocator_class, spec, buffers, metadata);
  }
}

}  // namespace rezaz

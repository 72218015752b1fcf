// Puts the elements of a std::vector into buffers of an allocator, so that hardware can be given the buffer behind
// them. Made without an allocator it is std::allocator. Every failure is fatal, since a vector cannot report one.
//
//   std::vector<Entry, VectorAllocator<Entry>> entries(count, VectorAllocator<Entry>(allocator));
//   Submit(entries.get_allocator().GetUnderlyingBuffer(entries.data()));
#pragma once

#include <cstddef>
#include <limits>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

template <typename EntryType>
class VectorAllocator {
 public:
  // Takes one buffer for each block of elements, and keeps it mapped until the block is given back. Thread-safe.
  class EntryStandardAllocator {
   public:
    EntryStandardAllocator(std::shared_ptr<Allocator> allocator, AllocationFlags flags)
        : allocator_(std::move(allocator)), flags_(flags) {}

    EntryType* allocate(size_t n);
    void deallocate(EntryType* ptr, size_t n);

    std::shared_ptr<Buffer> GetBuffer(const EntryType* ptr) const;
    absl::flat_hash_map<const EntryType*, std::shared_ptr<Buffer>> GetBufferMap() const {
      MutexLock lock(mutex_);
      return buffer_map_;
    }

   private:
    const std::shared_ptr<Allocator> allocator_;
    const AllocationFlags flags_;
    const AllocationLogMetadata log_metadata_{.name = "VectorAllocator::EntryStandardAllocator"};
    mutable Mutex mutex_;
    // Both have the same keys.
    absl::flat_hash_map<const EntryType*, std::shared_ptr<Buffer>> buffer_map_ ABSL_GUARDED_BY(mutex_);
    absl::flat_hash_map<const EntryType*, std::unique_ptr<BufferMapping>> handle_map_ ABSL_GUARDED_BY(mutex_);
  };

  using value_type = EntryType;
  using propagate_on_container_move_assignment = std::true_type;
  using propagate_on_container_swap = std::true_type;

  VectorAllocator() = default;
  explicit VectorAllocator(std::shared_ptr<Allocator> allocator, AllocationFlags flags = kAllocHeap) {
    CHECK(allocator != nullptr) << "Please provide a valid Allocator object.";
    underlying_rezaz_allocator_ = std::make_shared<EntryStandardAllocator>(std::move(allocator), flags);
  }
  // Copies share their blocks. There is no move, so a vector that was moved from still fills buffers when reused.
  VectorAllocator(const VectorAllocator&) = default;
  VectorAllocator& operator=(const VectorAllocator&) = default;

  EntryType* allocate(size_t n) {
    CHECK_LE(n, std::numeric_limits<std::size_t>::max() / sizeof(EntryType));
    if (underlying_rezaz_allocator_ == nullptr) return std::allocator<EntryType>().allocate(n);
    return underlying_rezaz_allocator_->allocate(n);
  }

  void deallocate(EntryType* entries, size_t n) {
    if (underlying_rezaz_allocator_ == nullptr) return std::allocator<EntryType>().deallocate(entries, n);
    underlying_rezaz_allocator_->deallocate(entries, n);
  }

  // What a vector adds without a value is left as it lies in memory, for its owner to fill: it would be written twice.
  void construct(EntryType* entry) { ::new (entry) EntryType; }

  // `entries` is what `allocate` returned: a vector's data().
  std::shared_ptr<Buffer> GetUnderlyingBuffer(const EntryType* entries) const {
    CHECK(underlying_rezaz_allocator_ != nullptr)
        << "The underlying allocator of the VectorAllocator is std allocator, calling GetUnderlyingBuffer is an "
           "invalid operation.";
    return underlying_rezaz_allocator_->GetBuffer(entries);
  }

  friend bool operator==(const VectorAllocator&, const VectorAllocator&) = default;

 private:
  std::shared_ptr<EntryStandardAllocator> underlying_rezaz_allocator_;  // null: the process's heap
};

template <typename EntryType>
EntryType* VectorAllocator<EntryType>::EntryStandardAllocator::allocate(size_t n) {
  const StatusOr<Allocation> allocation = allocator_->Allocate(
      AllocationSpec(n * sizeof(EntryType), flags_, GetDoneFenceFactory()), log_metadata_, SourceLocation::current());
  CHECK(allocation.ok()) << allocation.status();
  CHECK_EQ(allocation->buffers().size(), 1U);
  const std::shared_ptr<Buffer>& buffer = allocation->buffers().front();
  CHECK_EQ(buffer->GetSize(), n * sizeof(EntryType));
  auto handle = buffer->Map(0, buffer->GetSize(), BufferAccessMode::kReadWrite);
  CHECK(handle.ok()) << handle.status();
  auto* ptr = reinterpret_cast<EntryType*>((*handle)->GetData());

  MutexLock lock(mutex_);
  CHECK(buffer_map_.find(ptr) == buffer_map_.end());
  buffer_map_.emplace(ptr, buffer);
  handle_map_.emplace(ptr, *std::move(handle));
  return ptr;
}

template <typename EntryType>
void VectorAllocator<EntryType>::EntryStandardAllocator::deallocate(EntryType* ptr, size_t n) {
  typename decltype(handle_map_)::node_type handle;  // both are released after the lock
  typename decltype(buffer_map_)::node_type buffer;
  MutexLock lock(mutex_);
  const auto buffer_it = buffer_map_.find(ptr);
  CHECK(buffer_it != buffer_map_.end());
  CHECK(buffer_it->second->GetSize() == n * sizeof(EntryType));
  buffer = buffer_map_.extract(buffer_it);
  handle = handle_map_.extract(ptr);
}

template <typename EntryType>
std::shared_ptr<Buffer> VectorAllocator<EntryType>::EntryStandardAllocator::GetBuffer(const EntryType* ptr) const {
  MutexLock lock(mutex_);
  const auto pos = buffer_map_.find(ptr);
  CHECK(pos != buffer_map_.end()) << "Cannot find the corresonding buffer. " << buffer_map_.size();
  return pos->second;
}

}  // namespace rezaz

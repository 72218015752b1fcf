// How an allocator learns that an allocation has come back, and the steps that allocators share around that.
#pragma once

#include <memory>
#include <string_view>

#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/util/source_location.h"

namespace rezaz {

// What the buffers of one handed-out allocation share. Each allocator derives its own record, whose destructor is the
// release: it runs on the thread that drops the last of the buffers.
struct AllocationRecord {
  Allocation allocation;  // the buffers behind those handed out
  AllocationSpec spec;
  AllocationLogMetadata metadata;
  SourceLocation location;
};

// The allocation to hand out: for each buffer a proxy that holds the record.
Allocation WrapInProxies(const Allocation& allocation, std::shared_ptr<const AllocationRecord> record,
                         bool forward_cleanups = true);

// Logs an error for each buffer whose done fence is still pending.
void LogUnsignaledBuffers(const Allocation& allocation, std::string_view allocator_name);

// For an allocation that comes back: makes those done fences pending that can be reset.
void ResetFences(const Allocation& allocation);

// For an allocation that goes out again: gives it the kind of fence that the request names, since specs that differ
// only in that are equal and share allocations. Without one, only fences that cannot be reset are replaced.
void RenewFences(const Allocation& allocation, const AllocationSpec& request, const FenceFactory& default_factory);

// For an allocation that leaves a cache. Fence listeners run here, so the caller holds no lock.
void AbortBuffers(const Allocation& allocation, std::string_view reason);

}  // namespace rezaz

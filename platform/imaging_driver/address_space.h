// The memory that one simulated device can reach, by device address.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <span>

#include "platform/imaging_driver/device_model.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

// Addresses have 32 bits, are page aligned and never 0. They are reused late and buffers do not touch, so a stale
// address or an overrun faults instead of hitting a stranger's memory. Thread-safe.
class AddressSpace {
 public:
  class Mapping;

  struct Range {
    std::span<std::byte> bytes;  // to the end of the buffer; empty when the address is not mapped
    MemoryKey key;
  };

  // The address, or a negative errno value. The descriptor is not kept.
  int64_t Map(int fd);

  // The address is free at once; the memory stays reachable while the result lives.
  std::shared_ptr<Mapping> Unmap(uint64_t address);

  Range Find(uint64_t address) const;
  size_t size() const;  // buffers

 private:
  uint64_t FindGap(uint64_t from, uint64_t size) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);  // 0: none

  mutable platform::Mutex mutex_;
  std::map<uint64_t, std::shared_ptr<Mapping>> mappings_ ABSL_GUARDED_BY(mutex_);
  uint64_t next_address_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace imaging_driver

// A limit on what an allocator hands out or keeps.
#pragma once

#include <cstdint>
#include <variant>

namespace rezaz {

struct ItemQuota {
  int32_t items = 0;  // allocations, whatever their number of buffers
};

struct ByteQuota {
  uint64_t bytes = 0;
};

using AllocationQuota = std::variant<ItemQuota, ByteQuota>;

}  // namespace rezaz

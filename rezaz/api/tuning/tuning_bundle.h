#pragma once

#include <memory>
#include <string_view>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

// One frame's tuning blocks, by message name without package. Filled by one thread, then shared read-only.
class TuningBundle {
 public:
  // Replaces a block of the same name. `block` must not be null.
  void AddBlock(std::shared_ptr<const TuningBlock> block);
  std::shared_ptr<const TuningBlock> GetBlock(std::string_view name) const;  // null when absent

 private:
  struct NamedBlock {
    std::string_view name;  // within that of the block
    std::shared_ptr<const TuningBlock> block;
  };
  absl::InlinedVector<NamedBlock, 10> blocks_;  // so few that a search by hash would cost more
};

}  // namespace rezaz

#pragma once

#include <memory>
#include <string_view>

#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

// One frame's tuning blocks, by message name without package. Filled by one thread, then shared read-only.
class TuningBundle {
 public:
  // Replaces a block of the same name. `block` must not be null.
  void AddBlock(std::shared_ptr<const TuningBlock> block);
  std::shared_ptr<const TuningBlock> GetBlock(std::string_view name) const;  // null when absent

 private:
  StringMap<std::shared_ptr<const TuningBlock>> blocks_;
};

}  // namespace rezaz

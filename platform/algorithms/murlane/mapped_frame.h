#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "platform/algorithms/murlane/murlane.h"

namespace rezaz::murlane {

// A frame that is bound to a port, with its planes at addresses whatever its kind of memory. Addresses that come with a
// descriptor win: the descriptor need not hold the planes without a gap.
class MappedFrame {
 public:
  // Nothing when the description contradicts itself or a descriptor cannot be mapped.
  static std::optional<MappedFrame> Map(const MurFrame& description);

  const MurFrame& description() const { return description_; }
  uint8_t* plane(size_t index) const { return planes_[index]; }

  // Whether the two are one image, which a node then changes in place.
  bool IsAliasOf(const MappedFrame& other) const;

 private:
  uint8_t* MapDescriptor(int fd, uint64_t size);

  MurFrame description_;
  std::array<uint8_t*, 4> planes_{};
  std::vector<std::shared_ptr<void>> mappings_;
};

}  // namespace rezaz::murlane

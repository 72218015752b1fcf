#include "platform/algorithms/murlane/mapped_frame.h"

#include <sys/mman.h>
#include <sys/stat.h>

#include <algorithm>
#include <numeric>
#include <span>

namespace rezaz::murlane {

std::optional<MappedFrame> MappedFrame::Map(const MurFrame& description) {
  MappedFrame frame;
  frame.description_ = description;
  if (description.num_planes == 0 || description.num_planes > frame.planes_.size()) return std::nullopt;
  if (description.memory_kind != kMurMemoryAddresses && description.memory_kind != kMurMemoryDescriptors) {
    return std::nullopt;
  }
  const std::span<const uint32_t> sizes(description.plane_size, description.num_planes);

  for (size_t i = 0; i < sizes.size(); ++i) {
    if (uint64_t{description.stride[i]} * description.height[i] > sizes[i]) return std::nullopt;
    uint8_t*& plane = frame.planes_[i];
    if (description.memory_kind == kMurMemoryAddresses || description.plane_address[i] != 0) {
      plane = reinterpret_cast<uint8_t*>(description.plane_address[i]);
    } else if (description.num_fds == 1) {
      plane = i > 0 ? frame.planes_[i - 1] + sizes[i - 1]
                    : frame.MapDescriptor(description.fd[0], std::reduce(sizes.begin(), sizes.end(), uint64_t{0}));
    } else if (i < std::min<size_t>(description.num_fds, std::size(description.fd))) {
      plane = frame.MapDescriptor(description.fd[i], sizes[i]);
    }
    if (plane == nullptr) return std::nullopt;
  }
  return frame;
}

bool MappedFrame::IsAliasOf(const MappedFrame& other) const {
  // Each mapping of a descriptor has its own address.
  const bool both_mapped = !mappings_.empty() && !other.mappings_.empty();
  return planes_[0] == other.planes_[0] || (both_mapped && description_.fd[0] == other.description_.fd[0]);
}

uint8_t* MappedFrame::MapDescriptor(int fd, uint64_t size) {
  struct stat file;
  if (fstat(fd, &file) != 0 || static_cast<uint64_t>(file.st_size) < size) return nullptr;
  void* const address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
  if (address == MAP_FAILED) return nullptr;
  mappings_.emplace_back(address, [size](void* mapping) { munmap(mapping, size); });
  return static_cast<uint8_t*>(address);
}

}  // namespace rezaz::murlane

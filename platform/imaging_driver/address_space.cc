#include "platform/imaging_driver/address_space.h"

#include <sys/mman.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <utility>

namespace imaging_driver {
namespace {

constexpr uint64_t kPageSize = 4096;
constexpr uint64_t kFirstAddress = 0x1000'0000;
constexpr uint64_t kEndAddress = uint64_t{1} << 32;

// Whole pages, and one that stays unmapped behind them.
constexpr uint64_t Footprint(uint64_t size) { return (size + kPageSize - 1) / kPageSize * kPageSize + kPageSize; }

}  // namespace

class AddressSpace::Mapping {
 public:
  Mapping(std::span<std::byte> bytes, uint64_t inode) : bytes_(bytes), inode_(inode) {}
  ~Mapping() { munmap(bytes_.data(), bytes_.size()); }
  Mapping(const Mapping&) = delete;
  Mapping& operator=(const Mapping&) = delete;

  std::span<std::byte> bytes() const { return bytes_; }
  uint64_t inode() const { return inode_; }

 private:
  const std::span<std::byte> bytes_;
  const uint64_t inode_;
};

int64_t AddressSpace::Map(int fd) {
  struct stat file{};
  if (fstat(fd, &file) != 0 || file.st_size <= 0) return -EINVAL;
  const auto size = static_cast<size_t>(file.st_size);
  void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
  if (memory == MAP_FAILED) return errno == ENOMEM ? -ENOMEM : -EINVAL;
  auto mapping = std::make_shared<Mapping>(std::span(static_cast<std::byte*>(memory), size), file.st_ino);

  const platform::MutexLock lock(mutex_);
  uint64_t address = FindGap(std::max(next_address_, kFirstAddress), Footprint(size));
  if (address == 0) address = FindGap(kFirstAddress, Footprint(size));
  if (address == 0) return -ENOMEM;
  mappings_.emplace(address, std::move(mapping));
  next_address_ = address + Footprint(size);
  return static_cast<int64_t>(address);
}

uint64_t AddressSpace::FindGap(uint64_t from, uint64_t size) const {
  for (auto taken = mappings_.lower_bound(from); taken != mappings_.end() && taken->first < from + size; ++taken) {
    from = taken->first + Footprint(taken->second->bytes().size());
  }
  return from + size <= kEndAddress ? from : 0;
}

std::shared_ptr<AddressSpace::Mapping> AddressSpace::Unmap(uint64_t address) {
  const platform::MutexLock lock(mutex_);
  auto entry = mappings_.extract(address);
  return entry.empty() ? nullptr : std::move(entry.mapped());
}

AddressSpace::Range AddressSpace::Find(uint64_t address) const {
  const platform::MutexLock lock(mutex_);
  const auto behind = mappings_.upper_bound(address);
  if (behind == mappings_.begin()) return {};
  const auto& [start, mapping] = *std::prev(behind);
  const uint64_t offset = address - start;
  if (offset >= mapping->bytes().size()) return {};
  return {mapping->bytes().subspan(offset), {mapping->inode(), offset}};
}

size_t AddressSpace::size() const {
  const platform::MutexLock lock(mutex_);
  return mappings_.size();
}

}  // namespace imaging_driver

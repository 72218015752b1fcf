#include "platform/imaging_driver/pixel_memory.h"

#include <sanitizer/asan_interface.h>
#include <sys/mman.h>

#include <algorithm>
#include <deque>
#include <iterator>
#include <memory>

#include "platform/android/log.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {
namespace {

constexpr size_t kHugePage = 2 << 20;
constexpr size_t kSmallestBlock = kHugePage / 16;  // less comes from the heap
constexpr size_t kMaxSpareBytes = 256 << 20;

constexpr size_t BlockSize(size_t bytes) { return (bytes + kHugePage - 1) / kHugePage * kHugePage; }

// Those that came back last, from all images of the process.
class SpareBlocks {
 public:
  static SpareBlocks& Get() {
    static SpareBlocks& blocks = *std::make_unique<SpareBlocks>().release();  // images may end with the process
    return blocks;
  }

  void* Take(size_t size) {  // null when there is none of that size
    const platform::MutexLock lock(mutex_);
    const auto found = std::find_if(blocks_.rbegin(), blocks_.rend(), [&](const Block& b) { return b.size == size; });
    if (found == blocks_.rend()) return nullptr;
    void* const memory = found->memory;
    blocks_.erase(std::next(found).base());
    total_size_ -= size;
    return memory;
  }

  void Return(void* memory, size_t size) {
    std::deque<Block> surplus;
    {
      const platform::MutexLock lock(mutex_);
      blocks_.push_back({memory, size});
      total_size_ += size;
      while (total_size_ > kMaxSpareBytes) {
        total_size_ -= blocks_.front().size;
        surplus.push_back(blocks_.front());
        blocks_.pop_front();
      }
    }
    for (const Block& block : surplus) munmap(block.memory, block.size);
  }

 private:
  struct Block {
    void* memory;
    size_t size;
  };

  platform::Mutex mutex_;
  std::deque<Block> blocks_ ABSL_GUARDED_BY(mutex_);  // the oldest first
  size_t total_size_ ABSL_GUARDED_BY(mutex_) = 0;
};

// Only an aligned block gets huge pages.
void* MapBlock(size_t size) {
  size_t space = size + kHugePage;
  void* const mapped = mmap(nullptr, space, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  CHECK(mapped != MAP_FAILED) << "No memory for an image of " << size << " bytes";
  void* block = mapped;
  std::align(kHugePage, size, block, space);
  if (block != mapped) munmap(mapped, size + kHugePage - space);
  if (space != size) munmap(static_cast<std::byte*>(block) + size, space - size);
  madvise(block, size, MADV_HUGEPAGE);
  return block;
}

void* TakeMemory(size_t bytes) {
  if (bytes < kSmallestBlock) return ::operator new(bytes);
  const size_t size = BlockSize(bytes);
  void* block = SpareBlocks::Get().Take(size);
  if (block == nullptr) block = MapBlock(size);
  ASAN_UNPOISON_MEMORY_REGION(block, bytes);
  ASAN_POISON_MEMORY_REGION(static_cast<std::byte*>(block) + bytes, size - bytes);
  return block;
}

void ReturnMemory(void* memory, size_t bytes) {
  if (bytes < kSmallestBlock) return ::operator delete(memory);
  ASAN_POISON_MEMORY_REGION(memory, bytes);
  SpareBlocks::Get().Return(memory, BlockSize(bytes));
}

}  // namespace

Pixels::Pixels(size_t size) : samples_(static_cast<uint16_t*>(TakeMemory(size * sizeof(uint16_t))), {size}) {}

void Pixels::Return::operator()(uint16_t* samples) const { ReturnMemory(samples, size * sizeof(uint16_t)); }

}  // namespace imaging_driver

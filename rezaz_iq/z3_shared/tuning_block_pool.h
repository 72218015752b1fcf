// Recycles the tuning blocks of one type, which the tuning controller hands out frame by frame.
// Thread-safe. Blocks may outlive their pool.
#pragma once

#include <cstddef>
#include <memory>
#include <utility>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz_iq/z3_shared/isp_tuning_block.h"

namespace rezaz {

template <typename Message>
class TuningBlockPool {
 public:
  using Block = IspTuningBlock<Message>;

  static constexpr size_t kMaxFreeBlocks = 10;

  // A block with an empty message. It comes back when its last holder lets it go.
  std::shared_ptr<Block> Acquire() {
    return {free_list_->Take().release(), [weak_list = std::weak_ptr(free_list_)](Block* released) {
              std::unique_ptr<Block> block(released);
              if (const auto list = weak_list.lock()) list->Keep(std::move(block));
            }};
  }

 private:
  class FreeList {
   public:
    FreeList() { blocks_.reserve(kMaxFreeBlocks); }

    std::unique_ptr<Block> Take() {
      {
        MutexLock lock(mutex_);
        if (!blocks_.empty()) {
          std::unique_ptr<Block> block = std::move(blocks_.back());
          blocks_.pop_back();
          return block;
        }
      }
      return std::make_unique<Block>();
    }

    void Keep(std::unique_ptr<Block> block) {
      block->message().Clear();
      MutexLock lock(mutex_);
      if (blocks_.size() < kMaxFreeBlocks) blocks_.push_back(std::move(block));
    }

   private:
    Mutex mutex_;
    std::vector<std::unique_ptr<Block>> blocks_ ABSL_GUARDED_BY(mutex_);
  };

  const std::shared_ptr<FreeList> free_list_ = std::make_shared<FreeList>();
};

}  // namespace rezaz

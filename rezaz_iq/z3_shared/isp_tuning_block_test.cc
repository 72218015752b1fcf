/*
 * Checks the lens-shading block and the pool that recycles such blocks. Resizing has to keep gains
 * that still fit, a clone must not follow later changes, and the pool has to hand out released
 * blocks emptied, up to a fixed number of them.
 */
#include <memory>
#include <optional>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"
#include "rezaz_iq/z3_shared/tuning_block_pool.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using Pool = TuningBlockPool<zeruzeve::brackenfold::LscTuning>;

TEST(IspLscTuningBlockTest, ResizingKeepsGainsAndACloneIsIndependent) {
  IspLscTuningBlock block;
  block.SetEnableAlsc(true);
  block.MutableLscTables()->add_lsc_grid_gain_gb(2);
  EXPECT_THAT(block.ResizeLscTables({-1, 1}), StatusIs(StatusCode::kInvalidArgument));
  ASSERT_OK(block.ResizeLscTables({3, 1}));
  EXPECT_TRUE(block.GetEnable());
  EXPECT_FALSE(block.GetEnableAlsc());

  // Cloned between the two resizes: the original shrinks to {2}, while the clone must keep all
  // three gains.
  const std::unique_ptr<TuningBlock> clone = block.Clone();
  ASSERT_OK(block.ResizeLscTables({1, 1}));
  EXPECT_THAT(block.GetLscTables().lsc_grid_gain_gb(), ElementsAre(2));
  EXPECT_THAT(dynamic_cast<const LscTuningBlock&>(*clone).GetLscTables().lsc_grid_gain_gb(), ElementsAre(2, 1, 1));
  EXPECT_EQ(IspLscTuningBlock::GetTuningProto(block), &block.message());
}

// Blocks are released in order, so the pool is full when the last one comes back and does not keep
// it. The next Acquire returns the block that was kept last.
TEST(TuningBlockPoolTest, HandsOutTheLastOfTenKeptBlocksEmptied) {
  Pool pool;
  std::vector<std::shared_ptr<IspLscTuningBlock>> blocks(Pool::kMaxFreeBlocks + 1);
  for (auto& block : blocks) {
    block = pool.Acquire();
    block->SetEnable(true);
  }
  // Only the address is remembered; holding a shared_ptr would keep the block from returning to
  // the pool.
  const IspLscTuningBlock* tenth = blocks[Pool::kMaxFreeBlocks - 1].get();
  for (auto& block : blocks) block.reset();

  const auto again = pool.Acquire();
  EXPECT_EQ(again.get(), tenth);
  EXPECT_FALSE(again->GetEnable());
}

TEST(TuningBlockPoolTest, ABlockOutlivesItsPool) {
  // The optional lets the pool be destroyed while the block is still held.
  std::optional<Pool> pool(std::in_place);
  const auto block = pool->Acquire();
  block->SetEnable(true);
  pool.reset();
  EXPECT_TRUE(block->GetEnable());
}

}  // namespace
}  // namespace rezaz

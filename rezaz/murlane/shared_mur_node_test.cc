/*
 * Checks that holders of one key share a node until the last lets go, that a node's destruction
 * waits for its setup, and whether one caller or all of them learn of a failed setup.
 */
#include "rezaz/murlane/shared_mur_node.h"

#include <atomic>
#include <string>
#include <thread>

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

TEST(SharedMurNodesTest, ContextsShareANodeWhileOneOfThemHoldsIt) {
  SharedMurNodes<int, std::string> nodes;
  int made = 0;
  const auto get = [&](int key) { return nodes.GetOrMake(key, [&](SharedMurNode<std::string>&) { ++made; }); };
  auto first = get(1);
  const auto other = get(2);
  EXPECT_EQ(get(1), first);
  EXPECT_EQ(made, 2);
  {
    const MutexLock lock(first->mutex);
    EXPECT_EQ(first->GetFrameIndex(100), 0);
    // Ids below the first one give negative indexes: 99 - 100 is -1, because the subtraction is
    // done in 64 bits.
    EXPECT_EQ(first->GetFrameIndex(99), -1);
  }
  // The last reference to node 1, as the other `get(1)` gave only a temporary.
  first.reset();
  get(1);
  EXPECT_EQ(made, 3);
}

TEST(SharedMurNodesTest, ItsInitialisationEndsBeforeItGoes) {
  std::atomic<bool> go_on = false;
  std::atomic<bool> initialized = false;
  SharedMurNodes<int, std::string> nodes;
  auto node = nodes.GetOrMake(1, [&](SharedMurNode<std::string>& made) {
    made.initialization.Start([&] {
      while (!go_on) std::this_thread::yield();
      const MutexLock lock(made.mutex);
      made.state = "ready";
      initialized = true;
      return InternalError("after all");
    });
  });
  // Until now the task spins, so it cannot have set `initialized` before the reset is due.
  go_on = true;
  node.reset();
  EXPECT_TRUE(initialized);
}

TEST(SharedMurNodesTest, AFailureIsToldToAllOrToTheFirstWhoAsks) {
  AsyncInitialization initialization;
  EXPECT_OK(initialization.Wait());
  initialization.Start([] { return InternalError("no node"); });
  EXPECT_FALSE(initialization.Wait().ok());
  EXPECT_FALSE(initialization.WaitAndTakeError().ok());
  EXPECT_OK(initialization.WaitAndTakeError());
  EXPECT_FALSE(initialization.Wait().ok());
}

}  // namespace
}  // namespace rezaz

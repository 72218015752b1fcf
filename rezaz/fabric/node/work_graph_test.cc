#include "rezaz/fabric/node/work_graph.h"

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using ::testing::UnorderedElementsAre;

TEST(WorkGraphTest, WorkMayRunWhenAllItsParentsAreGone) {
  WorkGraph graph, other;
  auto* const a = graph.AddWork(0, 5, 0);
  auto* const b = other.AddWork(1, 5, 0);
  auto* const c = other.AddWork(2, 5, 0);
  ASSERT_OK(other.Connect(b, c));
  EXPECT_THAT(graph.Connect(a, c), StatusIs(StatusCode::kFailedPrecondition, HasSubstr("Child does not exist")));

  graph.Merge(std::move(other));
  ASSERT_OK(graph.Connect(a, c));
  EXPECT_THAT(graph.head().children, UnorderedElementsAre(a, b));
  EXPECT_THAT(graph.tail().parents, UnorderedElementsAre(c));

  ASSERT_OK(graph.RemoveWork(a));
  EXPECT_THAT(graph.RemoveWork(c), StatusIs(StatusCode::kFailedPrecondition, HasSubstr("not connected to head")));
  ASSERT_OK(graph.RemoveWork(b));
  ASSERT_OK(graph.RemoveWork(c));
  EXPECT_TRUE(graph.head().children.empty() && graph.tail().parents.empty());
}

}  // namespace
}  // namespace rezaz

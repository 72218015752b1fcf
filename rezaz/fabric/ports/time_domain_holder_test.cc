/*
 * Links holders by hand and checks when a domain reaches them, how a second provider or domain is
 * refused, and what remains after a holder in the middle is destroyed.
 */
#include "rezaz/fabric/ports/time_domain_holder.h"

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

TEST(TimeDomainHolderTest, ADomainReachesConsumersLinkedBeforeAndAfterIt) {
  TimeDomainHolder root, middle, early, late;
  // Linked from the far end first, while no domain exists, so SetDomain on root has to travel two
  // levels to reach early.
  ASSERT_OK(middle.AddConsumer(early));
  ASSERT_OK(root.AddConsumer(middle));
  const auto domain = std::make_shared<TimeDomain>("sensor");
  ASSERT_OK(root.SetDomain(domain));
  ASSERT_OK(middle.AddConsumer(late));
  EXPECT_EQ(early.domain(), domain);
  EXPECT_EQ(late.domain(), domain);

  EXPECT_THAT(root.SetDomain(domain),
              StatusIs(StatusCode::kFailedPrecondition, HasSubstr("set to: &{TimeDomain: sensor")));
  EXPECT_THAT(root.AddConsumer(late), StatusIs(StatusCode::kFailedPrecondition, "consumer already has provider"));
  EXPECT_THAT(late.AddConsumer(root), StatusIs(StatusCode::kFailedPrecondition, HasSubstr("already has domain")));
}

TEST(TimeDomainHolderTest, AHolderThatEndsLeavesNoLinksBehind) {
  TimeDomainHolder root, leaf;
  auto middle = std::make_unique<TimeDomainHolder>();
  ASSERT_OK(root.AddConsumer(*middle));
  ASSERT_OK(middle->AddConsumer(leaf));
  middle.reset();
  ASSERT_OK(root.SetDomain(std::make_shared<TimeDomain>("sensor")));
  EXPECT_EQ(leaf.domain(), nullptr);
  // A holder that still has a provider would be refused, so success shows that the destructor of
  // middle cleared the pointer in leaf.
  EXPECT_OK(root.AddConsumer(leaf));
}

}  // namespace
}  // namespace rezaz

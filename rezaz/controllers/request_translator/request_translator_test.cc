#include "rezaz/controllers/request_translator/request_translator.h"

#include <gtest/gtest.h>

#include "rezaz/fabric/frame/time_domain.h"

namespace rezaz {
namespace {

TEST(RequestTranslatorTest, KnowsStoredFramesAndGuessesLaterOnes) {
  const auto wide = std::make_shared<TimeDomain>("wide"), tele = std::make_shared<TimeDomain>("tele");
  RequestTranslator translator;
  translator.StoreRequest(wide, 10, 5);
  translator.StoreRequest(wide, 11, 20);
  translator.StoreRequest(tele, 1, UINT32_MAX);
  translator.EraseRequest(wide, 11);

  EXPECT_EQ(translator.GetRequestId(wide, 10, false), 5u);
  EXPECT_EQ(translator.GetRequestId(wide, 11, true), std::nullopt);
  EXPECT_EQ(translator.GetRequestId(wide, 13, false), std::nullopt);
  EXPECT_EQ(translator.GetRequestId(wide, 13, true), 22u);
  EXPECT_EQ(translator.GetRequestId(tele, 2, true), 0u);
  EXPECT_EQ(translator.GetRequestId(nullptr, 10, true), std::nullopt);
}

TEST(RequestTranslatorTest, DoesNotCollectTheTimeDomainsOfPastGraphs) {
  RequestTranslator translator;
  auto domain = std::make_shared<TimeDomain>("first");
  const std::weak_ptr<TimeDomain> first = domain;
  translator.StoreRequest(domain, 0, 0);
  domain = std::make_shared<TimeDomain>("second");
  translator.StoreRequest(domain, 0, 0);
  EXPECT_TRUE(first.expired());
}

}  // namespace
}  // namespace rezaz

#include "rezaz/memory/cache_lifetime.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(CacheLifetimeTest, AMissAfterAnExpiryDelaysTheNext) {
  CacheLifetime lifetime(3);
  EXPECT_FALSE(lifetime.ExpiresOnReturn(10, /*cache_is_empty=*/true));
  EXPECT_FALSE(lifetime.ExpiresOnReturn(13, false));
  EXPECT_FALSE(lifetime.ExpiresOnReturn(-1, false));
  EXPECT_TRUE(lifetime.ExpiresOnReturn(14, false));

  lifetime.OnMiss(16);  // 3 + 2 frames of grace
  EXPECT_FALSE(lifetime.ExpiresOnReturn(20, true));
  EXPECT_FALSE(lifetime.ExpiresOnReturn(28, false));
  EXPECT_TRUE(lifetime.ExpiresOnReturn(29, false));  // which uses up 3 of them
  EXPECT_FALSE(lifetime.ExpiresOnReturn(34, false));
  EXPECT_TRUE(lifetime.ExpiresOnReturn(35, false));
}

}  // namespace
}  // namespace rezaz

#include "host/test_support/valid_requests.h"

#include <gtest/gtest.h>

namespace host {
namespace {

TEST(ValidRequestsTest, TheTabletServesThemAll) { ExpectValidRequestsAreServed(kTablet, 15); }

}  // namespace
}  // namespace host

#include "host/test_support/valid_requests.h"

#include <gtest/gtest.h>

namespace host {
namespace {

TEST(ValidRequestsTest, TheBenchServesThemAll) { ExpectValidRequestsAreServed(kBench, 15); }

}  // namespace
}  // namespace host

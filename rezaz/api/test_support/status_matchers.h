// GoogleTest assertions and matchers for Status and StatusOr.
//
//   ASSERT_OK_AND_ASSIGN(auto node, Node::Make(spec));
//   EXPECT_OK(node->Start());
//   EXPECT_THAT(node->Start(), StatusIs(StatusCode::kFailedPrecondition, HasSubstr("twice")));
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <ostream>
#include <string>
#include <utility>

#include "rezaz/api/status/status.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace status_internal {

inline Status StatusOf(const Status& status) { return status; }

template <typename T>
Status StatusOf(const StatusOr<T>& result) {
  return result.status();
}

}  // namespace status_internal

template <typename T>
void PrintTo(const StatusOr<T>& result, std::ostream* out) {
  *out << (result.ok() ? "OK: " + ::testing::PrintToString(*result) : result.status().ToString());
}

MATCHER(IsOk, negation ? "is not OK" : "is OK") { return status_internal::StatusOf(arg).ok(); }

MATCHER_P(IsOkAndHolds, value, "") { return arg.ok() && ::testing::ExplainMatchResult(value, *arg, result_listener); }

MATCHER_P(StatusIs, code, "") {
  return ::testing::ExplainMatchResult(code, status_internal::StatusOf(arg).code(), result_listener);
}

// `message` is a text or a matcher of std::string.
MATCHER_P2(StatusIs, code, message, "") {
  const Status status = status_internal::StatusOf(arg);
  return ::testing::ExplainMatchResult(code, status.code(), result_listener) &&
         ::testing::ExplainMatchResult(message, std::string(status.message()), result_listener);
}

}  // namespace rezaz

#define EXPECT_OK(...) EXPECT_THAT(::rezaz::status_internal::StatusOf(__VA_ARGS__), ::rezaz::IsOk())
#define ASSERT_OK(...) ASSERT_THAT(::rezaz::status_internal::StatusOf(__VA_ARGS__), ::rezaz::IsOk())

#define ASSERT_OK_AND_ASSIGN(target, ...) \
  REZAZ_ASSERT_OK_AND_ASSIGN(REZAZ_JOIN(rezaz_result_, __LINE__), target, __VA_ARGS__)
#define REZAZ_ASSERT_OK_AND_ASSIGN(result, target, ...)                \
  auto result = (__VA_ARGS__);                                         \
  ASSERT_TRUE(result.ok()) << #__VA_ARGS__ << ": " << result.status(); \
  target = *std::move(result)

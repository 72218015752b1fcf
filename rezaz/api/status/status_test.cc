/*
 * Checks the text and codes of statuses, the StatusOr rule that no value means an error, and when
 * the builder and its macros build text, return and log.
 */
#include "rezaz/api/status/status.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

TEST(StatusTest, PrintsAndAnnotates) {
  const std::pair<Status, std::string_view> kCases[] = {
      {Status(StatusCode::kOk, "dropped"), "OK"},
      {Annotate(OkStatus(), "dropped"), "OK"},
      {Annotate(NotFoundError("no such port"), "in sensor"), "NOT_FOUND: no such port; in sensor"},
      {Annotate(DataLossError(""), "torn"), "DATA_LOSS: torn"},
      {Annotate(AbortedError("flush"), ""), "ABORTED: flush"},
      {Status(static_cast<StatusCode>(99), "odd"), "99: odd"},
      {StatusFromErrno(0, "dropped"), "OK"},
      {StatusFromErrno(-ETIMEDOUT, "late"), "DEADLINE_EXCEEDED: late"},
      {StatusFromErrno(ENOSPC, "full"), "RESOURCE_EXHAUSTED: full"},
      {StatusFromErrno(EIO, "bus"), "UNKNOWN: bus"},
  };
  // The cases cover dropped messages, joining with "; ", a code without a name, both errno signs
  // and an errno that the table lacks.
  for (const auto& [status, text] : kCases) EXPECT_EQ(status.ToString(), text);
}

TEST(StatusOrTest, NeverClaimsAValueThatItLacks) {
  EXPECT_THAT(StatusOr<int>(), StatusIs(StatusCode::kUnknown));
  EXPECT_THAT(StatusOr<int>(OkStatus()), StatusIs(StatusCode::kInternal));
  // Converting between StatusOr types must carry the error over, not only the value.
  EXPECT_THAT(StatusOr<int64_t>(StatusOr<int>(AbortedError(""))), StatusIs(StatusCode::kAborted));
  EXPECT_DEATH(*StatusOr<int>(NotFoundError("no port")), "Bad StatusOr access: NOT_FOUND: no port");
}

TEST(StatusBuilderTest, MacrosReturnAtTheFirstErrorAndBuildTextOnlyThen) {
  int texts_built = 0;
  // The unique_ptr cannot be copied, so this compiles only if the macro moves the value out.
  const auto run = [&](const Status& start, StatusOr<std::unique_ptr<int>> made) -> StatusOr<int> {
    RETURN_IF_ERROR(start) << "start " << ++texts_built;
    ASSIGN_OR_RETURN(const auto value, std::move(made), "make " << ++texts_built);
    return *value;
  };
  EXPECT_THAT(run(OkStatus(), std::make_unique<int>(7)), IsOkAndHolds(7));
  // The successful run before this built no text, so the counter gives 1 here and 2 in the next
  // run.
  EXPECT_THAT(run(AbortedError("a"), InternalError("b")), StatusIs(StatusCode::kAborted, "a; start 1"));
  EXPECT_THAT(run(OkStatus(), InternalError("b")), StatusIs(StatusCode::kInternal, "b; make 2"));
}

TEST(StatusBuilderTest, LogsOnlyErrorsAndOnlyWhenAsked) {
  const LogCapture log;
  Status(InternalErrorBuilder() << "quiet").IgnoreError();
  EXPECT_OK(Status(StatusBuilder(OkStatus()).Log(android::base::ERROR) << "nothing"));
  Status(InternalErrorBuilder().Log(android::base::ERROR) << "loud").IgnoreError();
  // Comparing the whole log shows that neither "quiet", left at VERBOSE, nor the OK status at
  // ERROR was written.
  EXPECT_EQ(log.text(), "INTERNAL: loud\n");
}

}  // namespace
}  // namespace rezaz

#include "rezaz/utils/profiling/full/report_files.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/utils/profiling/full/analyzer_test_util.h"

namespace rezaz {
namespace {

namespace fs = std::filesystem;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::SizeIs;
using ::testing::UnorderedElementsAreArray;

class ReportFilesTest : public AnalyzerTest {
 protected:
  static std::string PathOf(std::string_view name) { return JoinPath(DevicePath(kReportDirectory), name); }

  std::string NameOf(std::string_view prefix, Duration age) const {
    return StrCat(prefix, absl::FormatTime("-%Y-%m-%d_%H-%M-%S", now_ - age, absl::LocalTimeZone()), "-000001.cpa");
  }

  static std::string Put(std::string name) {
    CHECK_EQ(RecursivelyCreateDir(PathOf("")), OkStatus());
    CHECK_EQ(WriteFileAtomically(PathOf(name), "earlier"), OkStatus());
    return name;
  }

  // The session is still reset, and the next one is recorded.
  void ExpectFailedWriteIsOnlyLogged() {
    Play({.number = 0, .counter = 1, .response = kImageFailed});
    analyzer().DumpAndReset();
    Play({.number = 0, .counter = 1});
    const auto all = analyzer().ConvertToProto().cameras(0).session().entire_session();
    EXPECT_EQ(all.sensor_frames(), 1);
    EXPECT_EQ(all.dropped_frames(), 0);
    EXPECT_THAT(log_.text(),
                AllOf(HasSubstr("[CPA] Not able to write proto to disk: "), Not(HasSubstr("Successfully"))));
  }

  const Time now_ = Now();
};

TEST_F(ReportFilesTest, RemovesOnlyOldReportsOfItsOwnPrefix) {
  const Duration week = Hours(7 * 24);
  Put(NameOf("watchdog", week + Hours(2)));
  std::vector<std::string> kept = {
      Put(NameOf("watchdog", week - Hours(2))),
      Put(NameOf("fatal-error", 2 * week)),
      Put(NameOf("watchdog-copy", 2 * week)),
      Put(NameOf("watchdog", 2 * week) + ".txt"),
      Put("watchdog-notes.cpa"),
      Put("watchdog.cpa"),
      NameOf("watchdog", 3 * week),
      NameOf("watchdog", 4 * week),
  };
  fs::create_directory(PathOf(NameOf("watchdog", 3 * week)));
  fs::create_symlink(PathOf(kept[0]), PathOf(NameOf("watchdog", 4 * week)));

  // Several within one second, too, and one whose empty prefix is the beginning of every name.
  for (const std::string_view prefix : {"watchdog", "watchdog", "watchdog", ""}) {
    ASSERT_OK_AND_ASSIGN(const std::string path, WriteReportFile(prefix, "000001", {}));
    kept.emplace_back(Basename(path));
  }
  EXPECT_THAT(ListReports(), UnorderedElementsAreArray(kept));
}

TEST_F(ReportFilesTest, KeepsAHundredEarlierMulticamReports) {
  fs::create_directories(PathOf(""));
  for (int age = 1; age <= 102; ++age) fclose(fopen(PathOf(NameOf("multicam", Seconds(age))).c_str(), "w"));
  ASSERT_OK(WriteReportFile("multicam", "000002", {}));
  EXPECT_THAT(ListReports(), AllOf(SizeIs(101), Contains(NameOf("multicam", Seconds(100)))));
}

TEST_F(ReportFilesTest, SuffixIsSixDigitsOfTheSignedId) {
  EXPECT_EQ(FormatSessionSuffix(3'000'042), "000042");
  EXPECT_EQ(FormatSessionSuffix(-42), "000042");
  EXPECT_EQ(FormatSessionSuffix(INT64_MIN), "775808");

  SetOption("write_to_disk");
  SetOption("enable_session_idx_suffix");
  const std::string suffix = FormatSessionSuffix(analyzer().GetSessionRandomId());
  analyzer().DumpAndReset();
  EXPECT_THAT(ListReports(), ElementsAre(testing::MatchesRegex("session-ended-.{19}-" + suffix + ".cpa")));
}

TEST_F(ReportFilesTest, DirectoryCannotBeMade) {
  SetOption("write_to_disk");
  fs::create_directories(fs::path(DevicePath(kReportDirectory)).parent_path());
  ASSERT_OK(WriteFileAtomically(DevicePath(kReportDirectory), "a file in its place"));
  ExpectFailedWriteIsOnlyLogged();
}

TEST_F(ReportFilesTest, FullDiskLeavesNoHalfReportAndCostsNoEarlierOne) {
  SetOption("write_to_disk");
  const std::string earlier = Put(NameOf("session-ended", Hours(1000)));
  rlimit unlimited;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &unlimited), 0);
  const rlimit few_bytes = {.rlim_cur = 16, .rlim_max = unlimited.rlim_max};
  const auto previous_handler = std::signal(SIGXFSZ, SIG_IGN);
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &few_bytes), 0);
  ExpectFailedWriteIsOnlyLogged();
  setrlimit(RLIMIT_FSIZE, &unlimited);
  std::signal(SIGXFSZ, previous_handler);
  EXPECT_THAT(ListReports(), ElementsAre(earlier));
}

TEST_F(ReportFilesTest, ReadOnlyDirectory) {
  constexpr uid_t kNobody = 65534;
  SetOption("write_to_disk");
  const std::string earlier = Put(NameOf("session-ended", Hours(1000)));
  fs::permissions(PathOf(""), fs::perms::owner_read | fs::perms::owner_exec);
  const bool was_privileged = seteuid(kNobody) == 0;  // then it might write anywhere
  ExpectFailedWriteIsOnlyLogged();
  if (was_privileged) ASSERT_EQ(seteuid(0), 0);
  fs::permissions(PathOf(""), fs::perms::owner_all);
  EXPECT_THAT(ListReports(), ElementsAre(earlier));
}

}  // namespace
}  // namespace rezaz

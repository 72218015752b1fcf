/*
 * Feeds hand-made profiles to CameraLatencyAnalyzer and checks its two outputs: the atoms that a
 * fake telemetry controller collects, and the report files, which TakeReport reads back and
 * deletes. The analyzer tests build their own instances, so marks, kept profiles and camera
 * records start empty. The profiler test has to use the shared instance, since that is where a
 * CameraLatencyProfiler reports. The report directory is common to all tests, so each must take
 * away the files it causes.
 */
#include "rezaz/utils/profiling/camera_latency_analyzer.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/android/properties.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/utils/profiling/camera_latency_profiler.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::FieldsAre;
using ::testing::HasSubstr;
using ::testing::SizeIs;

// Keeps the atoms in order of arrival; the other calls only satisfy the interface.
class LatencyTelemetry : public TelemetryController {
 public:
  Status ReportCameraLatency(CameraLatencyAtom latency) override {
    atoms.push_back(std::move(latency));
    return OkStatus();
  }
  std::string GetName() const override { return "LatencyTelemetry"; }
  Status ConnectStatsService() override { return OkStatus(); }
  Status ReportCameraSessionStats(const CameraSessionStats&) override { return OkStatus(); }
  Status ReportIspStats(const IspStats&) override { return OkStatus(); }
  Status ReportFmcStats(const FmcStats&) override { return OkStatus(); }
  Status ReportFmcLogicalStats(const FmcLogicalStats&) override { return OkStatus(); }
  Status LogSessionInfo(const SessionInfo&) override { return OkStatus(); }
  Status LogCommandTelemetry(int64_t, const std::vector<CommandStat>&) override { return OkStatus(); }
  Status LogEventTelemetry(int64_t, const std::vector<EventStat>&) override { return OkStatus(); }
  Status ReportCommandError(const CommandErrorReport&) override { return OkStatus(); }
  Status ReportEventError(const EventErrorReport&) override { return OkStatus(); }
  Status ReportAfStats(const AlgorithmStatsRecord&) override { return OkStatus(); }
  Status ReportAeStats(const AlgorithmStatsRecord&) override { return OkStatus(); }
  Status ReportMlBedrockSessionAtom(const MLBedrockSessionAtom&) override { return OkStatus(); }
  void SetSessionId(uint64_t) override {}
  void SetNodeFlag(uint32_t) override {}

  std::vector<CameraLatencyAtom> atoms;
};

// The profiles of the reports that were written, each with its number of latencies; the files are removed.
std::vector<std::pair<std::string, int>> TakeReport() {
  std::vector<std::pair<std::string, int>> profiles;
  std::error_code missing;
  // With an error code, a missing directory gives an empty range instead of an exception, so "no
  // report yet" reads as an empty list. The order of several files is unspecified.
  for (const auto& file : std::filesystem::directory_iterator(DevicePath("/data/vendor/camera/profiler"), missing)) {
    CameraPerformanceDataFile report;
    EXPECT_OK(ReadBinaryProto(file.path(), &report));
    for (const auto& data : report.latencies()) profiles.emplace_back(data.profile_name(), data.latency_data_size());
    std::filesystem::remove(file);
  }
  return profiles;
}

TEST(CameraLatencyAnalyzerTest, ReportsEverySessionToTelemetryAndOnlySlowOnesToAFile) {
  const auto telemetry = std::make_shared<LatencyTelemetry>();
  CameraLatencyAnalyzer analyzer;
  analyzer.SetTelemetryController(telemetry);
  // Each "Overall" in this session is one below its slow limit of 300, 715 or 250. The 900 does
  // not count, because only "Overall" is judged.
  analyzer.Analyze("Camera-Open", {{"ConfigureStreams", 900}, {"Overall", 299}});
  analyzer.Analyze("Camera-Reconfiguration", {{"Overall", 714}});
  analyzer.Analyze("Camera-Close", {{"Overall", 249}});
  EXPECT_THAT(TakeReport(), ElementsAre());

  // Exactly at the limit, which is enough to mark the session slow.
  analyzer.Analyze("Camera-Reconfiguration", {{"Overall", 715}});
  // The lower-case label is not recognized, so this reconfiguration is stored as 0.
  analyzer.Analyze("Camera-Reconfiguration", {{"overall", 5}});
  // Ends the session but does not count as a close, so its latency of 1 is not stored and
  // telemetry repeats the 249.
  analyzer.Analyze("Camera-close", {{"Overall", 1}});
  // The first session got no file, so its profiles are in this one. The three reconfigurations,
  // 714, 715 and 5, share one entry.
  EXPECT_THAT(TakeReport(), ElementsAre(FieldsAre("Camera-Open", 2), FieldsAre("Camera-Reconfiguration", 3),
                                        FieldsAre("Camera-Close", 1), FieldsAre("Camera-close", 1)));
  EXPECT_THAT(telemetry->atoms,
              ElementsAre(FieldsAre(299, 249, ElementsAre(714), 1), FieldsAre(299, 249, ElementsAre(715, 0), 1)));
}

TEST(CameraLatencyAnalyzerTest, CamerasThatAreOpenTogetherKeepTheirOwnTimes) {
  const auto telemetry = std::make_shared<LatencyTelemetry>();
  CameraLatencyAnalyzer analyzer;
  analyzer.SetTelemetryController(telemetry);
  analyzer.Analyze("Camera0-Open", {{"Overall", 10}});
  // Camera0 had no such step and must keep its count of 0 while this one gets 1.
  analyzer.Analyze("Camera1-Open", {{"ConfigureStream", 1}, {"Overall", 20}});
  analyzer.Analyze("Camera1-Reconfiguration", {{"Overall", 21}});
  analyzer.Analyze("Camera0-Close", {{"Overall", 12}});
  analyzer.Analyze("Camera1-Close", {{"Overall", 22}});
  EXPECT_THAT(telemetry->atoms,
              ElementsAre(FieldsAre(10, 12, ElementsAre(), 0), FieldsAre(20, 22, ElementsAre(21), 1)));
}

TEST(CameraLatencyAnalyzerTest, AReportNeitherRepeatsNorReplacesTheOneBefore) {
  CameraLatencyAnalyzer analyzer;
  // These closes are likely to fall within one second, so their files need numbered names to
  // coexist. Each holds one profile because the records are cleared after every report.
  for (int i = 0; i < 3; ++i) analyzer.Analyze("Camera-Close", {{"Overall", 250}});
  const auto one_close = FieldsAre("Camera-Close", 1);
  EXPECT_THAT(TakeReport(), ElementsAre(one_close, one_close, one_close));
}

TEST(CameraLatencyAnalyzerTest, WritesNoFileOnUserBuilds) {
  // Has to be set before the analyzer is constructed, which is when the build type is read. A
  // close of 300 would otherwise be slow enough for a file.
  const platform::ScopedProperty build_type("ro.build.type", "user");
  CameraLatencyAnalyzer().Analyze("Camera-Close", {{"Overall", 300}});
  EXPECT_THAT(TakeReport(), ElementsAre());
}

TEST(CameraLatencyAnalyzerTest, PropertiesDecideWhichSessionsGetAFile) {
  // A latency of 250 is slow and 1 is not. So the fourth case owes its file to write_to_disk
  // alone, and the last shows that lite mode overrides it.
  const struct {
    const char* auto_dump;
    const char* write_to_disk;
    const char* lite;
    float latency;
    size_t profiles;
  } cases[] = {
      {"", "", "", 250, 1},        {"false", "", "", 250, 0},    {"false", "true", "", 250, 1},
      {"", "true", "false", 1, 1}, {"", "true", "true", 250, 0},
  };
  const std::string prefix = "vendor.camera.debug.camera_performance_analyzer.";
  for (const auto& c : cases) {
    const platform::ScopedProperty auto_dump(prefix + "auto_dump_latency", c.auto_dump);
    const platform::ScopedProperty write_to_disk(prefix + "write_to_disk", c.write_to_disk);
    const platform::ScopedProperty lite(prefix + "enable_lite", c.lite);
    // A new analyzer for each case, because lite mode is fixed at construction.
    CameraLatencyAnalyzer().Analyze("Camera-Close", {{"Overall", c.latency}});
    EXPECT_THAT(TakeReport(), SizeIs(c.profiles)) << "case " << &c - cases;
  }
}

TEST(CameraLatencyAnalyzerTest, TelemetryGetsTheSessionWhenNoFileCanBeWritten) {
  const std::string directory = DevicePath("/data/vendor/camera/profiler");
  ASSERT_OK(RecursivelyCreateDir(directory));
  // Makes room for a plain file of the same name, while the parent directories stay. This removes
  // only an empty directory, so earlier tests must have taken their reports.
  std::filesystem::remove(directory);
  ASSERT_OK(WriteFileAtomically(directory, "in the way"));
  const auto telemetry = std::make_shared<LatencyTelemetry>();
  CameraLatencyAnalyzer analyzer;
  analyzer.SetTelemetryController(telemetry);

  const LogCapture log(android::base::WARNING);
  // Exactly the warning limit for a close, so it is both logged and due for a report.
  analyzer.Analyze("Camera-Close", {{"Overall", 850}});
  EXPECT_THAT(log.text(), HasSubstr("[CLA] detected slow Camera-Close latency of 850"));
  EXPECT_THAT(log.text(), HasSubstr("[CPA] Not able to write camera-ended Proto to disk"));
  // No open was seen, so the open latency and the stream count still have their initial -1.
  EXPECT_THAT(telemetry->atoms, ElementsAre(FieldsAre(-1, 850, ElementsAre(), -1)));
  // Removes the file in the way, so that later tests can write reports again.
  std::filesystem::remove(directory);
}

TEST(CameraLatencyAnalyzerTest, KeepsOnlyTheNewestProfilesOfAnEndlessSession) {
  const LogCapture quiet(android::base::ERROR);
  const auto telemetry = std::make_shared<LatencyTelemetry>();
  CameraLatencyAnalyzer analyzer;
  analyzer.SetTelemetryController(telemetry);
  // Only the last of the 3000 is slow, so the report depends on the newest profile being kept.
  for (int i = 0; i < 3000; ++i) analyzer.Analyze("Camera-Reconfiguration", {{"Overall", i == 2999 ? 715 : 1}});
  analyzer.Analyze("Camera-Close", {});
  // The 1000 kept profiles include the close, which leaves 999 reconfigurations. The telemetry
  // list below holds reconfigurations only and so reaches the full 1000.
  EXPECT_THAT(TakeReport(), ElementsAre(FieldsAre("Camera-Reconfiguration", 999), FieldsAre("Camera-Close", 0)));
  ASSERT_THAT(telemetry->atoms[0].reconfiguration_latencies, SizeIs(1000));
  EXPECT_EQ(telemetry->atoms[0].reconfiguration_latencies.back(), 715);
}

TEST(CameraLatencyProfilerTest, HandsItsProfileToTheAnalyzerUnlessThatIsSwitchedOff) {
  const auto telemetry = std::make_shared<LatencyTelemetry>();
  CameraLatencyAnalyzer::GetInstance().SetTelemetryController(telemetry);
  for (const char* enable : {"false", ""}) {
    const platform::ScopedProperty property("vendor.camera.debug.camera_performance_analyzer.enable", enable);
    CameraLatencyProfiler profiler(CameraLatencyProfiler::kKeepLatencies);
    profiler.SetProfileName("Camera-Close");
    profiler.BeginInterval("Overall", 0);
    profiler.EndInterval("Overall", 0);
    // The profiler reports from its destructor, at the end of the round, so nothing has arrived
    // yet even when analysis is on.
    EXPECT_THAT(telemetry->atoms, SizeIs(0));
  }
  ASSERT_THAT(telemetry->atoms, SizeIs(1));
  // The interval is measured in real time, so no exact value can be expected.
  EXPECT_GE(telemetry->atoms[0].close_latency, 0);
  TakeReport();  // a busy machine makes any close slow
}

}  // namespace
}  // namespace rezaz

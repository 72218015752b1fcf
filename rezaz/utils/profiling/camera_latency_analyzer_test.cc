#include "rezaz/utils/profiling/camera_latency_analyzer.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/android/properties.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::FieldsAre;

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

// The profiles of the report that was written, each with its number of latencies; the file is removed.
std::vector<std::pair<std::string, int>> TakeReport() {
  std::vector<std::pair<std::string, int>> profiles;
  std::error_code missing;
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
  analyzer.Analyze("Camera-Open", {{"ConfigureStreams", 900}, {"Overall", 299}});
  analyzer.Analyze("Reconfiguration", {{"Overall", 714}});
  analyzer.Analyze("Camera-Close", {{"Overall", 249}});
  EXPECT_THAT(TakeReport(), ElementsAre());

  analyzer.Analyze("Reconfiguration", {{"Overall", 715}});
  analyzer.Analyze("Reconfiguration", {{"overall", 5}});
  analyzer.Analyze("Camera-close", {{"Overall", 1}});
  EXPECT_THAT(TakeReport(), ElementsAre(FieldsAre("Reconfiguration", 2), FieldsAre("Camera-close", 1)));
  EXPECT_THAT(telemetry->atoms,
              ElementsAre(FieldsAre(299, 249, ElementsAre(714), 1), FieldsAre(299, 249, ElementsAre(715, 0), 1)));
}

TEST(CameraLatencyAnalyzerTest, WritesNoFileOnUserBuilds) {
  const platform::ScopedProperty build_type("ro.build.type", "user");
  CameraLatencyAnalyzer().Analyze("Camera-Close", {{"Overall", 300}});
  EXPECT_THAT(TakeReport(), ElementsAre());
}

}  // namespace
}  // namespace rezaz

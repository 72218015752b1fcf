#include "rezaz/products/peripheral_prober/peripheral_prober.h"

#include <filesystem>
#include <set>

#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/products/peripheral_prober/probe_report.pb.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

namespace fs = std::filesystem;
using ::testing::ElementsAre;
using ::testing::FieldsAre;
using ::testing::HasSubstr;

TEST(PeripheralProberTest, CountsFailedAttemptsAndLeavesEveryDeviceOff) {
  const SimulatedMachine phone;
  phone.machine().FailCommand("gdc1", QMIS_CMD_ID_DEVICE_ENABLE, -EIO);
  const LogCapture log;
  ProbeResultWriter writer("/data/probes");
  PeripheralProber prober({{"/dev/qmis-gdc0", {}, 0x40, 0},
                           {"/dev/qmis-gdc0", {}, 0x40, 0x1234},
                           {"/dev/qmis-gdc1", {}, 0x40, std::nullopt},
                           {"/dev/qmis-absent"}},
                          phone.device_factory(), &writer);
  EXPECT_THAT(prober.ProbeDevices(2), ElementsAre(FieldsAre("gdc0", 2, 0), FieldsAre("gdc0", 2, 2),
                                                  FieldsAre("gdc1", 2, 1), FieldsAre("/dev/qmis-absent", 0, 0)));
  EXPECT_THAT(log.text(), HasSubstr("Device gdc1 failed to enable"));
  EXPECT_FALSE(phone.IsPowered("gdc0") || phone.IsPowered("gdc1"));

  const fs::path file = fs::directory_iterator(DevicePath("/data/probes"))->path();
  EXPECT_THAT(file.filename().string(),
              testing::MatchesRegex(R"(camera_peripheral_probe_result-[-0-9]{10}_[-0-9]{8}\.[0-9]{6}\.binpb)"));
  peripheral_prober::Report report;
  ASSERT_OK(ReadBinaryProto(file, &report));
  ASSERT_EQ(report.results_size(), 4);
  EXPECT_EQ(report.results(2).ShortDebugString(), R"(device_name: "gdc1" attempts: 2 failures: 1)");
}

TEST(ProbeResultWriterTest, KeepsTheNewFileAndTheNineBeforeItEvenWhenTheClockWentBack) {
  const fs::path directory = DevicePath("/data/rotation");
  ASSERT_OK(RecursivelyCreateDir(directory / "Subdirectory"));
  for (int age = 0; age < 12; ++age) {
    ASSERT_OK(WriteFileAtomically(directory / StrCat(age), ""));
    fs::last_write_time(directory / StrCat(age), fs::file_time_type::clock::now() + std::chrono::hours(20 - age));
  }
  ASSERT_OK(ProbeResultWriter("/data/rotation").WriteResults({}));
  std::set<std::string> names;
  for (const auto& entry : fs::directory_iterator(directory)) names.insert(entry.path().filename());
  EXPECT_THAT(names, ElementsAre("0", "1", "2", "3", "4", "5", "6", "7", "8", "Subdirectory", HasSubstr(".binpb")));
}

}  // namespace
}  // namespace rezaz

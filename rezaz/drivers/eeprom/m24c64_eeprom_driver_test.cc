#include <cstdint>
#include <string>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/drivers/eeprom/m24c64_eeprom_driver.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

constexpr char kDevice[] = "eeprom-fyrax-rear";

class M24c64EepromDriverTest : public testing::Test, public SimulatedMachine {
 protected:
  M24c64EepromDriverTest() : SimulatedMachine({.eeprom_dir = testing::TempDir()}) {}
};

TEST_F(M24c64EepromDriverTest, LoadsItsRangeOnceInChunksAndStartsOverAfterAFailure) {
  std::string content;
  for (int i = 0; i < 300; ++i) content.push_back(static_cast<char>(i % 251));
  ASSERT_OK(WriteFileAtomically(JoinPath(testing::TempDir(), "eeprom-fyrax-rear.bin"), content));
  ASSERT_OK_AND_ASSIGN(const auto driver, MakeEepromDriver(OpenClient(kDevice), {1, 300}, 1));
  EXPECT_THAT(driver->LoadData(), StatusIs(StatusCode::kFailedPrecondition));

  ASSERT_OK(driver->PowerUp());
  machine().FailCommand(kDevice, QMIS_CMD_ID_REGISTER_IO, -EIO);
  EXPECT_FALSE(driver->LoadData().ok());
  EXPECT_THAT(driver->GetData().status(), StatusIs(StatusCode::kFailedPrecondition));

  const int commands = machine().CommandCount(kDevice, QMIS_CMD_ID_REGISTER_IO);
  ASSERT_OK(driver->LoadData());
  ASSERT_OK(driver->LoadData());
  EXPECT_EQ(machine().CommandCount(kDevice, QMIS_CMD_ID_REGISTER_IO) - commands, 3);
  ASSERT_OK(driver->PowerDown());
  EXPECT_FALSE(IsPowered(kDevice));
  ASSERT_OK_AND_ASSIGN(const Span<const uint8_t> data, driver->GetData());
  EXPECT_EQ(std::string(data.begin(), data.end()), content.substr(1) + "\xFF");
}

TEST_F(M24c64EepromDriverTest, RefusesLayoutsThatThePartDoesNotHave) {
  EXPECT_THAT(MakeEepromDriver(OpenClient(kDevice), {0, 0x10000}, 1).status(),
              StatusIs(StatusCode::kInvalidArgument,
                       "Unsupported address range. Requested: [0, 65536]; Supported: [0, 65535]"));
  EXPECT_THAT(MakeEepromDriver(OpenClient(kDevice), {0, 0xFFFF}, 2).status(), StatusIs(StatusCode::kInvalidArgument));
}

}  // namespace
}  // namespace rezaz

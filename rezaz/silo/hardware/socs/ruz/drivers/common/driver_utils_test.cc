/*
 * Checks the block size lookup for a lossy and a lossless format, and the exact text of a register
 * dump, both when the block can be read and after its device has been disabled.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_utils.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

TEST(DriverUtilsTest, OnlyLossyFormatsHaveABlockSize) {
  EXPECT_THAT(GetHbwcLossyInfo(HalPixelFormat{0x170}), IsOkAndHolds(2u));
  EXPECT_THAT(GetHbwcLossyInfo(HalPixelFormat::YCBCR_420_HBWC), StatusIs(StatusCode::kInvalidArgument));
}

TEST(DriverUtilsTest, ADumpShowsTheRegistersOrWhyItCannot) {
  const SimulatedMachine simulation;
  simulation.UseRegisterFile("mcsc");
  const auto client = simulation.OpenEnabledClient("mcsc");
  simulation.SetRegister("mcsc", 1, 0x4, 0xAB);
  simulation.SetRegister("mcsc", 1, 0x10, 0xC);
  std::string text;
  // 22 bytes cover five whole registers, so 0x10 is the last one shown and stands on a line of its
  // own.
  DumpRegisters("S", client.get(), 1, 22, &text);
  EXPECT_EQ(text,
            "======== Dumping Registers (S) << Start ========\n"
            "[S] 0x0 : 0x0 0xab 0x0 0x0\n"
            "[S] 0x10 : 0xc\n"
            "======== Dumping Registers (S) << End ========\n");
  // The second dump goes to the same string, which shows that text is appended rather than
  // replaced.
  client->DeviceDisable();
  DumpRegisters("S", client.get(), 1, 22, &text);
  EXPECT_THAT(text, testing::HasSubstr(
                        "End ========\n======== Dumping Registers (S) << Start ========\nread registers error: "));
}

}  // namespace
}  // namespace rezaz

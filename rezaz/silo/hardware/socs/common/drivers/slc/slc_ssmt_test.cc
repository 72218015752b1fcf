#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_ssmt.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;

constexpr SsmtStreamConfig kReader{"in", 0, SsmtStreamConfig::kRead, 0x4, true, 1};
constexpr SsmtStreamConfig kWriter{"out", 1, SsmtStreamConfig::kWrite, 0x8, true, 1};
constexpr SsmtStreamConfig kPlainWriter{"side", 2, SsmtStreamConfig::kWrite, 0xC, false, 1};

class SlcSsmtTest : public testing::Test, public SimulatedMachine {
 protected:
  SlcSsmtTest() {
    UseRegisterFile("mcsc");
    client_ = OpenEnabledClient("mcsc");
  }

  // Read id, write id, cache attributes, read override, write override.
  std::vector<uint32_t> RegistersOf(const SsmtStreamConfig& stream) const {
    std::vector<uint32_t> values;
    for (uint32_t offset = 0; offset <= 0x800; offset += 0x200)
      values.push_back(Register("mcsc", 1, stream.stream_base_offset + offset));
    return values;
  }

  std::unique_ptr<QmisClient> client_;
};

TEST_F(SlcSsmtTest, LeadsStreamsIntoAPartitionAndOutAgain) {
  SlcSsmt ssmt(std::array{kReader, kWriter, kPlainWriter});
  SetRegister("mcsc", 1, 0x40C, 0xF1);
  ASSERT_OK(ssmt.Config(client_.get(), true, 5));
  EXPECT_EQ(machine().CommandCount("mcsc", QMIS_CMD_ID_REGISTER_IO), 1);
  EXPECT_THAT(RegistersOf(kReader), ElementsAre(5, 0, 6, 1, 0));
  EXPECT_THAT(RegistersOf(kWriter), ElementsAre(0, 5, 10, 0, 1));
  EXPECT_THAT(RegistersOf(kPlainWriter), ElementsAre(0, 5, 3, 0, 0));
  ASSERT_OK(ssmt.Config(client_.get(), false, 5));
  EXPECT_THAT(RegistersOf(kReader), ElementsAre(0, 0, 6, 1, 0));
}

TEST_F(SlcSsmtTest, AnInvalidStreamEndsTheList) {
  SlcSsmt ssmt(std::array{kReader, SsmtStreamConfig{}, kWriter});
  EXPECT_THAT(ssmt.Config(client_.get(), true, -1), StatusIs(StatusCode::kInvalidArgument, "Error! invalid pid -1"));
  EXPECT_THAT(ssmt.Config(client_.get(), true, 5), StatusIs(StatusCode::kInvalidArgument, "invalid stream direction"));
  EXPECT_EQ(RegistersOf(kReader)[0], 5u);
  EXPECT_THAT(RegistersOf(kWriter), testing::Each(0u));
}

}  // namespace
}  // namespace rezaz

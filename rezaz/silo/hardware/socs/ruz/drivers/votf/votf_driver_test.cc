#include "rezaz/silo/hardware/socs/ruz/drivers/votf/votf_driver.h"

#include "platform/imaging_driver/models/votf.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using enum VotfIp;
using ::testing::HasSubstr;

class VotfDriverTest : public testing::Test, public SimulatedMachine {
 protected:
  VotfDriver driver_{OpenClient("votf"), ChipRevision::kRuzProA0};
};

TEST_F(VotfDriverTest, AFailedPowerUpLeavesTheDeviceOffAndCleanupsAreArmedOnce) {
  for (const qmis_cmd_id command :
       {QMIS_CMD_ID_DEVICE_ENABLE, QMIS_CMD_ID_REGISTER_IO, QMIS_CMD_ID_TRANSACTION_SUBMIT}) {
    machine().FailCommand("votf", command, -EIO);
    EXPECT_FALSE(driver_.PowerUp().ok());
    EXPECT_FALSE(IsPowered("votf"));
  }
  for (int cycle = 0; cycle < 2; ++cycle) {
    ASSERT_OK(driver_.PowerUp());
    EXPECT_EQ(Register("votf", 6, 0x10), 1u);
    EXPECT_EQ(Register("votf", 6, 0x14), 10u);
    ASSERT_OK(driver_.PowerDown());
    EXPECT_FALSE(IsPowered("votf"));
  }
  EXPECT_EQ(machine().CommandCount("votf", QMIS_CMD_ID_TRANSACTION_SUBMIT), 1 + 18);

  VotfDriver later_chip(OpenClient("votf"), ChipRevision{5});
  EXPECT_THAT(later_chip.PowerUp(), StatusIs(StatusCode::kInternal, "Failed to get base addr for CSIS"));
}

TEST_F(VotfDriverTest, TokensSuitBothEnds) {
  const struct {
    VotfIp producer;
    int producer_block;
    VotfIp consumer;
    int consumer_block;
    int dma;
    BufferCompression compression;
    uint32_t sent, received;
  } kLinks[] = {
      {kItsc, 4, kTnr, 3, 1, BufferCompression::kNone, 16, 16},
      {kItsc, 4, kTnr, 3, 1, BufferCompression::kHbwcLossless, 4, 16},
      {kItsc, 4, kTnr, 3, 0, BufferCompression::kNone, 48, 48},
      {kGdc0, 6, kMcsc, 5, 0, BufferCompression::kHbwcLossy64, 1, 64},
      {kGdc1, 7, kScsc, 8, 1, BufferCompression::kNone, 1, 32},
      {kCsis, 0, kPdp, 1, 1, BufferCompression::kNone, 1, 1},
  };
  ASSERT_OK(driver_.PowerUp());
  for (const auto& link : kLinks) {
    SCOPED_TRACE(&link - kLinks);
    ASSERT_OK(driver_.Connect(link.producer, link.dma, link.consumer, link.dma, {1080, link.compression}));
    EXPECT_EQ(Register("votf", link.producer_block, 0x10C + 0x1C * link.dma), link.sent);
    EXPECT_EQ(Register("votf", link.consumer_block, 0x318 + 0x2C * link.dma), link.received);
    EXPECT_EQ(Register("votf", link.consumer_block, 0x31C + 0x2C * link.dma), 1080u);
  }
}

TEST_F(VotfDriverTest, ALinkLeadsToItsConsumerAndAFlushEmptiesIt) {
  EXPECT_THAT(driver_.Connect(kCsis, 13, kPdp, 3, {}), StatusIs(StatusCode::kInvalidArgument));
  ASSERT_OK(driver_.PowerUp());
  ASSERT_OK(driver_.Connect(kCsis, 13, kPdp, 3, {}));
  const auto destination = machine().model<imaging_driver::VotfModel>("votf").DestinationOf(0, 13);
  EXPECT_EQ(std::pair(destination.consumer_ip, destination.dma), std::pair(1, 3));
  machine().PutLink(1, 3, std::make_shared<imaging_driver::YuvFrame>());
  ASSERT_OK(driver_.Flush(kCsis, 13, kPdp, 3));
  EXPECT_EQ(machine().TakeLink(1, 3, {}), nullptr);

  for (const auto& [producer_dma, consumer_dma] : {std::pair{14, 0}, {0, 4}, {-1, 0}}) {
    EXPECT_THAT(driver_.Connect(kCsis, producer_dma, kPdp, consumer_dma, {}),
                StatusIs(StatusCode::kInvalidArgument, HasSubstr("invalid dma id")));
  }
  EXPECT_THAT(driver_.Flush(kRgbp, 0, kPdp, 0), StatusIs(StatusCode::kInvalidArgument));
}

}  // namespace
}  // namespace rezaz

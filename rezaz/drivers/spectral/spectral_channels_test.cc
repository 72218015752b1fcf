/*
 * Checks the renumbering of masks and the scaling of counts against values worked out by hand,
 * including a clash on the shared channel and reports that are short or empty.
 */
#include "rezaz/drivers/spectral/spectral_channels.h"

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

TEST(SpectralChannels, MasksAreRenumberedAndTheCustomChannelCountsOnce) {
  EXPECT_THAT(ToApiChannelMask(0b0010'1111), IsOkAndHolds(0b01'1111));
  EXPECT_THAT(ToApiChannelMask(0b0100'0001), IsOkAndHolds(0b10'0001));
  EXPECT_THAT(ToApiChannelMask(0b1001'0000), StatusIs(StatusCode::kInvalidArgument));
  // Channels 1, 3 and 5 move to places 3, 5 and 1, so this mask maps to itself.
  EXPECT_EQ(ToPhysicalChannelMask(0b10'1010, GetChannelOrder("SPCTR6-front", false)), 0b10'1010);
  EXPECT_EQ(ToPhysicalChannelMask(0b00'0011, GetChannelOrder("SPCTR6-front", false)), 0b00'1001);
}

TEST(SpectralChannels, CountsAreBroughtToTheSmallestGainOfThoseThatWereMeasured) {
  constexpr float kNone = std::numeric_limits<float>::max();
  // In the first row the smallest gain is 2: place 3 has no count, place 4 no gain, and channel 5
  // is outside the mask, so their lower gains are passed over.
  const struct {
    std::vector<float> report;
    std::array<float, 6> channels;
    float gain;
  } kCases[] = {
      {{256, 512, 512, 0, 256, 256, /*gains*/ 4, 8, 2, 1, 0, 1}, {0.5, 0.5, 2, 0, 0, 0}, 2},
      {{0, 0, 0, 0, 0, 0, /*gains*/ 1, 1, 1, 1, 1, 1}, {}, kNone},
      {{256, 256, 256, 256, 256, 256, /*gains*/ 1}, {1}, 1},
      {{}, {}, kNone},
  };
  for (const auto& row : kCases) {
    const AlsSample sample = NormaliseAlsReport(row.report, 0b01'1111, GetChannelOrder("", true));
    EXPECT_EQ(sample.channels, row.channels);
    EXPECT_EQ(sample.gain, row.gain);
  }
}

}  // namespace
}  // namespace rezaz

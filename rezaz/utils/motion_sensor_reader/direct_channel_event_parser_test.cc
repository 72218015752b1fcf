#include "rezaz/utils/motion_sensor_reader/direct_channel_event_parser.h"

#include <gmock/gmock.h>

#include "rezaz/api/test_support/log_capture.h"

namespace rezaz {
namespace {

// Writes as the sensor service does.
struct Channel {
  void Write(int events) {
    for (int i = 0; i < events; ++i) {
      if (++counter == 0) counter = 1;
      ring[slot++ % std::size(ring)] = {.reserved0 = static_cast<int32_t>(counter), .timestamp = ++time};
    }
  }

  std::vector<int64_t> Read() {
    std::vector<int64_t> times;
    for (const sensors_event_t& event : parser.ParseEvents()) times.push_back(event.timestamp);
    return times;
  }

  uint32_t counter = 0;
  sensors_event_t ring[4] = {};
  size_t slot = 0;
  int64_t time = 0;
  DirectChannelEventParser parser{ring};
};

TEST(DirectChannelEventParser, GivesEachEventThatIsStillThereOnceAndInOrder) {
  const std::pair<int, std::vector<int64_t>> kSteps[] = {
      {0, {}}, {2, {1, 2}}, {0, {}}, {3, {3, 4, 5}}, {4, {6, 7, 8, 9}}, {6, {12, 13, 14, 15}}, {0, {}}, {1, {16}}};
  // The counter wraps at each of these steps, to the negative numbers or over 0.
  for (const uint32_t first : {0u, INT32_MAX - 16u, UINT32_MAX - 16u}) {
    for (uint32_t offset = 0; offset < 16; ++offset) {
      Channel channel{.counter = first + offset};
      for (const auto& [written, expected] : kSteps) {
        channel.Write(written);
        ASSERT_EQ(channel.Read(), expected) << "from counter " << first + offset;
      }
    }
  }
}

TEST(DirectChannelEventParser, AnEventFromThePastIsReportedAndGiven) {
  const LogCapture log;
  Channel channel;
  channel.Write(7);
  EXPECT_THAT(channel.Read(), testing::ElementsAre(4, 5, 6, 7));
  EXPECT_EQ(log.text(), "");
  channel.time = 6;
  channel.Write(2);
  EXPECT_THAT(channel.Read(), testing::ElementsAre(7, 8));
  EXPECT_THAT(log.text(), testing::MatchesRegex(" Defective sample[^\n]*timestamp: 7[^\n]*last_sample_timestamp: 7\n"));
}

}  // namespace
}  // namespace rezaz

/*
 * Checks the dump text of a thread-safe history that was given three events, by varying the two
 * capacities and the code of the last event.
 */
#include "rezaz/qmis/qmis_event_history.h"

#include <gtest/gtest.h>

#include <sstream>

namespace rezaz {
namespace {

std::string DumpAfterThreeEvents(size_t capacity, size_t per_event_capacity, uint32_t last_code) {
  QmisEventHistory history("csi", capacity, per_event_capacity, QmisEventHistory::ThreadSafety::kThreadSafe);
  // Counters run 1, 2, 3 and timestamps 10, 20, 30; the first two events share code 1.
  for (int i = 1; i <= 3; ++i)
    history.Record({.id = HwEvent(i == 3 ? last_code : 1), .counter = i, .timestamp_ns = 10 * i});
  std::ostringstream out;
  history.Dump(absl::flat_hash_map<EventId, std::string>{{HwEvent(1), "End"}}, out);
  return out.str();
}

TEST(QmisEventHistoryTest, KeepsTheLatestOldestFirst) {
  // With room for two, counter 1 is gone. Code 7 has no name in the map, so its id is printed
  // instead.
  EXPECT_EQ(DumpAfterThreeEvents(2, 0, 7),
            "\n================ Dumping For csi Latest QMIS Events Starts ================\n"
            "[QMIS EVENT]: timestamp: [20] event: [End] counter: [2]\n"
            "[QMIS EVENT]: timestamp: [30] event: [Unknown event id: EventId {flags: hw | device: -1 | code: "
            "0x00000007}] counter: [3]\n"
            "================ Dumping For csi Latest QMIS Events Ends ================\n");
}

TEST(QmisEventHistoryTest, ARareEventIsNotPushedOutByOthers) {
  const std::string text = DumpAfterThreeEvents(0, 1, 7);
  // Code 1 has a ring of one entry, where counter 2 replaced counter 1 and the later code 7
  // changed nothing.
  EXPECT_EQ(text.find("counter: [1]"), std::string::npos);
  EXPECT_NE(text.find("code: 0x00000001} Starts ================\n[QMIS EVENT]: timestamp: [20]"), std::string::npos);
}

}  // namespace
}  // namespace rezaz

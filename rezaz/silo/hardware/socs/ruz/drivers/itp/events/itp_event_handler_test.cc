// The older chip's pacing, which no simulated device drives. The newer chip's is tested with the driver.

#include "rezaz/silo/hardware/socs/ruz/drivers/itp/events/itp_event_handler.h"

#include <string>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

TEST(ItpEventsTest, EachChipHasItsOwnInterrupts) {
  EXPECT_EQ(itp::GetInterruptEvents(ChipRevision::kRuzB0).size(), 74);
  EXPECT_EQ(itp::GetInterruptEvents(ChipRevision::kRuzProA0).size(), 97);
  for (const ChipRevision chip : {ChipRevision::kRuzB0, ChipRevision::kRuzProA0}) {
    const itp::PacingEvents& pacing = itp::GetPacingEvents(chip);
    for (const EventId& id :
         {pacing.frame_start, pacing.frame_end, pacing.watched_frame_end, pacing.itp_corex_end, pacing.dns_corex_end}) {
      EXPECT_TRUE(itp::GetInterruptEvents(chip).at(id).enabled) << id;
      EXPECT_FALSE(itp::IsErrorInterrupt(chip, id.code)) << id;
    }
  }
}

TEST(ItpEventHandlerTest, TheOlderChipStartsAFrameWhenBothBanksAreCopiedAndItsConsumerRuns) {
  const SimulatedMachine simulation;
  const uint32_t merge_block = simulation.machine().node("ztnr-merge").description().id;
  const auto client = simulation.OpenClientWithEventThread("itp");
  std::string call;
  bool linked = false;
  const auto note = [&](const char* name) {
    return [&call, name] {
      call += name;
      return OkStatus();
    };
  };
  ItpEventHandler handler(ChipRevision::kRuzB0, client.get(), merge_block,
                          {.on_corex_initialized = [&] { call += "initialized"; },
                           .on_frame_start = [&] { call += "start"; },
                           .on_frame_end = note("end"),
                           .on_submit_one_shot = note("submit"),
                           .oldest_pending_frame = [&] { return ItpEventCallbacks::PendingFrame{linked}; }},
                          /*log_frame_times=*/false);

  const itp::PacingEvents& pacing = itp::GetPacingEvents(ChipRevision::kRuzB0);
  EventId merge_start = HwEvent(0), merge_end = HwEvent(1);
  merge_start.device = merge_end.device = merge_block;
  const struct {
    EventId id;
    int64_t counter;
    bool linked;
    std::string_view call;
  } kSteps[] = {
      {pacing.dns_corex_end, 1, false, ""},
      {pacing.itp_corex_end, 1, false, "initialized"},
      {pacing.itp_corex_end, 2, false, ""},
      {pacing.dns_corex_end, 2, false, "submit"},
      {pacing.frame_start, 1, false, "start"},
      {pacing.frame_end, 1, false, "end"},
      {pacing.itp_corex_end, 3, true, ""},
      {pacing.dns_corex_end, 3, true, ""},
      {merge_start, 1, true, "submit"},
      {merge_end, 1, true, ""},
      {merge_start, 2, true, ""},
      {pacing.itp_corex_end, 4, true, ""},
      {pacing.dns_corex_end, 4, true, "submit"},
  };
  for (const auto& step : kSteps) {
    call.clear();
    linked = step.linked;
    EXPECT_OK(handler.HandleEvent({.id = step.id, .counter = step.counter}));
    EXPECT_EQ(call, step.call) << step.id << " " << step.counter;
  }
  EXPECT_THAT(handler.HandleEvent({.id = HwEvent(0xFF)}), StatusIs(StatusCode::kUnknown));

  // Answers to a start that was given up may still be on their way.
  ASSERT_OK(handler.EnableEvents());
  const int64_t now = GetCurrentBootTimeNanos();
  call.clear();
  for (const EventId& id : {pacing.dns_corex_end, pacing.itp_corex_end})
    EXPECT_OK(handler.HandleEvent({.id = id, .counter = 1, .timestamp_ns = now - ToInt64Nanoseconds(Seconds(1))}));
  EXPECT_EQ(call, "");
  for (const EventId& id : {pacing.dns_corex_end, pacing.itp_corex_end})
    EXPECT_OK(handler.HandleEvent({.id = id, .counter = 1, .timestamp_ns = now}));
  EXPECT_EQ(call, "initialized");
}

}  // namespace
}  // namespace rezaz

/*
 * Tests event delivery and the watchdog against a simulated device whose events the tests raise
 * themselves. Where a test acquires a handle, the real thread runs and the test meets it through a
 * SoftwareFence. The WatchdogTest cases leave the thread idle and call OnEvent and GetNextDeadline
 * directly, so that deadlines pass at points of their choosing. All share a listener that is
 * opened with the watchdog property set.
 */
#include "rezaz/qmis/qmis_client_with_event_thread.h"

#include <atomic>
#include <thread>

#include "platform/android/properties.h"
#include "platform/imaging_driver/event_table.h"
#include "rezaz/qmis/client_test_util.h"
#include "rezaz/qmis/qmis_event_thread.h"

namespace rezaz {
namespace {

Status Ignore(const QmisEvent&) { return OkStatus(); }

class EventThreadTest : public ClientTest {
 protected:
  std::unique_ptr<QmisClientWithEventThread> OpenListener() {
    auto client = OpenClientWithEventThread(kDevice);
    EXPECT_OK(
        client->UpdateEventControls(id(), std::array{kFrameStart, kFrameEnd}, kEventIrqEnable | kEventQueueEnable));
    return client;
  }

  // Must stay ahead of listener_: members are initialized in the order of declaration, and Create
  // reads the property only once.
  const platform::ScopedProperty watchdog_on_{"vendor.camera.debug.qmis_event_watchdog_enable.mcsc", "true"};
  std::unique_ptr<QmisClientWithEventThread> listener_ = OpenListener();
};

TEST_F(EventThreadTest, DeliversInOrderWhileAHandleLives) {
  // The first handle sees counters 1 to 3 and the second 4 to 6, so the thread can start again and
  // no event is lost or repeated in between.
  for (int64_t first : {1, 4}) {
    std::vector<int64_t> counters;
    SoftwareFence third;
    // Raised before there is a handle, so it has to wait in the queue and still come first.
    Raise(kFrameEnd);
    auto handle = listener_->AcquireEventThread([&](const QmisEvent& event) {
      counters.push_back(event.counter);
      if (counters.size() == 3) third.Signal(OkStatus());
      return InternalError("does not stop the thread");
    });
    Raise(kFrameEnd);
    Raise(kFrameEnd);
    ASSERT_TRUE(third.WaitForDone(kTestTimeout));
    // Waits for a running handler, after which counters can be read without a lock.
    handle.reset();
    EXPECT_FALSE(listener_->GetEventThread()->IsRunning());
    EXPECT_THAT(counters, ElementsAre(first, first + 1, first + 2));
  }
}

TEST_F(EventThreadTest, DeviceErrorsGoToTheirHandlers) {
  // Nobody takes events yet, so ten more than the queue holds must make it overflow.
  for (size_t i = 0; i < imaging_driver::EventTable::kQueueCapacity + 10; ++i) Raise(kFrameEnd);
  SoftwareFence overflowed;
  SoftwareFence faulted;
  const auto handle = listener_->AcquireEventThread(
      {.event_handler = Ignore,
       .iommu_fault_handler = [&](const QmisEvent&) { faulted.Signal(OkStatus()); },
       .event_queue_overflow_handler = [&](const QmisEvent&) { overflowed.Signal(OkStatus()); }});
  ASSERT_TRUE(overflowed.WaitForDone(kTestTimeout));
  EXPECT_FALSE(faulted.IsSignaled());
  // This test has mapped no buffer, so the access is expected to fault.
  machine().node(kDevice).Dma(0x1234, 4);
  EXPECT_TRUE(faulted.WaitForDone(kTestTimeout));
}

TEST_F(EventThreadTest, AClientMayGoWhileEventsArrive) {
  const std::jthread hardware([&](std::stop_token stop) {
    while (!stop.stop_requested()) {
      Raise(kFrameEnd);
      SleepFor(Microseconds(20));
    }
  });
  for (int round = 0; round < 20; ++round) {
    auto client = OpenListener();
    // On the heap so that it can be freed within the round, right after the client.
    auto busy = std::make_unique<SoftwareFence>();
    auto handle = client->AcquireEventThread([&, own = client.get()](const QmisEvent&) {
      busy->Signal(OkStatus());
      // With a timeout of zero the watch is due at once, so the client may also go while a
      // watchdog handler is pending or running.
      return own->WatchEvent(kFrameStart, ZeroDuration(),
                             [&](const EventId&) { return *busy->WaitForDone(kTestTimeout); });
    });
    ASSERT_TRUE(busy->WaitForDone(kTestTimeout));
    // Even rounds give up the handle first; odd rounds leave it to the client's destructor to take
    // the client off the thread.
    if (round % 2 == 0) handle.reset();
    client.reset();
    // A handler that still ran after the client had gone would now touch a freed fence.
    busy.reset();
  }
}

TEST_F(EventThreadTest, AWithheldEventCallsAHandlerThatMayDisarmAndDisable) {
  SoftwareFence missed;
  const auto handle = listener_->AcquireEventThread(Ignore);
  // The end event raised below is held back, so the sequence starts properly and then misses its
  // end after 2 ms.
  machine().HoldEvent(kDevice, kFrameEnd.code);
  ASSERT_OK(
      listener_->WatchEventSequence(kFrameStart, kFrameEnd, kTestTimeout, Milliseconds(2), [&](const EventId& event) {
        EXPECT_EQ(event, kFrameEnd);
        // Calls back into the watchdog from one of its own handlers, which would hang if a lock
        // were held around the handler.
        EXPECT_OK(listener_->WatchEvent(kFrameStart, Hours(1)));
        listener_->DeviceDisable();
        missed.Signal(listener_->UnwatchEvent(kFrameStart));
        return OkStatus();
      }));
  Raise(kFrameStart);
  Raise(kFrameEnd);
  // Disabling has ended the watch of one hour set just before it, so there is nothing left to
  // remove.
  EXPECT_THAT(*missed.WaitForDone(kTestTimeout), StatusIs(kNotFound));
}

TEST_F(EventThreadTest, WithoutItsPropertyNothingIsWatched) {
  const auto client = OpenClientWithEventThread("scsc");
  EXPECT_OK(client->WatchEvent(kFrameEnd, Hours(1)));
  EXPECT_FALSE(client->GetEventThread()->GetWatchdog()->GetNextDeadline());
  // No such watch was ever set. An active watchdog would answer kNotFound; one that is switched
  // off answers OK.
  EXPECT_OK(client->UnwatchEvent(kFrameStart));
}

// The thread does not run here: the test takes its part.
class WatchdogTest : public EventThreadTest {
 protected:
  static EventId From(int32_t device, EventId event) { return {event.flags, event.code, device}; }
  void Arrive(const EventId& event) { watchdog_.OnEvent(listener_.get(), From(id(), event)); }
  // The sleep puts a timeout of zero into the past, and GetNextDeadline then calls the handlers of
  // the watches that are overdue.
  void LetTimePass() {
    SleepFor(Microseconds(1));
    watchdog_.GetNextDeadline();
  }
  WatchdogHandler CountMisses(Status answer = OkStatus()) {
    return [this, answer](const EventId&) {
      ++misses_;
      return answer;
    };
  }

  EventWatchdog& watchdog_ = *listener_->GetEventThread()->GetWatchdog();
  int misses_ = 0;
};

TEST_F(WatchdogTest, AWatchLastsAsItsKindAndItsHandlerSay) {
  const struct {
    bool one_shot;
    Status answer;
    // Time passes three times in each row: a one-shot watch misses once, a repeating one three
    // times, and one whose handler returns an error ends after the first.
    int misses;
  } kCases[] = {{true, OkStatus(), 1}, {false, OkStatus(), 3}, {false, InternalError("give up"), 1}};
  for (const auto& row : kCases) {
    misses_ = 0;
    ASSERT_OK(watchdog_.Watch(listener_.get(), kFrameEnd, ZeroDuration(), CountMisses(row.answer), row.one_shot));
    for (int i = 0; i < 3; ++i) LetTimePass();
    EXPECT_EQ(misses_, row.misses);
    // Only the repeating watch is still there to be removed, which also clears the way for the
    // next row.
    EXPECT_EQ(listener_->UnwatchEvent(kFrameEnd).ok(), row.misses == 3);
  }
}

TEST_F(WatchdogTest, AnEventInTimePutsTheDeadlineOffAndALateOneIsAMiss) {
  ASSERT_OK(listener_->WatchEvent(kFrameEnd, Hours(1), CountMisses()));
  const Time first = *watchdog_.GetNextDeadline();
  LetTimePass();
  Arrive(kFrameEnd);
  // The hour counts anew from the arrival, which LetTimePass has put later than the start of the
  // watch.
  EXPECT_GT(*watchdog_.GetNextDeadline(), first);

  ASSERT_OK(listener_->WatchEventOnce(kFrameEnd, ZeroDuration(), CountMisses()));
  SleepFor(Microseconds(1));
  // Nothing has asked for the next deadline since the timeout ran out, so OnEvent itself has to
  // notice the miss.
  Arrive(kFrameEnd);
  EXPECT_EQ(misses_, 1);
}

TEST_F(WatchdogTest, OnlyEventsOfTheOwnOrTheNamedDeviceCount) {
  const auto other_client = OpenListener();
  // A watched device of -1 names none and stands for the client's own, here 8. The third row also
  // needs the watch left by the second to be replaced, or a deadline would remain.
  for (const auto& [watched, arrived, counts] :
       {std::tuple{-1, 8, true}, {-1, 7, false}, {7, 7, true}, {7, 6, false}}) {
    ASSERT_OK(listener_->WatchEventOnce(From(watched, kFrameEnd), Hours(1)));
    // The same event at another client must not end the watch; the rows that expect false would
    // show it.
    watchdog_.OnEvent(other_client.get(), From(8, kFrameEnd));
    watchdog_.OnEvent(listener_.get(), From(arrived, kFrameEnd));
    EXPECT_EQ(!watchdog_.GetNextDeadline(), counts) << watched << " " << arrived;
  }
}

TEST_F(WatchdogTest, ASequenceWatchesItsStartAndThenItsEnd) {
  ASSERT_OK(listener_->WatchEventSequence(kFrameStart, kFrameEnd, Hours(1), Hours(3)));
  const Time start_deadline = *watchdog_.GetNextDeadline();
  EXPECT_THAT(listener_->UnwatchEventSequence(kFrameStart, HwEvent(9)),
              StatusIs(kNotFound, HasSubstr("different endpoint")));
  // An end before the start, and a start from device 7, must both leave the deadline alone.
  Arrive(kFrameEnd);
  watchdog_.OnEvent(listener_.get(), From(7, kFrameStart));
  EXPECT_EQ(watchdog_.GetNextDeadline(), start_deadline);
  Arrive(kFrameStart);
  // The start was due one hour after the call, and the end is due three hours after the start
  // arrived. That is about two hours later than the first deadline, well over the one hour tested.
  EXPECT_GT(*watchdog_.GetNextDeadline(), start_deadline + Hours(1));
  EXPECT_OK(listener_->UnwatchEventSequence(kFrameStart, kFrameEnd));

  ASSERT_OK(listener_->WatchEventSequence(kFrameStart, kFrameEnd, ZeroDuration(), Hours(1), CountMisses()));
  LetTimePass();
  EXPECT_EQ(misses_, 1);
  // A missed start ends the whole sequence, so the late start below must not begin the wait for
  // the end.
  EXPECT_THAT(listener_->UnwatchEventSequence(kFrameStart, kFrameEnd), StatusIs(kNotFound));
  Arrive(kFrameStart);
  EXPECT_FALSE(watchdog_.GetNextDeadline());
}

}  // namespace
}  // namespace rezaz

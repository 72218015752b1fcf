/*
 * Drives a Peer with calls that block on a promise, so that each test decides when a hanging call
 * returns. Long limits of 100 s or 60 min mark the waits that must end for another reason than
 * their own timeout. Some tests capture the log, either to keep expected warnings out of the way
 * or to check them.
 */
#include "rezaz/thread/peer.h"

#include <atomic>
#include <future>
#include <vector>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/thread/common_lock_scope.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

constexpr Duration kShort = Milliseconds(20);

TEST(Peer, ACallThatHangsCostsTheLimitOnceAndThenNothing) {
  const LogCapture log;
  std::atomic<int> deaths = 0;
  std::atomic<bool> was_made = false;
  std::vector<std::string> calls;  // of the peer's thread
  std::promise<void> answer;
  Peer peer("test", [&] { ++deaths; });
  EXPECT_THAT(peer.Ask([]() -> StatusOr<int> { return 7; }), IsOkAndHolds(7));
  // The error travels inside the answer, so the peer does not count as dead.
  EXPECT_THAT(peer.Ask([] { return NotFoundError("x"); }), StatusIs(StatusCode::kNotFound));

  // One caller waits behind the call that hangs.
  const auto hang = [&] {
    answer.get_future().wait();
    calls.push_back("hung");
    return OkStatus();
  };
  EXPECT_OK(peer.Tell(hang, /*patience=*/ZeroDuration(), kShort));
  const auto mark = [&] {
    was_made = true;
    return OkStatus();
  };
  // This caller leaves after about 20 ms, when the call ahead passes its limit, and not after its
  // own 100 s.
  EXPECT_THAT(peer.Ask(mark, Seconds(100)), StatusIs(StatusCode::kUnavailable));
  EXPECT_EQ(deaths, 1);
  EXPECT_THAT(peer.Ask(mark, Seconds(100)), StatusIs(StatusCode::kUnavailable));
  const auto close = [&] {
    calls.push_back("closed");
    return OkStatus();
  };
  // The caller hears at once that the peer is dead, yet the call stays queued and runs after the
  // revival.
  EXPECT_THAT(peer.Tell(close, Seconds(100), kShort), StatusIs(StatusCode::kUnavailable));

  // It comes back to life, and first gets what it must be told.
  answer.set_value();
  while (!peer.Ask([] { return OkStatus(); }).ok()) continue;
  // The Ask that succeeded was queued behind both calls, so they have finished and the vector can
  // be read without a lock.
  EXPECT_THAT(calls, ElementsAre("hung", "closed"));
  EXPECT_FALSE(was_made);
  EXPECT_EQ(deaths, 1);
}

TEST(Peer, ACallThatHangsOutlivesIt) {
  const LogCapture log;
  const auto answer = std::make_shared<std::promise<void>>();
  std::promise<void> returned;
  {
    Peer peer("test");
    // The call owns its share of the future, because it is still running when the peer's
    // destructor gives up after the 20 ms limit.
    EXPECT_OK(peer.Tell(
        [&returned, released = answer->get_future().share()] {
          released.wait();
          returned.set_value();
          return OkStatus();
        },
        ZeroDuration(), kShort));
  }
  answer->set_value();
  returned.get_future().wait();
}

TEST(Peer, NobodyWaitsBehindACallForWhichNobodyWaits) {
  std::promise<void> answer;
  Peer peer("test");
  const auto hang = [&] {
    answer.get_future().wait();
    return OkStatus();
  };
  EXPECT_OK(peer.Tell(hang, /*patience=*/ZeroDuration(), /*limit=*/Minutes(60)));
  // The promise is set only after this returns, so a Tell that waited out its patience would block
  // the test for an hour.
  EXPECT_OK(peer.Tell([] { return OkStatus(); }, /*patience=*/Minutes(60), /*limit=*/Minutes(60)));
  answer.set_value();
}

// Most of them wake only after it has come back to life.
TEST(Peer, AllWhoWaitBehindACallHearThatItHangsThoughItReturnsJustThen) {
  const LogCapture log;
  std::promise<void> answer;
  // Announcing the death releases the hanging call, so the peer revives while many callers have
  // yet to wake.
  Peer peer("test", [&] { answer.set_value(); });
  const auto hang = [&] {
    answer.get_future().wait();
    return OkStatus();
  };
  EXPECT_OK(peer.Tell(hang, ZeroDuration(), Milliseconds(200)));
  std::vector<std::future<Status>> statuses;
  for (int i = 0; i < 50; ++i) {
    statuses.push_back(
        std::async(std::launch::async, [&] { return peer.Ask([] { return OkStatus(); }, Seconds(10)); }));
  }
  // A caller that wakes after the revival finds the error already stored in its call. Without that
  // it would wait on for a call no longer queued, and finally report the peer as busy.
  for (std::future<Status>& status : statuses) EXPECT_THAT(status.get().message(), Not(HasSubstr("busy")));
}

TEST(Peer, NobodyWaitsForItWhileOtherCamerasWait) {
  const LogCapture log;
  std::promise<void> answer;
  Peer peer("test");
  {
    const CommonLockScope common_lock;
    const auto hang = [&] {
      answer.get_future().wait();
      return OkStatus();
    };
    EXPECT_OK(peer.Tell(hang, /*patience=*/Minutes(60), /*limit=*/Minutes(60)));
    answer.set_value();
    // Asking under the common lock is only logged; the call is still made and answered.
    EXPECT_OK(peer.Ask([] { return OkStatus(); }));
  }
  EXPECT_THAT(log.text(), HasSubstr("The test is asked while other cameras wait"));
}

}  // namespace
}  // namespace rezaz

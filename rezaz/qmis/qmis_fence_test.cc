/*
 * Tests the relay by itself on eventfds, then QmisFence on top of it with real descriptors. A
 * status goes in through Signal, or as a raw number written to the other end of a legacy fence,
 * and comes out through WaitForDone and through listeners that the relay calls. Listeners capture
 * locals of the test by reference, so a test has to wait for them or unregister the descriptor
 * before it returns.
 */
#include "rezaz/qmis/qmis_fence.h"

#include <fcntl.h>
#include <linux/sync_file.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "platform/imaging_driver/fence.h"
#include "rezaz/qmis/client_test_util.h"

namespace rezaz {
namespace {

using Behavior = FdEventRelay::UnregisterBehavior;

// The fence takes over both ends, so callers have nothing to close.
std::unique_ptr<QmisFence> NewFence(std::shared_ptr<FdEventRelay> relay,
                                    std::unique_ptr<SyscallInterface> syscalls = MakeSyscallInterface()) {
  const platform::SyncFence ends = imaging_driver::MakeFence();
  return *QmisFence::Create(false, ends.fence_fd, ends.signal_fd, std::move(relay), std::move(syscalls));
}

class FenceTest : public testing::Test {
 protected:
  std::shared_ptr<FdEventRelay> relay_ = std::make_shared<FdEventRelay>(MakeSyscallInterface());
};

TEST_F(FenceTest, RelayCallsEachListenerOnce) {
  const SharedFd fd(eventfd(0, EFD_CLOEXEC));
  std::vector<int> calls;
  SoftwareFence fired;
  // Registration must come first: a descriptor that the relay does not know has no listeners to
  // add to.
  EXPECT_THAT(relay_->AddListener(fd, [](int, uint32_t) {}), StatusIs(kNotFound));
  ASSERT_OK(relay_->Register(fd));
  EXPECT_THAT(relay_->Register(fd), StatusIs(kAlreadyExists));
  ASSERT_OK(relay_->AddListener(fd, [&](int, uint32_t) { calls.push_back(1); }));
  // Adds a third listener while the relay is calling the second, so the relay must allow calls
  // into itself from a listener.
  ASSERT_OK(relay_->AddListener(fd, [&](int, uint32_t) {
    EXPECT_OK(relay_->AddListener(fd, [&](int, uint32_t events) { calls.push_back(events == EPOLLIN ? 2 : -1); }));
    fired.Signal(OkStatus());
  }));
  // Nobody reads the eventfd, so it stays readable; listeners still run just once, and the late
  // one can still see EPOLLIN.
  eventfd_write(fd.get(), 1);
  ASSERT_TRUE(fired.WaitForDone(kTestTimeout));
  // The late listener has run when this returns, called either by the relay or as a pending one.
  // Only then may the test read `calls`.
  ASSERT_OK(relay_->Unregister(fd, Behavior::kCallPendingListeners));
  EXPECT_THAT(calls, ElementsAre(1, 2));
}

TEST_F(FenceTest, RelayCallsOrDropsWhatIsPendingAtTheEnd) {
  for (const Behavior behavior : {Behavior::kCallPendingListeners, Behavior::kIgnorePendingListeners}) {
    const SharedFd fd(eventfd(0, EFD_CLOEXEC));
    bool called = false;
    ASSERT_OK(relay_->Register(fd));
    // Nothing writes to this eventfd, so only Unregister can cause the call.
    ASSERT_OK(relay_->AddListener(fd, [&](int, uint32_t) { called = true; }));
    ASSERT_OK(relay_->Unregister(fd, behavior));
    EXPECT_EQ(called, behavior == Behavior::kCallPendingListeners);
  }
}

TEST_F(FenceTest, ADescriptorThatCannotBeWatchedIsAnError) {
  // Creation succeeds because the descriptor joins the relay with the first listener. epoll
  // refuses /dev/null with EPERM, which therefore shows up in AddListener.
  ASSERT_OK_AND_ASSIGN(const auto fence,
                       QmisFence::Create(open("/dev/null", O_RDONLY), relay_, MakeSyscallInterface()));
  EXPECT_THAT(fence->AddListener([](const Status&) {}), StatusIs(kPermissionDenied, HasSubstr("epoll_ctl(ADD)")));
  EXPECT_FALSE(fence->IsSignalable());
  EXPECT_THAT(NewFence(nullptr)->AddListener([](const Status&) {}), StatusIs(kUnavailable));
}

TEST_F(FenceTest, CarriesTheFirstStatusToWaitersAndListeners) {
  // Stops before kDataLoss and kUnauthenticated: they share their errno with kFailedPrecondition
  // and kPermissionDenied, so they could not come back as themselves.
  for (int number = 0; number <= static_cast<int>(kUnavailable); ++number) {
    const auto code = static_cast<StatusCode>(number);
    const auto fence = NewFence(relay_);
    SoftwareFence heard;
    ASSERT_OK(fence->AddListener([&](const Status& status) { heard.Signal(status); }));
    EXPECT_FALSE(fence->IsSignaled());
    fence->Signal(Status(code, "first"));
    fence->Signal(DataLossError("second"));
    // Compares the code alone, since an errno has no room for the message.
    EXPECT_THAT(*fence->WaitForDone(kTestTimeout), StatusIs(code));
    EXPECT_THAT(*heard.WaitForDone(kTestTimeout), StatusIs(code));
  }
}

TEST_F(FenceTest, ListenersOutliveTheirFenceAndMayEndTheRelay) {
  // Gives away the fixture's reference, so the relay now depends on the fence to keep it.
  std::unique_ptr<QmisFence> fence = NewFence(std::move(relay_));
  SoftwareFence signalled;
  SoftwareFence heard;
  ASSERT_OK(fence->AddListener([&](const Status&) {
    // Holds the listener until Signal has returned on the test's thread; otherwise the reset below
    // could destroy the fence in the middle of that call.
    signalled.WaitForDone(kTestTimeout);
    fence.reset();
  }));
  ASSERT_OK(fence->AddListener([&](const Status& status) { heard.Signal(status); }));
  fence->Signal(AbortedError(""));
  signalled.Signal(OkStatus());
  EXPECT_THAT(*heard.WaitForDone(kTestTimeout), StatusIs(kAborted));
}

TEST_F(FenceTest, AReadableFenceThatClaimsToBePendingFailsItsListeners) {
  struct Denying : SystemSyscalls {
    // Reports success without filling in the argument, so a query about the fence learns nothing
    // although the descriptor is readable.
    int Ioctl(int, unsigned long, void*) override { return 0; }
  };
  const auto fence = NewFence(relay_, std::make_unique<Denying>());
  SoftwareFence heard;
  ASSERT_OK(fence->AddListener([&](const Status& status) { heard.Signal(status); }));
  fence->Signal(OkStatus());
  EXPECT_THAT(*heard.WaitForDone(kTestTimeout), StatusIs(kUnknown));
  EXPECT_FALSE(fence->IsSignaled());
}

TEST_F(FenceTest, ALegacyFenceSpeaksCanonicalCodes) {
  const platform::SyncFence ends = platform::MakeSyncFence();
  // The test plays the kernel through this end. The fence owns only the other one, passed twice
  // below, which a fence that is not legacy refuses.
  const SharedFd kernel(ends.signal_fd);
  ASSERT_OK_AND_ASSIGN(const auto fence,
                       QmisFence::Create(true, ends.fence_fd, ends.fence_fd, nullptr, MakeSyscallInterface()));
  // -1 gives no state, 0 to 16 are canonical codes, and negative errnos are translated. 17 is one
  // past the last code and becomes kUnknown.
  const std::pair<int32_t, std::optional<StatusCode>> kCases[] = {
      {-1, std::nullopt}, {0, kOk}, {3, kInvalidArgument}, {-ETIMEDOUT, kDeadlineExceeded}, {17, kUnknown}};
  for (const auto& [value, code] : kCases) {
    ASSERT_EQ(write(kernel.get(), &value, sizeof(value)), 4);
    const FenceState state = fence->WaitForDone(kTestTimeout);
    EXPECT_EQ(state ? std::optional(state->code()) : std::nullopt, code) << value;
  }
  fence->Signal(AbortedError(""));
  int32_t written = 0;
  ASSERT_EQ(read(kernel.get(), &written, sizeof(written)), 4);
  // The canonical number of kAborted, not the ERESTART that CanonicalCodeToErrno gives.
  EXPECT_EQ(written, 10);
}

TEST_F(FenceTest, BadDescriptorsAreRefusedAndClosed) {
  const int descriptors = CountOpenDescriptors();
  const auto create = [](int fd, int signal_fd) {
    return QmisFence::Create(false, fd, signal_fd, nullptr, MakeSyscallInterface()).status();
  };
  // One descriptor in both roles must still be closed exactly once.
  const int twice = eventfd(0, 0);
  EXPECT_THAT(create(twice, twice), StatusIs(kInternal, HasSubstr("must be different")));
  EXPECT_THAT(create(-1, eventfd(0, 0)), StatusIs(kInternal, "QmisFence fd=-1 is invalid"));
  EXPECT_THAT(create(eventfd(0, 0), -1), StatusIs(kInternal, "QmisFence signal_fd=-1 is invalid"));
  EXPECT_EQ(CountOpenDescriptors(), descriptors);
}

}  // namespace
}  // namespace rezaz

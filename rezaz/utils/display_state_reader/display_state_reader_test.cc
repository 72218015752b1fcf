/*
 * Runs the reader against sysfs files written below the test's device path, with real descriptors
 * and a real interrupt. The fixture lays out two panels that differ in which files they have and
 * which can be parsed. The tests then rewrite files under an open reader, and run waits on a
 * second thread that end by a change, an abort or the destruction of the reader.
 */
#include "rezaz/utils/display_state_reader/display_state_reader.h"

#include <filesystem>
#include <fstream>
#include <future>

#include "platform/android/sysfs.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/qmis/device/poll_interrupt.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
constexpr uint32_t kBoth = kDisplayTypePrimary | kDisplayTypeSecondary;

// In place, since the reader keeps its files open.
void Write(const std::string& file, const std::string& text) {
  const std::filesystem::path path = DevicePath("/sys/class/drm/card0-DSI-" + file);
  std::filesystem::create_directories(path.parent_path());
  std::ofstream(path) << text << "\n";
}

class DisplayStateReaderTest : public testing::Test {
 protected:
  // The first panel has a power_state file and the second only a backlight state, so opening both
  // takes both paths. The first maximum is not a number, which leaves 4095 as the only one to
  // report.
  DisplayStateReaderTest() {
    Write("1/panel/power_state", "Off");
    Write("1/panel/backlight/panel0-backlight/brightness", "123");
    Write("1/panel/backlight/panel0-backlight/max_brightness", "unreadable");
    Write("2/panel/backlight/panel1-backlight/state", "HBM");
    Write("2/panel/backlight/panel1-backlight/brightness", "900");
    Write("2/panel/backlight/panel1-backlight/max_brightness", "4095");
  }

  // The interrupt gets a syscall interface of its own, so one passed in sees the reader's calls
  // alone.
  auto Create(uint32_t mask, std::unique_ptr<SyscallInterface> syscalls = MakeSyscallInterface()) {
    return DisplayStateReader::Create(mask, *PollInterrupt::Create(MakeSyscallInterface()), std::move(syscalls));
  }
};

TEST_F(DisplayStateReaderTest, CombinesTwoPanels) {
  ASSERT_OK_AND_ASSIGN(const auto reader, Create(kBoth));
  // The first panel is off, so the second one's state counts; the brightness is the higher of 123
  // and 900.
  EXPECT_THAT(reader->GetDisplayState(), IsOkAndHolds(kDisplayStateHbm));
  EXPECT_THAT(reader->GetBrightness(), IsOkAndHolds(900));
  EXPECT_THAT(reader->GetMaxBrightness(), IsOkAndHolds(4095));
  // Now both are lit, and the first panel wins although the second is still at HBM. The text after
  // the token is ignored.
  Write("1/panel/power_state", "On: 1080x2400@120");
  EXPECT_THAT(reader->GetDisplayState(), IsOkAndHolds(kDisplayStateOn));
}

TEST_F(DisplayStateReaderTest, ReportsFilesThatAreGarbledOrMissing) {
  ASSERT_OK_AND_ASSIGN(const auto reader, Create(kDisplayTypePrimary));
  EXPECT_THAT(reader->GetMaxBrightness(), StatusIs(StatusCode::kUnavailable));
  Write("1/panel/power_state", "dozing");
  EXPECT_THAT(reader->GetDisplayState(), StatusIs(StatusCode::kUnknown, HasSubstr("dozing")));
  Write("1/panel/backlight/panel0-backlight/brightness", "dim");
  EXPECT_THAT(reader->GetBrightness(), StatusIs(StatusCode::kInternal, HasSubstr("dim")));

  // With neither power_state nor the backlight state left, the second attempt fails too and its
  // reason ends the message.
  std::filesystem::remove_all(DevicePath("/sys/class/drm/card0-DSI-2"));
  EXPECT_THAT(Create(kBoth), StatusIs(StatusCode::kInternal, HasSubstr("state file for reading: No such file")));
}

TEST_F(DisplayStateReaderTest, WaitsForAnotherStateAndCanBeAbortedAgainAndAgain) {
  ASSERT_OK_AND_ASSIGN(const auto reader, Create(kDisplayTypePrimary));
  auto change = std::async(std::launch::async, [&] { return reader->WaitForDisplayStateChange(kDisplayStateOff); });
  // Off is announced first although nothing changed, and must not end the wait. The result is the
  // same if the thread begins to wait only after both writes.
  for (const char* const state : {"Off", "LP"}) ASSERT_TRUE(platform::SetDisplayState(DevicePath("/"), state));
  EXPECT_THAT(change.get(), IsOkAndHolds(kDisplayStateLp));
  // The abort may come before the wait has begun and must then be kept for it. The second round
  // works only if the first one reset the interrupt.
  for (int round = 0; round < 2; ++round) {
    auto wait = std::async(std::launch::async, [&] { return reader->WaitForDisplayStateChange(kDisplayStateLp); });
    EXPECT_OK(reader->AbortWait());
    EXPECT_THAT(wait.get(), StatusIs(StatusCode::kAborted));
  }
}

TEST_F(DisplayStateReaderTest, DestroyingTheReaderEndsAWait) {
  // Signals when the wait is about to block. The first poll returns at once because the file has
  // not been read since it was opened; the reader finds Off, equal to `last`, and polls again.
  struct AnnouncedPoll : SystemSyscalls {
    int Poll(pollfd* fds, nfds_t count, Duration timeout) override {
      if (++polls == 2) entered.set_value();  // the first one answers at once
      return SystemSyscalls::Poll(fds, count, timeout);
    }
    int polls = 0;
    std::promise<void> entered;
  };
  auto syscalls = std::make_unique<AnnouncedPoll>();
  // Taken before the object moves into the reader, after which the test has no pointer to it.
  const std::future<void> polling = syscalls->entered.get_future();
  ASSERT_OK_AND_ASSIGN(auto reader, Create(kDisplayTypePrimary, std::move(syscalls)));
  auto wait =
      std::async(std::launch::async, &DisplayStateReader::WaitForDisplayStateChange, reader.get(), kDisplayStateOff);
  polling.wait();
  // Has to interrupt the blocked poll and outlast the wait; the result is then read from the
  // future, which does not need the reader.
  reader.reset();
  EXPECT_THAT(wait.get(), StatusIs(StatusCode::kAborted));
}

}  // namespace
}  // namespace rezaz

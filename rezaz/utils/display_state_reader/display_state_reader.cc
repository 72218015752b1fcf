/*
 * Opens the sysfs files of the panels asked for, keeps them open and answers each question by
 * reading them again from the start. A wait polls the state files together with the descriptor of
 * an interrupt, rereads the states when sysfs reports a change and returns once the combined state
 * differs from the caller's. The destructor and a wait share a mutex: the destructor first
 * interrupts the poll, then takes the mutex, and only then closes the files.
 */
#include "rezaz/utils/display_state_reader/display_state_reader.h"

#include <absl/memory/memory.h>
#include <fcntl.h>

#include <algorithm>
#include <string>
#include <system_error>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/file.h"
#include "rezaz/qmis/device/poll_interrupt.h"
#include "rezaz/qmis/device/syscall_interface.h"

namespace rezaz {
namespace {

// When the phone is folded or opened, one panel goes off a moment before the other comes on.
constexpr Duration kHandOverTime = Milliseconds(100);

// In the order in which they are looked for.
constexpr std::pair<std::string_view, DisplayState> kStateTokens[] = {
    {"Off", kDisplayStateOff}, {"LP", kDisplayStateLp},   {"MP", kDisplayStateMp},
    {"On", kDisplayStateOn},   {"HBM", kDisplayStateHbm},
};

// Has to be asked for right after the failed call, since another call may replace errno.
std::string ErrorText(SyscallInterface& syscall) { return std::generic_category().message(syscall.Errno()); }

// Reading at offset 0 leaves the file position alone, so one descriptor serves any number of
// reads. Text beyond 100 bytes is cut off, and an empty file gives an empty string, not an error.
StatusOr<std::string> ReadText(SyscallInterface& syscall, int fd, std::string_view failure) {
  char text[100];
  const ssize_t length = syscall.PRead(fd, text, sizeof(text), 0);
  if (length < 0) return InternalError(StrCat(failure, ErrorText(syscall)));
  return std::string(text, length);
}

StatusOr<int32_t> ReadIntFromFile(SyscallInterface& syscall, int fd) {
  ASSIGN_OR_RETURN(const std::string text, ReadText(syscall, fd, "Failed to read display brightness file: "));
  if (int32_t value = 0; SimpleAtoi(text, &value)) return value;
  return InternalError("Failed to cast brightness value to int, value: " + text);
}

StatusOr<DisplayState> ReadDisplayState(SyscallInterface& syscall, int fd) {
  ASSIGN_OR_RETURN(const std::string text, ReadText(syscall, fd, "Failed to read display state file: "));
  // A token counts wherever it stands in the text, in matching case, and the first in table order
  // wins: "On: 1080x2400@120" is On, while a text with both "LP" and "On" is Lp.
  for (const auto& [token, state] : kStateTokens) {
    if (text.find(token) != std::string::npos) return state;
  }
  return UnknownError("Current display state is unknown: " + text);
}

}  // namespace

struct DisplayStateReader::Panel {
  DisplayType type;
  std::string_view name;
  std::string_view directory;
  std::string_view backlight;  // below the directory
};

StatusOr<std::unique_ptr<DisplayStateReader>> DisplayStateReader::Create(uint32_t displays_mask,
                                                                         std::unique_ptr<PollInterrupt> poll_interrupt,
                                                                         std::unique_ptr<SyscallInterface> syscall) {
  // The order here becomes the order of displays_, whatever the mask, and decides which panel
  // ReadDisplays prefers.
  static constexpr Panel kPanels[] = {
      {kDisplayTypePrimary, "primary", "/sys/class/drm/card0-DSI-1/panel", "backlight/panel0-backlight"},
      {kDisplayTypeSecondary, "secondary", "/sys/class/drm/card0-DSI-2/panel", "backlight/panel1-backlight"},
  };
  CHECK(poll_interrupt) << "Null PollInterrupt provided to DisplayStateReader.";
  CHECK(poll_interrupt->GetDevicePlatformType() == Device::DevicePlatformType::kReal)
      << "Mock or fake PollInterrupt provided to DisplayStateReader.";
  // poll ignores a negative descriptor, so a wait could then not be interrupted.
  CHECK(poll_interrupt->GetFd() >= 0) << "PollInterrupt contains invalid file descriptor.";
  CHECK(displays_mask & kDisplayTypePrimary || displays_mask & kDisplayTypeSecondary)
      << "Unexpected display type provided";
  CHECK(syscall) << "Null SyscallInterface provided";

  // The constructor is protected, out of reach of make_unique. If a panel fails to open, the
  // reader is destroyed on return, which closes the files opened up to then.
  auto reader = absl::WrapUnique(new DisplayStateReader(std::move(poll_interrupt), std::move(syscall)));
  for (const Panel& panel : kPanels) {
    if ((displays_mask & panel.type) == 0) continue;
    RETURN_IF_ERROR(reader->OpenDisplay(panel));
  }
  return reader;
}

DisplayStateReader::DisplayStateReader(std::unique_ptr<PollInterrupt> poll_interrupt,
                                       std::unique_ptr<SyscallInterface> syscall)
    : poll_interrupt_(std::move(poll_interrupt)), syscall_(std::move(syscall)) {}

DisplayStateReader::~DisplayStateReader() {
  // The interrupt must come before the lock. A wait holds the mutex during a poll without time
  // limit, so locking first would block until a panel happened to change.
  if (const Status status = poll_interrupt_ != nullptr ? poll_interrupt_->Interrupt() : OkStatus(); !status.ok()) {
    LOG(ERROR) << "Failed to interrupt call to Poll: " << status;
  }
  // Once this is held no poll is watching the descriptors, so their numbers may be given back to
  // the system.
  const MutexLock wait_has_ended(wait_mutex_);
  for (const Display& display : displays_) {
    if (display.state_fd >= 0) syscall_->Close(display.state_fd);
    if (display.brightness_fd >= 0) syscall_->Close(display.brightness_fd);
  }
}

Status DisplayStateReader::OpenDisplay(const Panel& panel) {
  std::string error;
  const auto open = [&](std::string_view directory, std::string_view file) {
    const std::string path = DevicePath(JoinPath(panel.directory, directory, file));
    const int fd = syscall_->Open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (fd < 0) error = ErrorText(*syscall_);
    return fd;
  };
  // Added before anything is opened, so that the destructor finds and closes whatever was opened
  // when a later step fails. Files not reached stay at -1.
  Display& display = displays_.emplace_back();
  display.state_fd = open("", "power_state");
  if (display.state_fd < 0) {
    LOG(WARNING) << "Error opening power_state file: " << error << " trying to read backlight state file instead";
    // Panels without a power_state file are followed through their backlight instead. If this
    // fails too, `error` holds the reason of this second attempt.
    display.state_fd = open(panel.backlight, "state");
  }
  if (display.state_fd < 0) return InternalError("Failed to open the display state file for reading: " + error);
  display.brightness_fd = open(panel.backlight, "brightness");
  if (display.brightness_fd < 0)
    return InternalError("Failed to open the display brightness file for reading: " + error);

  const int max_fd = open(panel.backlight, "max_brightness");
  if (max_fd < 0) return InternalError("Failed to open the display max brightness file for reading: " + error);
  const StatusOr<int32_t> max = ReadIntFromFile(*syscall_, max_fd);
  syscall_->Close(max_fd);
  // An unreadable maximum does not fail the creation, unlike a file that cannot be opened;
  // GetMaxBrightness reports it later.
  if (!max.ok()) LOG(ERROR) << "Failed to get " << panel.name << " display max brightness value: " << max.status();
  // A failed read counts as -1 and so never displaces a good one: a failure and 4095 give 4095.
  // Only when no panel has a usable maximum does -1 remain.
  max_brightness_ = std::max(max_brightness_, max.value_or(-1));
  return OkStatus();
}

StatusOr<DisplayState> DisplayStateReader::GetDisplayState() { return ReadDisplays(); }

StatusOr<DisplayState> DisplayStateReader::ReadDisplays() {
  // All are read: sysfs goes on reporting a change until its file has been read again.
  DisplayState result = kDisplayStateOff;
  for (const Display& display : displays_) {
    ASSIGN_OR_RETURN(const DisplayState state, ReadDisplayState(*syscall_, display.state_fd));
    // Off means that nothing better was found yet. Off and Hbm give Hbm, but On and Hbm stay On,
    // as the earlier panel wins. A panel that cannot be read fails the whole answer, even if
    // another is on.
    if (result == kDisplayStateOff) result = state;
  }
  return result;
}

StatusOr<int32_t> DisplayStateReader::GetBrightness() {
  int32_t highest = 0;
  for (const Display& display : displays_) {
    ASSIGN_OR_RETURN(const int32_t brightness, ReadIntFromFile(*syscall_, display.brightness_fd));
    highest = std::max(highest, brightness);
  }
  return highest;
}

StatusOr<int32_t> DisplayStateReader::GetMaxBrightness() {
  if (max_brightness_ < 0) return UnavailableError("Max brightness value was not acquired during construction.");
  return max_brightness_;
}

StatusOr<DisplayState> DisplayStateReader::WaitForDisplayStateChange(DisplayState last) {
  // Held until the return, so a second wait queues up behind the first.
  const MutexLock lock(wait_mutex_);
  if (last == kDisplayStateUnknown) {
    ASSIGN_OR_RETURN(last, ReadDisplays());
  }
  // The interrupt must stay at index 0, where the loop looks for it. The state files are watched
  // for POLLPRI because that is how sysfs announces a change.
  std::vector<pollfd> watched = {{.fd = poll_interrupt_->GetFd(), .events = POLLIN | POLLRDNORM}};
  for (const Display& display : displays_) watched.push_back({.fd = display.state_fd, .events = POLLPRI});

  while (true) {
    for (pollfd& file : watched) file.revents = 0;
    if (syscall_->PollUninterrupted(watched.data(), watched.size(), InfiniteDuration()) < 0) {
      return InternalError("Call to poll failed: " + ErrorText(*syscall_));
    }
    // Looked at before the panels, so an abort wins over a change that arrives with it. Without
    // the reset the interrupt would stay raised and end the next wait as well.
    if (watched[0].revents != 0) {
      if (poll_interrupt_->Reset()) return AbortedError("Call to Wait was aborted");
      return InternalError("PollInterrupt was interrupted, but failed to reset to usable state");
    }
    // poll also reports conditions that were not asked for, such as POLLERR; without POLLPRI there
    // is no new state to read.
    if (std::ranges::none_of(watched, [](const pollfd& file) { return (file.revents & POLLPRI) != 0; })) continue;
    // Read at once, both panels could be off in the middle of a fold and Off would be returned. A
    // single panel has no hand-over and is read without delay. An abort during the sleep is seen
    // at the next poll, by this wait or the one after it.
    if (displays_.size() > 1) SleepFor(kHandOverTime);
    ASSIGN_OR_RETURN(const DisplayState current, ReadDisplays());
    // A file may be reported with its state unchanged. It has just been read, so the next poll
    // blocks until there is further news.
    if (current != last) return current;
  }
}

// Takes no lock: the waiting thread holds wait_mutex_, and locking here would block until the very
// wait that is to be ended was over.
Status DisplayStateReader::AbortWait() { return poll_interrupt_->Interrupt(); }

}  // namespace rezaz

// Reads the power state and brightness of the phone's one or two panels from sysfs, and waits for the state to change.
// One thread waits; any may read, and end a wait that has begun by AbortWait or by destroying the reader.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class PollInterrupt;
class SyscallInterface;

// Bits of a mask.
enum DisplayType : uint32_t { kDisplayTypePrimary = 1, kDisplayTypeSecondary = 2 };

// Bits too, so that a mask can name several states.
enum DisplayState : uint32_t {
  kDisplayStateUnknown = 0,
  kDisplayStateOff = 1,
  kDisplayStateLp = 2,  // low power
  kDisplayStateOn = 4,
  kDisplayStateHbm = 8,  // high brightness
  kDisplayStateMp = 16,  // medium power
};

class DisplayStateReader {
 public:
  // Internal when a panel's file cannot be opened. A mask without a display and null arguments are fatal.
  static StatusOr<std::unique_ptr<DisplayStateReader>> Create(uint32_t displays_mask,
                                                              std::unique_ptr<PollInterrupt> poll_interrupt,
                                                              std::unique_ptr<SyscallInterface> syscall);
  virtual ~DisplayStateReader();

  // That of the first display that is not off.
  virtual StatusOr<DisplayState> GetDisplayState();

  // The highest among the displays. The maximum is read once, at creation; Unavailable when that failed.
  virtual StatusOr<int32_t> GetBrightness();
  virtual StatusOr<int32_t> GetMaxBrightness();

  // The first state reported that differs from `last`; kDisplayStateUnknown stands for the present one.
  virtual StatusOr<DisplayState> WaitForDisplayStateChange(DisplayState last);

  // Ends the wait, or else the next one, with Aborted.
  virtual Status AbortWait();

 protected:
  DisplayStateReader(std::unique_ptr<PollInterrupt> poll_interrupt, std::unique_ptr<SyscallInterface> syscall);

 private:
  struct Panel;
  struct Display {
    int state_fd = -1;
    int brightness_fd = -1;
  };

  Status OpenDisplay(const Panel& panel);
  StatusOr<DisplayState> ReadDisplays();  // not virtual: a wait may need it while the destructor runs

  const std::unique_ptr<PollInterrupt> poll_interrupt_;
  const std::unique_ptr<SyscallInterface> syscall_;
  std::vector<Display> displays_;  // the primary first
  int32_t max_brightness_ = -1;
  Mutex wait_mutex_;  // held for the length of a wait, so that the destructor can see it out
};

}  // namespace rezaz

// The host's dealings with its user's terminal: messages, exit statuses and Ctrl-C.
#pragma once

#include <functional>
#include <string_view>

namespace host {

inline constexpr int kExitSuccess = 0;
inline constexpr int kExitFailure = 1;  // a picture was lost, or something failed
inline constexpr int kExitUsage = 2;    // the command line is wrong

// Writes to standard output. A write that fails is reported by FinishOutput, which then makes a success a failure.
void Print(std::string_view text);
int FinishOutput(int status);

// These write to standard error, and the latter two return the exit status.
void Warn(std::string_view message);
int Fail(std::string_view message);
int FailUsage(std::string_view message);

// From here on Ctrl-C, SIGTERM and a closed terminal end the process with a message, unless an InterruptHandler lives.
// Call it before any thread is started.
void CatchInterrupts();

// While it lives, the first interrupt calls `handler` on a thread of its own, so that the work can end in order.
class InterruptHandler {
 public:
  explicit InterruptHandler(std::function<void()> handler);
  ~InterruptHandler();
  InterruptHandler(const InterruptHandler&) = delete;
  InterruptHandler& operator=(const InterruptHandler&) = delete;
};

}  // namespace host

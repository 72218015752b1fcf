#include "host/console.h"

#include <fmt/format.h>
#include <signal.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <thread>
#include <utility>

#include "platform/thread/mutex.h"

namespace host {
namespace {

platform::Mutex handler_mutex;  // held while the handler runs
std::function<void()> current_handler ABSL_GUARDED_BY(handler_mutex);

[[noreturn]] void WaitForInterrupts(sigset_t signals) {
  while (true) {
    int number = 0;
    sigwait(&signals, &number);
    if (number == SIGHUP) sigdelset(&signals, SIGHUP);  // the shell and the system may both report a closed terminal
    platform::MutexLock lock(handler_mutex);
    if (!current_handler) std::_Exit(Fail("interrupted"));
    std::exchange(current_handler, nullptr)();
  }
}

}  // namespace

void Print(std::string_view text) { std::fwrite(text.data(), 1, text.size(), stdout); }

int FinishOutput(int status) {
  if (std::fflush(stdout) == 0 && std::ferror(stdout) == 0) return status;
  return std::max(status, Fail("cannot write to standard output"));
}

void Warn(std::string_view message) { std::fputs(fmt::format("camera_host: {}\n", message).c_str(), stderr); }

int Fail(std::string_view message) {
  Warn(message);
  return kExitFailure;
}

int FailUsage(std::string_view message) {
  Fail(message);
  std::fputs("Try 'camera_host --help'.\n", stderr);
  return kExitUsage;
}

void CatchInterrupts() {
  signal(SIGXFSZ, SIG_IGN);  // a file over the size limit is then an error of its write, like a full disk
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGTERM);
  struct sigaction hangup;
  const bool outlives_terminal = sigaction(SIGHUP, nullptr, &hangup) == 0 && hangup.sa_handler == SIG_IGN;  // by nohup
  if (!outlives_terminal) sigaddset(&signals, SIGHUP);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  std::thread(WaitForInterrupts, signals).detach();
}

InterruptHandler::InterruptHandler(std::function<void()> handler) {
  platform::MutexLock lock(handler_mutex);
  current_handler = std::move(handler);
}

InterruptHandler::~InterruptHandler() {
  platform::MutexLock lock(handler_mutex);
  current_handler = nullptr;
}

}  // namespace host

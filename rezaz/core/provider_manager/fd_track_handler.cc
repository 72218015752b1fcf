/*
 * Writes a list of the open file descriptors to a file whenever the process gets the dump signal.
 * The signal handler only puts a byte into a pipe; a detached thread waits at the other end and
 * does the work that a handler may not do. Installation happens at most once in a process, and a
 * failure is logged without being passed to the caller.
 */
#include "rezaz/core/provider_manager/fd_track_handler.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <string>
#include <thread>

#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

constexpr int kDumpSignal = 50;
constexpr char kLibrary[] = "libfdtrack.so";
constexpr char kDumpPath[] = "/data/vendor/camera/fdtrack_dump";

// The library is opened at run time; nothing links it.
using DescriptorCallback = bool (*)(int fd, const char* const* names, const uint64_t* offsets, size_t count,
                                    void* text);
using IterateFunction = void (*)(DescriptorCallback callback, void* text);

// The handler may neither allocate nor lock, so it only wakes a thread.
int wake_pipe[2] = {-1, -1};

void OnSignal(int, siginfo_t*, void*) {
  // write may change errno, which the interrupted code may be about to read.
  const int saved_errno = errno;
  // When the pipe is full the byte is dropped, which loses nothing, since dumps are already
  // waiting.
  [[maybe_unused]] const ssize_t written = write(wake_pipe[1], "!", 1);
  errno = saved_errno;
}

bool AppendDescriptor(int fd, const char* const* names, const uint64_t* offsets, size_t count, void* text) {
  std::string& out = *static_cast<std::string*>(text);
  out += fmt::format("fd {}:\n", fd);
  for (size_t i = 0; i < count; ++i)
    out += fmt::format("  {}: {} + {:#x}\n", i, names[i] ? names[i] : "<unknown>", offsets[i]);
  out += '\n';
  return true;
}

void Dump(IterateFunction iterate) {
  if (iterate == nullptr) {
    LOG(WARNING) << "[FdTrack] fdtrack_iterate symbol not found.";
    return;
  }
  std::string text;
  iterate(AppendDescriptor, &text);
  if (WriteFileAtomically(DevicePath(kDumpPath), text).ok()) {
    LOG(INFO) << "[FdTrack] Dumped clean info to " << kDumpPath;
  } else {
    LOG(WARNING) << "[FdTrack] Failed to write to " << kDumpPath;
  }
}

void Install() {
  // The library is never closed, so the function found in it stays valid for the thread.
  void* const library = dlopen(kLibrary, RTLD_NOW | RTLD_GLOBAL);
  if (library == nullptr) {
    LOG(WARNING) << "[FdTrack] Failed to load " << kLibrary << ": " << dlerror();
    return;
  }
  LOG(INFO) << "[FdTrack] Successfully loaded " << kLibrary;
  const auto iterate = reinterpret_cast<IterateFunction>(dlsym(library, "fdtrack_iterate"));

  struct sigaction action = {};
  action.sa_sigaction = OnSignal;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_RESTART;
  // The pipe must exist before the handler is registered. Only its write end is non-blocking: the
  // handler must not wait, but the thread should.
  if (pipe2(wake_pipe, O_CLOEXEC) != 0 || fcntl(wake_pipe[1], F_SETFL, O_NONBLOCK) != 0 ||
      sigaction(kDumpSignal, &action, nullptr) != 0) {
    LOG(WARNING) << "[FdTrack] Failed to register custom FD track signal handler.";
    return;
  }
  std::thread([iterate] {
    for (char byte; TEMP_FAILURE_RETRY(read(wake_pipe[0], &byte, 1)) == 1;) Dump(iterate);
  }).detach();
  LOG(INFO) << "[FdTrack] Successfully registered custom FD track signal handler.";
}

}  // namespace

void InstallFdTrackHandler() {
  static std::once_flag once;
  std::call_once(once, Install);
}

}  // namespace rezaz

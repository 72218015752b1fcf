/*
 * Collects log records, hands them to an exchangeable logger and ends the process after a fatal
 * one. A LogMessage gathers streamed text in its Record; when it ends, Finish() passes the text to
 * the logger in LogState, by default a LogdLogger, which writes through WriteLine(). WriteLine()
 * puts the line on standard error and then calls the reader, so __android_log_print(), which
 * bypasses the logger, still reaches the reader. Tag, logger, aborter and reader share one
 * recursive mutex; the minimum severity is an atomic outside it.
 */
#include "platform/android/log.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <mutex>
#include <string_view>
#include <system_error>

#include "platform/android/log_reader.h"
#include "platform/thread/mutex.h"

namespace android::base {
namespace {

// A logger may itself log.
class ABSL_LOCKABLE RecursiveMutex {
 public:
  void lock() ABSL_EXCLUSIVE_LOCK_FUNCTION() { mutex_.lock(); }
  void unlock() ABSL_UNLOCK_FUNCTION() { mutex_.unlock(); }

 private:
  std::recursive_mutex mutex_;
};

struct LogState {
  RecursiveMutex mutex;  // also serialises the logger's calls
  std::string tag ABSL_GUARDED_BY(mutex) = program_invocation_short_name;
  LogFunction logger ABSL_GUARDED_BY(mutex) = LogdLogger();
  AbortFunction aborter ABSL_GUARDED_BY(mutex) = [](const char*) { std::abort(); };
  platform::LogReader reader ABSL_GUARDED_BY(mutex);
};

// Never destroyed: other threads and destructors of statics log until the process is gone.
LogState& State() {
  [[clang::no_destroy]] static LogState state;
  return state;
}

void WriteLine(LogSeverity severity, const char* tag, const char* message) {
  // Indexed by LogSeverity, so the order must follow the enum: WARNING is 3 and gives W, and both
  // fatal severities give F.
  constexpr std::string_view kLetters = "VDIWEFF";
  constexpr int kNanosPerMilli = 1'000'000;
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  tm local{};
  localtime_r(&now.tv_sec, &local);
  const std::string line =
      fmt::format("{:02}-{:02} {:02}:{:02}:{:02}.{:03} {:5} {} {}: {}\n", local.tm_mon + 1, local.tm_mday,
                  local.tm_hour, local.tm_min, local.tm_sec, now.tv_nsec / kNanosPerMilli, gettid(), kLetters[severity],
                  tag != nullptr ? tag : "", message != nullptr ? message : "");
  // One call for the whole line: stdio locks the stream per call, so lines of several threads do
  // not mix.
  std::fwrite(line.data(), 1, line.size(), stderr);
  // Finish() already holds the mutex when it gets here through the logger, __android_log_print()
  // does not; a recursive lock serves both.
  platform::MutexLock lock(State().mutex);
  if (State().reader) State().reader(severity, message != nullptr ? message : "");
}

}  // namespace

// Constant-initialised, so records logged while other statics are being initialised are filtered
// too.
constinit std::atomic<LogSeverity> internal::minimum_log_severity{INFO};

const char* internal::DescribeFailedCheck(const CheckSite& site, const std::string& lhs, const std::string& rhs) {
  // Outlives the call, so that the check can stream the pointer: CHECK_LT(i, n) with 5 and 3 gives
  // "i < n (i=5, n=3) ".
  [[clang::no_destroy]] thread_local std::string text;
  text = fmt::format("{0} {1} {2} ({0}={3}, {2}={4}) ", site.lhs, site.op, site.rhs, lhs, rhs);
  return text.c_str();
}

void LogdLogger::operator()(LogId, LogSeverity severity, const char* tag, const char*, unsigned int,
                            const char* message) const {
  WriteLine(severity, tag, message);
}

void SetDefaultTag(const std::string& tag) {
  platform::MutexLock lock(State().mutex);
  State().tag = tag;
}

std::string GetDefaultTag() {
  platform::MutexLock lock(State().mutex);
  return State().tag;
}

LogFunction SetLogger(LogFunction logger) {
  // Waits for a logger call that is running on another thread.
  platform::MutexLock lock(State().mutex);
  return std::exchange(State().logger, std::move(logger));
}

AbortFunction SetAborter(AbortFunction aborter) {
  platform::MutexLock lock(State().mutex);
  return std::exchange(State().aborter, std::move(aborter));
}

LogSeverity SetMinimumLogSeverity(LogSeverity severity) { return internal::minimum_log_severity.exchange(severity); }

struct LogMessage::Record {
  const char* file;
  unsigned int line;
  LogSeverity severity;
  int error_number;
  int saved_errno;
  std::ostringstream text;
};

LogMessage::LogMessage(const char* file, unsigned int line, LogSeverity severity, int error_number) {
  const int saved_errno = errno;
  record_.reset(new Record{file, line, severity, error_number, saved_errno, std::ostringstream()});
  errno = saved_errno;  // What is streamed may read it.
}

LogMessage::~LogMessage() { Finish(); }

std::ostream& LogMessage::stream() { return record_->text; }

void LogMessage::Finish() {
  Record& record = *record_;
  if (record.error_number != 0) record.text << ": " << std::generic_category().message(record.error_number);
  const std::string message = std::move(record.text).str();
  LogState& state = State();
  // Copied out under the mutex and called without it, so that other threads can still log
  // meanwhile. It stays empty unless the record is FATAL.
  AbortFunction aborter;
  {
    platform::MutexLock lock(state.mutex);
    if (state.logger) {
      state.logger(DEFAULT, record.severity, state.tag.c_str(), record.file, record.line, message.c_str());
    }
    if (record.severity == FATAL) aborter = state.aborter;
  }
  if (aborter) aborter(message.c_str());
  // Reached when no aborter is set or when it has returned.
  if (record.severity == FATAL) std::abort();
  // Undoes what formatting and the logger did to errno since the constructor.
  errno = record.saved_errno;
}

// Ends the process whatever the severity, as [[noreturn]] promises, so the base destructor does
// not run Finish() a second time.
FatalLogMessage::~FatalLogMessage() {
  Finish();
  std::abort();
}

}  // namespace android::base

platform::LogReader platform::SetLogReader(LogReader reader) {
  platform::MutexLock lock(android::base::State().mutex);
  return std::exchange(android::base::State().reader, std::move(reader));
}

int __android_log_print(int priority, const char* tag, const char* format, ...) {
  // Priorities start at 2 and severities at 0: ANDROID_LOG_WARN, 5, becomes WARNING, 3.
  // ANDROID_LOG_FATAL, 7, becomes FATAL_WITHOUT_ABORT, 5, so a call does not end the process.
  // Priorities out of range are clamped first.
  const auto severity = static_cast<android::base::LogSeverity>(
      std::clamp<int>(priority, ANDROID_LOG_VERBOSE, ANDROID_LOG_FATAL) - ANDROID_LOG_VERBOSE);
  if (!android::base::ShouldLog(severity)) return -EPERM;

  constexpr size_t kMaxMessageSize = 4096;
  char message[kMaxMessageSize];
  va_list arguments;
  va_start(arguments, format);
  // Longer text is cut to 4095 bytes and the terminator.
  std::vsnprintf(message, sizeof(message), format, arguments);
  va_end(arguments);
  android::base::WriteLine(severity, tag, message);
  return 1;
}

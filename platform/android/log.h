// The platform's log and fatal checks. Everything here is thread-safe.
//
//   LOG(WARNING) << "Frame " << number << " is late";
//   PLOG(ERROR) << "Cannot open " << path;  // adds the text of errno
//   CHECK(ready) << "Start() comes first";
//   CHECK_LT(index, size);
//
// A record below the minimum severity costs one atomic load; its operands are not evaluated.
#pragma once

#include <atomic>
#include <cerrno>
#include <concepts>
#include <cstddef>
#include <functional>
#include <memory>
#include <ostream>
#include <sstream>
#include <string>
#include <type_traits>
#include <utility>

enum android_LogPriority {
  ANDROID_LOG_VERBOSE = 2,
  ANDROID_LOG_DEBUG,
  ANDROID_LOG_INFO,
  ANDROID_LOG_WARN,
  ANDROID_LOG_ERROR,
  ANDROID_LOG_FATAL,
};

// For callers with a tag of their own: writes to the sink without passing the installed logger.
// Returns 1, or -EPERM when the priority is filtered.
extern "C" int __android_log_print(int priority, const char* tag, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

namespace android::base {

enum LogSeverity { VERBOSE, DEBUG, INFO, WARNING, ERROR, FATAL_WITHOUT_ABORT, FATAL };
enum LogId { DEFAULT, MAIN, SYSTEM, RADIO, CRASH };

using LogFunction = std::function<void(LogId id, LogSeverity severity, const char* tag, const char* file,
                                       unsigned int line, const char* message)>;
using AbortFunction = std::function<void(const char* message)>;

// The default logger: one line on standard error with time, thread id, priority letter, tag and message.
class LogdLogger {
 public:
  // A workstation has one log, so the id selects nothing.
  explicit LogdLogger(LogId /*default_log_id*/ = MAIN) {}

  void operator()(LogId id, LogSeverity severity, const char* tag, const char* file, unsigned int line,
                  const char* message) const;
};

// The tag of all records; the program's name until it is set.
void SetDefaultTag(const std::string& tag);
std::string GetDefaultTag();

// Each returns what it replaces. A logger is called for one record at a time, and never again once it
// has been replaced. The aborter gets the text of a fatal record after the logger, and must not return.
LogFunction SetLogger(LogFunction logger);
AbortFunction SetAborter(AbortFunction aborter);
LogSeverity SetMinimumLogSeverity(LogSeverity severity);

namespace internal {
extern std::atomic<LogSeverity> minimum_log_severity;
}  // namespace internal

// The minimum starts at INFO.
inline bool ShouldLog(LogSeverity severity) {
  return severity >= internal::minimum_log_severity.load(std::memory_order_relaxed);
}

// One record, handed to the logger when the object ends; FATAL then ends the process. Leaves errno alone.
//
// Few of the places that log do so often. The compiler puts what leads to a cold function out of the way, and the
// record lies elsewhere so that callers need little stack.
class LogMessage {
 public:
  [[gnu::cold]] LogMessage(const char* file, unsigned int line, LogSeverity severity, int error_number = 0);
  [[gnu::cold]] ~LogMessage();

  [[gnu::cold]] std::ostream& stream();

 protected:
  void Finish();

 private:
  struct Record;

  std::unique_ptr<Record> record_;
};

// Tells the compiler that nothing follows.
class FatalLogMessage : public LogMessage {
 public:
  using LogMessage::LogMessage;
  [[noreturn]] ~FatalLogMessage();
};

// Gives a streaming expression the type void; & binds less tightly than <<.
struct LogVoidify {
  void operator&(std::ostream&) const {}
};

// How a failed check prints an operand: "(null)" for a null pointer, plain or smart, else by operator<<,
// else an enum's number, else "?". Bytes print as numbers.
template <typename T>
std::string CheckValueText(const T& value) {
  if constexpr (std::is_null_pointer_v<T>) {
    return "(null)";
  } else if constexpr (std::same_as<T, signed char> || std::same_as<T, unsigned char>) {
    return std::to_string(value);
  } else if constexpr (requires { requires std::is_pointer_v<decltype(value.get())>; }) {
    return CheckValueText(static_cast<const void*>(value.get()));
  } else if constexpr (requires(std::ostream& out) { out << value; }) {
    std::ostringstream text;
    if constexpr (std::is_pointer_v<T>) {
      if (value == nullptr) return "(null)";
    }
    if constexpr (std::is_convertible_v<T, const unsigned char*>) {
      text << static_cast<const void*>(value);  // bytes are no terminated text
    } else {
      text << value;
    }
    return text.str();
  } else if constexpr (std::is_enum_v<T>) {
    return std::to_string(static_cast<std::underlying_type_t<T>>(value));
  } else {
    return "?";
  }
}

namespace internal {

// The source text of a comparison.
struct CheckSite {
  const char* lhs;
  const char* op;
  const char* rhs;
};

// "a == b (a=1, b=2) ", valid until the thread's next failed check.
const char* DescribeFailedCheck(const CheckSite& site, const std::string& lhs, const std::string& rhs);

template <typename L, typename R>
[[gnu::cold, gnu::noinline]] const char* DescribeOperands(CheckSite site, L lhs, R rhs) {
  return DescribeFailedCheck(site, CheckValueText(lhs), CheckValueText(rhs));
}

// Numbers are passed by value, so that a check need not put them into memory.
template <typename T>
using CheckOperand = std::conditional_t<std::is_scalar_v<T>, T, const T&>;

// Null when the comparison holds. Integers are compared by value, whatever their signedness.
template <typename Compare, typename L, typename R>
constexpr const char* RunCheck(const L& lhs, const R& rhs, const char* lhs_text, const char* op, const char* rhs_text) {
  bool holds = false;
  if constexpr (std::is_integral_v<L> && std::is_integral_v<R> && std::is_signed_v<L> != std::is_signed_v<R>) {
    holds = Compare{}(std::cmp_less(+lhs, +rhs) ? -1 : std::cmp_greater(+lhs, +rhs), 0);
  } else {
    holds = Compare{}(lhs, rhs);
  }
  if (holds) [[likely]] {
    return nullptr;
  }
  return DescribeOperands<CheckOperand<L>, CheckOperand<R>>({lhs_text, op, rhs_text}, lhs, rhs);
}

}  // namespace internal
}  // namespace android::base

#define LOG(severity) LOG_AT_(::android::base::severity, 0)
#define PLOG(severity) LOG_AT_(::android::base::severity, errno)

// Operands are evaluated once. A failure logs "Check failed: a == b (a=1, b=2) " and what is streamed.
#define CHECK(condition) (condition) ? (void)0 : ::android::base::LogVoidify() & CHECK_FAILED_ #condition " "
#define CHECK_EQ(a, b) CHECK_OP_(equal_to, a, b, #a, "==", #b)
#define CHECK_NE(a, b) CHECK_OP_(not_equal_to, a, b, #a, "!=", #b)
#define CHECK_LE(a, b) CHECK_OP_(less_equal, a, b, #a, "<=", #b)
#define CHECK_LT(a, b) CHECK_OP_(less, a, b, #a, "<", #b)
#define CHECK_GE(a, b) CHECK_OP_(greater_equal, a, b, #a, ">=", #b)
#define CHECK_GT(a, b) CHECK_OP_(greater, a, b, #a, ">", #b)

#define LOG_AT_(severity, error_number)                                                          \
  severity != ::android::base::FATAL && !::android::base::ShouldLog(severity)                    \
      ? (void)0                                                                                  \
      : ::android::base::LogVoidify() & std::conditional_t < severity == ::android::base::FATAL, \
      ::android::base::FatalLogMessage,                                                          \
      ::android::base::LogMessage > (__FILE__, __LINE__, severity, error_number).stream()
#define CHECK_FAILED_ \
  ::android::base::FatalLogMessage(__FILE__, __LINE__, ::android::base::FATAL).stream() << "Check failed: "
#define CHECK_OP_(compare, a, b, ...)                                                                         \
  while (const char* check_failure_ = ::android::base::internal::RunCheck<std::compare<>>(a, b, __VA_ARGS__)) \
  CHECK_FAILED_ << check_failure_

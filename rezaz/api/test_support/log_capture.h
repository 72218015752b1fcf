// Collects the log of all threads for as long as it lives, in place of the installed logger.
//
//   LogCapture log;
//   node.Start();
//   EXPECT_THAT(log.text(), HasSubstr("Sensor is late"));
#pragma once

#include <cstdio>
#include <memory>
#include <string>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class LogCapture {
 public:
  explicit LogCapture(android::base::LogSeverity minimum = android::base::INFO)
      : previous_minimum_(android::base::SetMinimumLogSeverity(minimum)),
        previous_logger_(
            android::base::SetLogger([this, minimum](auto, auto severity, auto, auto, auto, const char* message) {
              if (severity < minimum) return;  // another thread began it before the minimum was raised
              // It ends the process, and the text with it.
              if (severity == android::base::FATAL) std::fprintf(stderr, "%s\n", message);
              MutexLock lock(log_->mutex);
              log_->text.append(message).push_back('\n');
            })) {}
  ~LogCapture() {
    android::base::SetLogger(std::move(previous_logger_));
    android::base::SetMinimumLogSeverity(previous_minimum_);
  }

  // The messages so far, each followed by a newline.
  std::string text() const {
    MutexLock lock(log_->mutex);
    return log_->text;
  }

 private:
  // On the heap: the thread sanitizer takes mutexes that follow each other at one place of the stack for one.
  struct Log {
    Mutex mutex;
    std::string text ABSL_GUARDED_BY(mutex);
  };
  const std::unique_ptr<Log> log_ = std::make_unique<Log>();
  const android::base::LogSeverity previous_minimum_;
  android::base::LogFunction previous_logger_;
};

}  // namespace rezaz

// A good run logs no warning: while this lives, each warning or error that the test has not taken fails it at the end.
//
//   EXPECT_THAT(warnings.Take(), ElementsAre(HasSubstr("Sensor is late")));
//
// The informational log is shown only with the environment variable CAMERA_LOG set. Thread-safe.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/android/log_reader.h"
#include "platform/thread/mutex.h"

namespace host {

// The log of another process without the lines that TolerateLostFrames() is about.
std::string WithoutLostFrames(std::string_view log);

class WarningWatch {
 public:
  WarningWatch();
  ~WarningWatch();

  // From now on, warnings that hold this text do not count.
  void Tolerate(std::string text);

  // The same for all that is said of frames that a sensor took without settings, as happens after a pause between
  // requests and when a sensor joins.
  void TolerateLostFrames();

  // Those since the last call.
  std::vector<std::string> Take();

 private:
  platform::Mutex mutex_;
  std::set<std::string> tolerated_ ABSL_GUARDED_BY(mutex_);
  std::vector<std::string> warnings_ ABSL_GUARDED_BY(mutex_);
  const android::base::LogSeverity previous_minimum_;
  platform::LogReader previous_reader_;
};

}  // namespace host

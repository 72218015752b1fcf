// Reads the log where it is written out, whichever logger the program has installed: what logcat is on a phone.
#pragma once

#include <functional>
#include <string_view>

#include "platform/android/log.h"

namespace platform {

using LogReader = std::function<void(android::base::LogSeverity severity, std::string_view message)>;

// Returns what it replaces; null for none. A reader is called for one record at a time, and never once it is replaced.
LogReader SetLogReader(LogReader reader);

}  // namespace platform

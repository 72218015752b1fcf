/*
 * Collects the warnings logged while a test runs and fails the test for those it has not taken.
 * The constructor installs a log reader that passes over what is below WARNING or holds a
 * tolerated text and keeps the rest. Take() empties that store, and the destructor checks what is
 * left in it. The reader shares both lists with the test's own calls, so mutex_ guards them.
 */
#include "host/test_support/warning_watch.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace host {

using android::base::INFO;
using android::base::WARNING;

namespace {

constexpr std::string_view kLostFrameReports[] = {"late configured: ",        "due to late configuration",
                                                  "CAMIF ProcessInput stats", "frame drop due to",
                                                  "dropped sensor frame(s)",  "detected frequent frame drops",
                                                  "skipped by sensor)",       "Saving output due to high drop rate",
                                                  "Frame Drop Dump"};

}  // namespace

std::string WithoutLostFrames(std::string_view log) {
  std::string rest;
  while (!log.empty()) {
    // The line keeps its newline, and a last line without one ends with the log. With 5 characters
    // and a newline at index 2, the first round takes 3; the second finds npos and takes the other
    // 2.
    const std::string_view line = log.substr(0, std::min(log.find('\n'), log.size() - 1) + 1);
    const auto is_in_line = [&](std::string_view report) { return line.find(report) != line.npos; };
    if (std::ranges::none_of(kLostFrameReports, is_in_line)) rest += line;
    log.remove_prefix(line.size());
  }
  return rest;
}

WarningWatch::WarningWatch()
    : previous_minimum_(android::base::SetMinimumLogSeverity(std::getenv("CAMERA_LOG") != nullptr ? INFO : WARNING)),
      previous_reader_(platform::SetLogReader([this](android::base::LogSeverity severity, std::string_view message) {
        if (severity < WARNING) return;
        platform::MutexLock lock(mutex_);
        const auto is_in_message = [&](const std::string& text) { return message.find(text) != message.npos; };
        if (std::ranges::none_of(tolerated_, is_in_message)) warnings_.emplace_back(message);
      })) {
  Tolerate("Releasing scudo pages took");  // The time that giving memory back takes is the computer's.
}

WarningWatch::~WarningWatch() {
  // The reader holds a pointer to this object, so it has to go first.
  platform::SetLogReader(std::move(previous_reader_));
  android::base::SetMinimumLogSeverity(previous_minimum_);
  // front() is evaluated only when the check fails, hence never on an empty list.
  EXPECT_TRUE(warnings_.empty()) << warnings_.size() << " warnings were logged, the first: " << warnings_.front();
}

void WarningWatch::Tolerate(std::string text) {
  platform::MutexLock lock(mutex_);
  tolerated_.insert(std::move(text));
}

void WarningWatch::TolerateLostFrames() {
  for (const std::string_view report : kLostFrameReports) Tolerate(std::string(report));
}

std::vector<std::string> WarningWatch::Take() {
  platform::MutexLock lock(mutex_);
  return std::exchange(warnings_, {});
}

}  // namespace host

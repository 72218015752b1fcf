#include "host/test_support/child_process.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <new>

#include "platform/android/log.h"
#include "platform/test_support/environment.h"
#include "platform/test_support/rounds.h"

namespace host {
namespace {

// Every part is a failure. Those of earlier children are the parent's too.
int CountFailures() { return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count(); }

}  // namespace

bool RunInChild(const std::function<void()>& work) {
  const int failures_before = CountFailures();
  std::fflush(nullptr);
  const pid_t child = fork();
  if (child == 0) {
    work();
    std::fflush(nullptr);
    _exit(CountFailures() > failures_before);
  }
  int status = 0;
  return waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

size_t CountCases(size_t sample) {
  return platform::ReadEnvironment("CAMERA_FAULTS", platform::kSanitized ? (sample + 2) / 3 : sample);
}

std::vector<std::string> PickSeeds(size_t sample) {
  const auto [first, last] = platform::ReadSeeds({0, static_cast<uint32_t>(CountCases(sample) - 1)});
  std::vector<std::string> seeds;
  for (uint64_t seed = first; seed <= last; ++seed) seeds.push_back(std::to_string(seed));
  return seeds;
}

void RunCases(std::span<const std::string> names, const std::function<void(const NextCase&)>& work) {
  constexpr unsigned kSecondsPerCase = platform::kSanitized ? 600 : 120;
  using Index = std::atomic<size_t>;
  void* const shared = mmap(nullptr, sizeof(Index), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  CHECK_NE(shared, MAP_FAILED);
  Index& started = *new (shared) Index(0);
  while (started < names.size()) {
    const size_t started_before = started;
    const bool passed = RunInChild([&] {
      const int failures_before = CountFailures();
      work([&]() -> std::optional<size_t> {
        if (started == names.size() || CountFailures() > failures_before) return std::nullopt;
        alarm(kSecondsPerCase);
        return started++;
      });
    });
    EXPECT_TRUE(passed) << (started == started_before ? "before any case" : names[started - 1]);
    if (started == started_before) break;
  }
  munmap(shared, sizeof(Index));
}

}  // namespace host

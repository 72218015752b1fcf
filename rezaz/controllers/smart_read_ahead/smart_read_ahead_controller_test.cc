#include "rezaz/controllers/smart_read_ahead/smart_read_ahead_controller.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/android/binder.h"
#include "platform/android/log.h"
#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/thread/blocking_queue.h"
#include "rezaz/api/util/file.h"

namespace rezaz {

// This program is the library whose launch code is pinned.
[[gnu::section(".text_pinned"), gnu::used, gnu::noinline]] int CodeOfTheLaunch(int value) { return value + 1; }

namespace {

constexpr char kThisProgram[] = "/proc/self/exe";
constexpr int64_t kPage = 4096;

ndk::ScopedFileDescriptor OpenThisProgram(int64_t& size) {
  ndk::ScopedFileDescriptor file(open(kThisProgram, O_RDONLY | O_CLOEXEC));
  struct stat status{};
  EXPECT_EQ(fstat(file.get(), &status), 0);
  size = status.st_size;
  return file;
}

TEST(FindElfSection, FindsItOrSaysWhatIsWrong) {
  int64_t size = 0;
  const ndk::ScopedFileDescriptor program = OpenThisProgram(size);
  ASSERT_OK_AND_ASSIGN(const auto section, FindElfSection(program.get(), size, ".text_pinned"));
  EXPECT_GT(section.value_or(FileRange()).size, 0);
  EXPECT_THAT(FindElfSection(program.get(), size, ".no_such_section"), IsOkAndHolds(std::nullopt));
  EXPECT_THAT(FindElfSection(program.get(), size / 2, ".text_pinned"), StatusIs(StatusCode::kDataLoss));

  const ndk::ScopedFileDescriptor text(open("/proc/self/maps", O_RDONLY | O_CLOEXEC));
  EXPECT_THAT(FindElfSection(text.get(), 1000, ".text_pinned"), StatusIs(StatusCode::kInvalidArgument));
}

// Where this program is mapped as a pinned file is: shared, and only to be read.
std::vector<FileRange> PinnedRanges() {
  std::vector<FileRange> ranges;
  std::ifstream maps("/proc/self/maps");
  for (std::string line; std::getline(maps, line);) {
    unsigned long start = 0, end = 0, offset = 0;
    char access[5] = {};
    if (sscanf(line.c_str(), "%lx-%lx %4s %lx", &start, &end, access, &offset) != 4) continue;
    if (std::string_view(access) != "r--s" || line.find("smart_read_ahead") == line.npos) continue;
    ranges.push_back({static_cast<int64_t>(offset), static_cast<int64_t>(end - start)});
  }
  return ranges;
}

TEST(SmartReadAheadController, PinsWhatTheConfigurationAsksForAndNothingElse) {
  int64_t size = 0;
  const ndk::ScopedFileDescriptor program = OpenThisProgram(size);
  const FileRange section = FindElfSection(program.get(), size, ".text_pinned")->value();
  const int64_t offset = section.offset / kPage * kPage;
  const int64_t section_size = section.offset + section.size - offset;

  std::filesystem::remove(DevicePath("/launch.so"));
  std::filesystem::create_symlink(std::filesystem::canonical(kThisProgram), DevicePath("/launch.so"));
  std::ofstream(DevicePath("/text.so")) << "no ELF file";

  // The last message of a pass adds up what was, or was not, granted.
  BlockingQueue<std::string> summaries;
  const auto logger = android::base::SetLogger([&](auto, auto, auto, auto, auto, const char* message) {
    if (std::string_view(message).find("Summary") != std::string_view::npos) summaries.Push(message);
  });
  {
    SmartReadAheadController controller({{true, "/launch.so"},
                                         {true, "/text.so"},
                                         {true, "/missing.so"},
                                         {false, "/launch.so"},
                                         {true, "/launch.so"},
                                         {false, "/launch.so"}});
    const struct {
      const char* config;
      int64_t bytes;
      size_t ranges;
    } kCases[] = {
        {"2", 3 * section_size, 3},                              // at most three files
        {"4", 4 * section_size, 4},                              //
        {"1", 0, 0},                                             //
        {"0", std::min<int64_t>(2 * size, 50 << 20), SIZE_MAX},  // more than an ordinary user may lock
        {"9", 0, 0},                                             // not known
    };
    for (const auto& [config, bytes, ranges] : kCases) {
      const platform::ScopedProperty property("persist.vendor.camera.debug.smart_read_ahead.config_v2", config);
      controller.Wakeup(/*update_entries=*/false);
      std::string summary;
      ASSERT_TRUE(summaries.WaitForItem() && summaries.TryPop(&summary));
      long pinned = 0, failed = 0;
      ASSERT_EQ(sscanf(summary.c_str(), "[SMRA] Summary: success bytes=%ld, failed bytes=%ld", &pinned, &failed), 2);
      EXPECT_EQ(pinned + failed, bytes) << config;
      if (ranges == SIZE_MAX) continue;
      const auto rounded = (section_size + kPage - 1) / kPage * kPage;
      EXPECT_EQ(PinnedRanges(), std::vector(ranges, FileRange{offset, rounded})) << config;
    }
    const platform::ScopedProperty property("persist.vendor.camera.debug.smart_read_ahead.config_v2", "5");
    controller.Wakeup(/*update_entries=*/true);
    EXPECT_TRUE(summaries.WaitForItem());
  }
  EXPECT_EQ(PinnedRanges().size(), 0);
  android::base::SetLogger(logger);
  EXPECT_EQ(CodeOfTheLaunch(1), 2);
}

}  // namespace
}  // namespace rezaz

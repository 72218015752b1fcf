#include "host/test_support/camera_host_fixture.h"

#include <fmt/format.h>
#include <signal.h>
#include <sys/wait.h>

#include <cstdio>
#include <cstdlib>

#include "host/device_root.h"
#include "platform/android/utils.h"

namespace host {

CameraHostTest::CameraHostTest() {
  std::filesystem::remove_all(directory_);
  std::filesystem::create_directories(directory_ / "out");
}

int CameraHostTest::Run(const std::string& options, const std::string& shell_setup, int interrupt) {
  const std::string command =
      fmt::format("cd '{}/out'; {} echo $$; exec \"$CAMERA_HOST\" --root=../device {} 2>../errors", directory_.string(),
                  shell_setup, options);
  setenv("CAMERA_HOST", (ProgramDirectory() / "camera_host").c_str(), /*overwrite=*/1);  // the shell takes it as it is
  if (interrupt != 0) signal(interrupt, SIG_DFL);  // the program would go on ignoring what this one does
  FILE* const pipe = popen(command.c_str(), "r");
  char line[1024];
  const pid_t pid = std::atoi(std::fgets(line, sizeof(line), pipe));
  for (output_.clear(); std::fgets(line, sizeof(line), pipe) != nullptr; output_ += line) {
    if (interrupt != 0 && output_.empty()) kill(pid, interrupt);
  }
  const int status = pclose(pipe);
  errors_ = Read("../errors");
  return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

std::string CameraHostTest::Read(const std::string& file) const {
  std::string content;
  EXPECT_TRUE(android::base::ReadFileToString(directory_ / "out" / file, &content)) << file;
  return content;
}

std::set<std::string> CameraHostTest::Files() const {
  std::set<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(directory_ / "out"))
    names.insert(entry.path().filename());
  return names;
}

}  // namespace host

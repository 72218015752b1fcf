// Runs the program as its user does, in an empty directory "out" beside the device's root. The folder of such a test
// says add_dependencies(<its test> camera_host).
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <set>
#include <string>

namespace host {

class CameraHostTest : public testing::Test {
 protected:
  CameraHostTest();

  // Returns the exit status. The program gets the signal `interrupt`, such as Ctrl-C's SIGINT, when its first line has
  // come.
  int Run(const std::string& options, const std::string& shell_setup = "", int interrupt = 0);

  std::string Read(const std::string& file) const;  // from "out"
  std::set<std::string> Files() const;              // in "out"

  const std::filesystem::path directory_ = testing::TempDir() + "host";
  std::string output_;  // of the last run
  std::string errors_;  // of the last run
};

}  // namespace host

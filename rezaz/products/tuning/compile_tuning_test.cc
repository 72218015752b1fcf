#include <cstdlib>
#include <filesystem>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

TEST(CompileTuningTest, AFaultStopsItAndIsNamedWithItsPlace) {
  const std::string folder = testing::TempDir();
  ASSERT_OK(WriteFileAtomically(folder + "dpc.textproto", "# Fine.\nenable: true\n"));
  for (const char* line : {"offsets_rr: 64", "offsets_r: $repaet(64, 4)"}) {
    ASSERT_OK(WriteFileAtomically(
        folder + "blc.textproto",
        fmt::format("static_param {{\n[type.googleapis.com/zeruzeve.brackenfold.BlcDynamicParam] {{\n{}\n}}\n}}\n",
                    line)));
    EXPECT_NE(std::system(fmt::format("cd '{}' && {} out.binarypb USECASE 40 0 0 dpc.textproto blc.textproto 2>errors",
                                      folder, COMPILE_TUNING)
                              .c_str()),
              0);
    EXPECT_THAT(ReadFile(folder + "errors"),
                IsOkAndHolds(testing::ContainsRegex("blc.textproto:3: .*(offsets_rr|repaet)")));
    EXPECT_FALSE(std::filesystem::exists(folder + "out.binarypb"));
  }
}

}  // namespace
}  // namespace rezaz

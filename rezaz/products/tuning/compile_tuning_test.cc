/*
 * Runs the tuning compiler as a shell command on small text files and checks how it reports
 * faults. Each run writes a tuning text with one varying part, sends the compiler's error output
 * to a file and looks there for the file name, the line and the cause. A rejected input has to
 * leave no output file, and one valid spelling at the end shows that the surrounding text isn't
 * what fails.
 */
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
  constexpr std::string_view kLeaf =
      "nodes {{ lower: {} upper: {} dynamic_param {{ [type.googleapis.com/zeruzeve.brackenfold.BlcDynamicParam] {{\n"
      "{} }} }} }}\n";
  constexpr std::string_view kDeprecatedButFine =
      "\uFEFFstatic_param { [type.googleapis.com/zeruzeve.brackenfold.HqdnsDynamicParam] { thres_low_g: 1 } }\n";
  ASSERT_OK(WriteFileAtomically(folder + "hqdns.textproto", kDeprecatedButFine));
  const auto compile = [&](float lower, std::string_view fields) {
    const std::string text = "dynamic_top_level { type: GAIN\n" + fmt::format(kLeaf, 1, 2, "offsets_r: [64, 64]") +
                             fmt::format(kLeaf, lower, 16, fields) + "}\n";
    EXPECT_OK(WriteFileAtomically(folder + "blc.textproto", text));
    return std::system(fmt::format("cd '{}' && {} out.binarypb USECASE 40 0 0 hqdns.textproto blc.textproto 2>errors",
                                   folder, COMPILE_TUNING)
                           .c_str());
  };
  struct Fault {
    float lower;
    std::string_view fields, error;
  };
  for (const auto& [lower, fields, error] : {Fault{2, "offsets_rr: 64", "5: .*offsets_rr"},
                                             {2, "offsets_r: \u221264", "5: .*non ascii"},
                                             {2, "offsets_r: $repaet(64, 2)", "5: .*repaet"},
                                             {2, "offsets_r: $ramp(2, 0)", "5: .*division by zero"},
                                             {2, "offsets_r: [64, 64] # \xFF", "5: .*utf-8"},
                                             {2, "offsets_r: [64, 64, 64]", "4: .*offsets_r has 3 values, but 2"},
                                             {1.5, "offsets_r: [64, 64]", "4: .*from 1.5 to 16 is out of order"},
                                             {17, "offsets_r: [64, 64]", "4: .*from 17 to 16 is out of order"}}) {
    EXPECT_NE(compile(lower, fields), 0) << error;
    // The first input starts with a byte order mark and uses a differently named type in brackets;
    // neither may cause a warning.
    EXPECT_THAT(ReadFile(folder + "errors"),
                IsOkAndHolds(testing::AllOf(testing::ContainsRegex(fmt::format("blc.textproto:{}", error)),
                                            testing::Not(testing::HasSubstr("warning")))));
    EXPECT_FALSE(std::filesystem::exists(folder + "out.binarypb"));
  }
  // Repeating a field is the same as a list of two values.
  EXPECT_EQ(compile(2, "offsets_r: 64 offsets_r: 64"), 0);
  std::filesystem::remove(folder + "out.binarypb");
}

}  // namespace
}  // namespace rezaz

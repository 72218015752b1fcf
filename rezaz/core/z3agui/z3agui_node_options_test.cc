#include "rezaz/core/z3agui/z3agui_node_options.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(Z3aguiNodeOptionsTest, ShowingImagesNeedsTheNetworkAndInjectingThemDoesNot) {
  using Options = Z3aguiNodeOptions;
  EXPECT_FALSE(ShouldMakeZ3aguiNode({.network_enabled = true}));
  for (const auto input : {&Options::yuv_input_enabled, &Options::scaler_input_enabled, &Options::raw_input_enabled,
                           &Options::pd_raw_input_enabled}) {
    Options options;
    options.*input = true;
    EXPECT_FALSE(ShouldMakeZ3aguiNode(options));
    options.network_enabled = true;
    EXPECT_TRUE(ShouldMakeZ3aguiNode(options));
  }
  EXPECT_TRUE(ShouldMakeZ3aguiNode({.raw_output_format = Options::OutputFormat()}));
  EXPECT_TRUE(ShouldMakeZ3aguiNode({.pd_raw_output_format = Options::OutputFormat()}));
}

}  // namespace
}  // namespace rezaz

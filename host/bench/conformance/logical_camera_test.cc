// What every session must do, for three cameras that take turns while each request zooms elsewhere.

#include <gtest/gtest.h>

#include "host/test_support/conformance.h"

namespace host {
namespace {

const ConformanceRow kOneStage = {.name = "OneStage",
                                  .streams = {"yuv,preview"},
                                  .settings = {"com.vorivu.rezaz.LaunchedByCameraApp=1"},
                                  .properties = {"vendor.camera.debug.multicam.enable_two_stage_processing=false"},
                                  .device = kBench,
                                  .zooms = true};
const ConformanceRow kTwoStages = {.name = "TwoStages", .streams = {"yuv,preview"}, .device = kBench, .zooms = true};

const auto kSessions = testing::Values(std::tuple(kOneStage, true), std::tuple(kTwoStages, false));

INSTANTIATE_TEST_SUITE_P(, ConformanceMix, kSessions, NameConformance);
INSTANTIATE_TEST_SUITE_P(, Soak, kSessions, NameConformance);

}  // namespace
}  // namespace host

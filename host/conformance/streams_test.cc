// What every session must do, for those whose streams or settings bring further nodes into the tablet's graph.

#include <gtest/gtest.h>

#include "host/test_support/conformance.h"

namespace host {
namespace {

constexpr char kSensorGraph[] = "persist.vendor.camera.request_specific_graph=TestSensorGraph";
constexpr char kDumpToFiles[] = "vendor.camera.debug.force_cam_data_dump_on=255";
constexpr char kFramesInFiles[] = "vendor.camera.debug.force_cam_data_dump_on.dynamic=2";

const std::vector<std::string> kDumpToResults = {
    "com.vorivu.rezaz.CamDataDumpMode=1", "com.vorivu.rezaz.CamDataDumpBitMap=255",
    "com.vorivu.rezaz.CamDataDumpIntent=1", "com.vorivu.rezaz.CamDataDumpLimit=0"};

const ConformanceRow kSessions[] = {
    {"SensorRaw", {"raw10"}, {}, {kSensorGraph}},
    {"SensorRawAndYuv", {"raw10", "yuv"}, {}, {kSensorGraph}},
    {"PreviewVideoAndJpeg", {"yuv,preview", "yuv,video", "jpeg"}},
    {"PreviewVideoAndUltraHdr", {"yuv,preview", "yuv,video", "jpeg_r"}},
    {"StabilisedVideo",
     {"yuv,preview", "yuv,video"},
     {"com.vorivu.rezaz.LookaheadEis=1", "android.control.videoStabilizationMode=1"}},
    {"DumpToResults", {"yuv,preview", "jpeg"}, kDumpToResults},
    {"DumpToFiles", {"yuv,preview", "jpeg"}, {}, {kDumpToFiles, kFramesInFiles}},
    {"DumpToFilesAndResults", {"yuv,preview", "jpeg"}, kDumpToResults, {kDumpToFiles, kFramesInFiles}},
};

INSTANTIATE_TEST_SUITE_P(, ConformanceMix, testing::Combine(testing::ValuesIn(kSessions), testing::Values(false)),
                         NameConformance);

const ConformanceRow kPreviewAndJpeg = {"PreviewAndJpeg", {"yuv,preview", "jpeg"}};
INSTANTIATE_TEST_SUITE_P(, Soak, testing::Values(std::tuple(kPreviewAndJpeg, false)), NameConformance);

}  // namespace
}  // namespace host

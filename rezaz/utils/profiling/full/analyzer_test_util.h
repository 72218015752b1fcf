// A full analyzer for a small graph, and hand-made frames to feed it.
#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "platform/android/properties.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/util/file.h"
#include "rezaz/fabric/graph/graph_test_util.h"
#include "rezaz/utils/profiling/full/camera_performance_analyzer_impl.h"
#include "rezaz/utils/profiling/full/report_files.h"

namespace rezaz {

inline constexpr int64_t kFrameNs = 40'000'000;
inline constexpr uint32_t kImageFailed = 3;
inline constexpr uint32_t kFlushed = 4;

// Its request id is its number, and its shutter is at its counter times kFrameNs. Others are in flight unless the
// request says how many.
struct TestFrame {
  int64_t number;
  int64_t counter;
  uint32_t response = 0;
  uint32_t camera = 0;
  RequestAnalyzerRecord request = {};
};

inline std::vector<std::string> ListReports() {
  std::vector<std::string> names;
  std::error_code missing;
  for (const auto& entry : std::filesystem::directory_iterator(DevicePath(kReportDirectory), missing)) {
    names.push_back(entry.path().filename());
  }
  std::ranges::sort(names);
  return names;
}

// Camera N has the nodes "sourceN" and "sinkN". Cameras 0 and 1 share a sensor, camera 2 has its own.
class AnalyzerTest : public testing::Test {
 protected:
  AnalyzerTest() {
    static const CameraCharacteristics kModules[] = {
        {}, {.module_spec = {.instance = SensorInstance::kVirtual}}, {.module_spec = {.lens_type = LensType::kTele}}};
    for (uint32_t id = 0; id < std::size(kModules); ++id) {
      graph_.Add(StrCat("sink", id), {}, graph_.AddSource(StrCat("source", id), id).output());
      CHECK_EQ(configuration_.AddStream(CameraId(&kModules[id], id, id), {.stream_id = static_cast<int32_t>(id)}),
               OkStatus());
    }
    CHECK_EQ(graph_.Finalize(), OkStatus());
    properties_.emplace_back("ro.build.type", "userdebug");
    std::filesystem::remove_all(DevicePath(kReportDirectory));
  }
  ~AnalyzerTest() override {
    while (!properties_.empty()) properties_.pop_back();
  }

  // Before the first use of analyzer().
  void SetOption(std::string_view name, const std::string& value = "true") {
    properties_.emplace_back(StrCat("vendor.camera.debug.camera_performance_analyzer.", name), value);
  }

  CameraPerformanceAnalyzerImpl& analyzer() {
    if (!analyzer_.has_value()) analyzer_.emplace(graph_, configuration_, SystemProperties::GetInstance(), 7);
    return *analyzer_;
  }

  void Play(TestFrame frame) {
    frame.request.framework_request_id = frame.number;
    if (frame.request.inflight_requests == 0) frame.request.inflight_requests = 5;
    analyzer().RecordRequestReceived(frame.camera, frame.number);
    analyzer().RecordRequestAccepted(frame.camera, frame.number, frame.request);
    analyzer().RecordStartOfFrame(frame.camera, frame.number, frame.counter, 0, 0, frame.counter * kFrameNs);
    analyzer().RecordFrameworkResponse(frame.camera, frame.number, frame.response, {});
  }

  NodeInputGroupKeyView sink_key() const { return graph_.GetInputGroupHolders()[1]->key(); }  // of camera 0

  LogCapture log_;
  std::deque<platform::ScopedProperty> properties_;
  TestGraph graph_;
  GraphConfiguration configuration_;
  std::optional<CameraPerformanceAnalyzerImpl> analyzer_;
};

}  // namespace rezaz

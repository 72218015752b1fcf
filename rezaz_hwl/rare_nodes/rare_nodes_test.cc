// No session asks for the node that measures haze, nor for the one that enhances an UltraHDR photo. So this program is
// the bench's camera library with a single kind of graph, whose options have both.
#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <set>

#include "platform/android/binder.h"
#include "platform/android/camera_package.h"
#include "platform/android/properties.h"
#include "platform/android/sysfs.h"
#include "platform/camera_framework/camera_session.h"
#include "platform/camera_framework/hwl_library.h"
#include "platform/imaging_driver/factory_calibration.h"
#include "platform/imaging_driver/machine.h"
#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/external_task/external_task.h"
#include "rezaz/core/bench/bench_subgraph_controller.h"
#include "rezaz/core/session_context.h"
#include "rezaz/core/session_manager/graph_candidates.h"
#include "rezaz/core/subgraphs/ruz/create_subgraph_controller.h"
#include "rezaz/core/top_level_graphs/generic_graph.h"
#include "rezaz/products/bench/bench_device_context.h"
#include "rezaz_hwl/camera_provider_hwl_impl.h"

#define REZAZ_DEVICE_CONTEXT_CLASS BenchDeviceContext
#include "rezaz/products/factory/factory_functions.inc"

namespace rezaz {

std::shared_ptr<SubgraphController> CreateSubgraphController() {
  return std::make_shared<bench::BenchSubgraphController>();
}

std::vector<GraphCandidate> GetProxyGraphCandidates() { return {}; }

static std::shared_ptr<ExternalTaskController> external_tasks;  // of the device that streams

std::vector<GraphCandidate> GetGraphCandidates(std::string_view) {
  return {{"GraphWithRareNodes", [](std::string name, SessionContext* session) -> StatusOr<GraphMaker> {
             // Stores the controller of the device where the tests can reach it, also after the
             // session that built the graph is closed.
             ASSIGN_OR_RETURN(external_tasks, session->GetDeviceContext()->GetController<ExternalTaskController>());
             ASSIGN_OR_RETURN(GenericSubgraphOptions options, GenericGraph::Decide(session));
             // Decide gives the options that the session would get anyway; only what the rare
             // nodes need is changed on top.
             options.tone_adjustment_mode = ToneAdjustmentMode::kDehaze;
             options.subgraph_config.video_software_denoise_allowed = true;
             // Copies, because the maker may run after this function has returned.
             return GraphMaker([name, options] { return GenericGraph::Build(name, options); });
           }}};
}

namespace {

namespace fs = std::filesystem;
using aidl::android::hardware::graphics::common::BufferUsage;

// The classes of the nodes that sent anything but drops, from the reports that a graph writes when it stops.
std::set<std::string> ReadBusyNodes(const fs::path& directory) {
  std::set<std::string> busy;
  for (const auto& entry : fs::directory_iterator(directory)) {
    if (!entry.path().filename().string().starts_with("hal_graph_state_")) continue;
    std::ifstream file(entry.path());
    std::string node;
    for (std::string line; std::getline(file, line);) {
      // Such a line opens a node's part of the report. The class is what stands before the first
      // colon: "SlsDehazeNode: 3 - Allocator: x" gives SlsDehazeNode.
      if (line.find(" - Allocator: ") != line.npos) node = line.substr(0, line.find(':'));
      // Belongs to the node opened last. One output with more than drops is enough to count it as
      // busy.
      if (line.find(": Produced: ") != line.npos && line.find("(all drops)") == line.npos) busy.insert(node);
    }
  }
  return busy;
}

// The wide camera, with a preview and an UltraHDR photo in every request.
class RareNodesTest : public testing::Test {
 protected:
  static constexpr int32_t kPhoto = 1;

  RareNodesTest() {
    // Photos one at a time come late for the sensor, which it reports.
    android::base::SetMinimumLogSeverity(std::getenv("CAMERA_LOG") != nullptr ? android::base::INFO
                                                                              : android::base::FATAL);
    // Otherwise the reports of an earlier run would count as this one's.
    fs::remove_all(root_);
    fs::create_directories(root_ / "data/vendor/camera");
    // The properties, system files and calibration are all in place before the provider is created
    // below, so that the library finds the bench under this root.
    platform::ForceProperty("ro.hardware", "bench");
    platform::ForceProperty("ro.vendor.camera.root", root_);
    platform::ForceProperty("vendor.camera.sim.eeprom_dir", root_ / "eeproms");
    // Makes the graph write the reports that ReadBusyNodes looks through.
    platform::ForceProperty("vendor.camera.debug.dump_graph_on_stop", "true");
    CHECK(platform::CreateSysfsNodes(root_) && platform::InstallCameraPackage(root_, "bench") &&
          imaging_driver::ProgramEeproms(root_ / "eeproms", "bench"));
    ABinderProcess_startThreadPool();
    imaging_driver::Machine::Replace(nullptr);

    provider_.reset(CreateCameraProviderHwl());
    CHECK(provider_ != nullptr);
    const auto ignore = [](auto...) {};
    std::vector<zch::VendorTagSection> tags;
    // The steps run in this order, and the first that fails ends the chain and the program.
    CHECK(provider_->SetCallback({ignore, ignore, ignore}) == OK && provider_->TriggerDeferredCallbacks() == OK &&
          provider_->ChangeDeviceState(0) == OK && provider_->GetVendorTags(&tags) == OK &&
          zch::VendorTagManager::GetInstance().AddTags(tags) == OK);
    CHECK_EQ(provider_->CreateCameraDeviceHwl(2, &device_), OK);
    session_ = zch::CameraSession::Open(device_.get(), nullptr, [this](auto result) { OnResult(*result); }, ignore);
    CHECK(session_ != nullptr);
    CHECK_EQ(session_->hwl()->ConstructDefaultRequestSettings(zch::RequestTemplate::kPreview, &settings_), OK);

    const zch::Stream preview = {.id = 0,
                                 .width = 1280,
                                 .height = 960,
                                 .format = android::ui::PixelFormat::YCBCR_420_888,
                                 .usage = static_cast<uint64_t>(BufferUsage::GPU_TEXTURE)};
    // BLOB with JPEG_R is what makes this an UltraHDR photo. The size of a compressed image does
    // not follow from its width and height, so room is given: 16 << 20 is 16 MiB.
    const zch::Stream photo = {.id = kPhoto,
                               .width = 1280,
                               .height = 960,
                               .format = android::ui::PixelFormat::BLOB,
                               .usage = static_cast<uint64_t>(BufferUsage::CPU_READ_OFTEN),
                               .data_space = android::ui::Dataspace::JPEG_R,
                               .buffer_size = 16 << 20};
    // The configuration takes ownership of its parameters, so a clone goes in and settings_ stays
    // for the requests.
    CHECK_EQ(session_->ConfigureStreams(
                 {.streams = {preview, photo}, .session_params = zch::HalCameraMetadata::Clone(settings_.get())}),
             OK);
  }

  ~RareNodesTest() override {
    // session_ is declared before the mutex and the counters and would outlive them if left to the
    // members' own order. Closing it here keeps OnResult from using destroyed members.
    session_.reset();
    device_.reset();
    provider_.reset();
    external_tasks.reset();
    imaging_driver::Machine::Replace(nullptr);
  }

  // Returns whether the photo is there and good.
  bool TakePhoto() {
    // The count serves as frame number and as target. The first photo has number 0 and raises
    // requests_ to 1, and the wait ends when ended_ is 1 as well.
    zch::CaptureRequest request = {requests_++, zch::HalCameraMetadata::Clone(settings_.get())};
    request.output_buffers = {{.stream_id = 0}, {.stream_id = kPhoto}};
    if (session_->ProcessRequest(std::move(request)) != OK) return false;
    MutexLock lock(mutex_);
    const auto has_ended = [this] {
      mutex_.AssertHeld();
      return ended_ == requests_;
    };
    // False after a minute without the photo, or when its buffer came back with an error.
    return changed_.WaitFor(mutex_, std::chrono::minutes(1), has_ended) && last_is_good_;
  }

  const fs::path root_ = fs::path(testing::TempDir()) / "rare_nodes";
  std::unique_ptr<zch::CameraSession> session_;

 private:
  void OnResult(const zch::CaptureResult& result) {
    for (const zch::StreamBuffer& buffer : result.output_buffers) {
      // Preview buffers are returned too; only photos count below. This is done before the lock is
      // taken, so the session is not entered with mutex_ held.
      session_->ReturnBuffer(buffer);
      if (buffer.stream_id != kPhoto) continue;
      const MutexLock lock(mutex_);
      ++ended_;
      last_is_good_ = buffer.status == zch::BufferStatus::kOk;
      changed_.SignalAll();
    }
  }

  std::unique_ptr<zch::CameraProviderHwl> provider_;
  std::unique_ptr<zch::CameraDeviceHwl> device_;
  std::unique_ptr<zch::HalCameraMetadata> settings_;
  // Used by the test's thread alone, so it needs no guard.
  uint32_t requests_ = 0;

  Mutex mutex_;
  CondVar changed_;
  uint32_t ended_ ABSL_GUARDED_BY(mutex_) = 0;
  bool last_is_good_ ABSL_GUARDED_BY(mutex_) = false;
};

TEST_F(RareNodesTest, HazeIsMeasuredAndUltraHdrPhotosAreEnhanced) {
  for (int i = 0; i < 8; ++i) EXPECT_TRUE(TakePhoto()) << i;
  // Closing the session stops the graph, and only then are the reports written.
  session_.reset();
  const std::set<std::string> busy = ReadBusyNodes(root_ / "data/vendor/camera");
  EXPECT_TRUE(busy.contains("SlsDehazeNode"));
  EXPECT_TRUE(busy.contains("SnapshotEspNode"));
}

TEST_F(RareNodesTest, ExternalTasksRunOnceWhetherOrNotTheGraphDoes) {
  constexpr int kTasks = 1000;
  constexpr Priority kPriorities[] = {Priority::kNormal, Priority::kHigh, Priority::kRealtime};
  // A task still notifies when the test has seen its count, so it keeps the counts alive.
  const auto counts = std::make_shared<std::vector<std::atomic<int>>>(kTasks + 1);
  // One more than kTasks, for the task that is submitted after the session has closed.
  std::vector<std::atomic<int>>& runs = *counts;
  // Tasks 0, 1 and 2 get the three priorities in turn, and task 3 starts over.
  const auto submit = [&](int i) {
    external_tasks->SubmitTask({.name = "count", .thread_config = {kPriorities[i % 3]}, .work = [counts, i] {
                                  ++(*counts)[i];
                                  (*counts)[i].notify_one();
                                }});
  };
  for (int i = 0; i < kTasks; ++i) {
    // Photos at 0, 250, 500 and 750 keep the graph at work among the tasks, and the flush follows
    // the one at 500.
    if (i % 250 == 0) EXPECT_TRUE(TakePhoto());
    if (i == kTasks / 2) EXPECT_EQ(session_->Flush(), OK);
    submit(i);
  }
  // Returns once the count has left 0. A task that ran twice shows only in the comparison at the
  // end.
  for (int i = 0; i < kTasks; ++i) runs[i].wait(0);
  session_.reset();
  // No graph runs any more, and the task still has to be done.
  submit(kTasks);
  runs[kTasks].wait(0);
  EXPECT_TRUE(std::ranges::all_of(runs, [](const auto& count) { return count == 1; }));
}

}  // namespace
}  // namespace rezaz

// The nodes that look at every frame of the default session and improve its video, over controllers that do nothing.
// Together a frame should cost them at most 20 thread wakes.
#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/asd/auto_scene_detection_node.h"
#include "rezaz/core/eaf/eaf_node.h"
#include "rezaz/core/face_detection/face_detection_node.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/segmentation/segmentation_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"

namespace rezaz {
namespace {

constexpr Size kImageSize = {640, 480};

struct NoFaces : FaceDetectionController {
  struct Context : FaceDetectionContext {
    StatusOr<std::shared_ptr<const FaceDetections>> Process(const FaceDetectionContextInput& input) override {
      return std::make_shared<FaceDetections>(FaceDetections{.shutter_notification = input.shutter_notification});
    }
    void ReportDetectorStatistics() override {}
  };
  std::string GetName() const override { return "NoFaces"; }
  StatusOr<std::unique_ptr<FaceDetectionContext>> AcquireContext(const FaceDetectionContextOptions&) override {
    return std::make_unique<Context>();
  }
  Size GetExpectedScaledImageSize(Size) const override { return kImageSize; }
  Size GetFdInferenceScaledImageSize() const override { return kImageSize; }
};

struct NoPeople : SegmentationController {
  struct Context : SegmentationContext {
    Status Process(Span<const SegmentationInput>, Span<const std::shared_ptr<Image>>) override { return OkStatus(); }
  };
  std::string GetName() const override { return "NoPeople"; }
  StatusOr<std::shared_ptr<SegmentationContext>> CreateContext(Size) override { return std::make_shared<Context>(); }
};

struct NoScenes : AutoSceneDetectionController {
  struct Context : AutoSceneDetectionContext {
    Status ParseInputs(AsdControllerInput&) override { return OkStatus(); }
    StatusOr<AsdResult> Process(const AsdControllerInput&, ResultMetadata, const NodePerformanceAnalyzer&) override {
      return AsdResult{.scene_detect_data = std::make_shared<SceneDetectData>()};
    }
    Status Flush() override { return OkStatus(); }
  };
  std::string GetName() const override { return "NoScenes"; }
  StatusOr<std::unique_ptr<AutoSceneDetectionContext>> ConfigureForSession(const ControllerRequirements&,
                                                                           const AsdConfigData&) override {
    return std::make_unique<Context>();
  }
  bool AsdCapabilityQuery() const override { return false; }
  void NotifyCaptureSessionOpen(const CameraId&, uint64_t) override {}
  void NotifyCaptureSessionClose(const CameraId&) override {}
};

struct NoFilter : EafController {
  struct Context : EafContext {
    Status Process(Allocator&, const EafContextInput&) override { return OkStatus(); }
  };
  std::string GetName() const override { return "NoFilter"; }
  StatusOr<std::unique_ptr<EafContext>> CreateContext(const EafRequirements&) override {
    return std::make_unique<Context>();
  }
};

struct BusyEncoder : EcoController {
  struct Context : EcoContext {
    StatusOr<EcoSessionData> Process(const CameraId&) override {
      return EcoSessionData{.eco_active = true, .stats = EcoStats{.avg_qp = 40}};
    }
  };
  std::string GetName() const override { return "BusyEncoder"; }
  StatusOr<std::unique_ptr<EcoContext>> CreateContext(const EcoRequirements&) override {
    return std::make_unique<Context>();
  }
};

void FrameThroughTheSceneNodes(benchmark::State& state) {
  const LogCapture log;
  ThreeADevice device;
  device.AddController<FaceDetectionController>(std::make_shared<NoFaces>());
  device.AddController<SegmentationController>(std::make_shared<NoPeople>());
  device.AddController<AutoSceneDetectionController>(std::make_shared<NoScenes>());
  const auto allocator = std::make_shared<OutputAllocator>();
  allocator->reuses_buffers = true;
  const Size array = device.mode.active_array_size;

  const auto faces = *FaceDetectionNode::Make("faces", device, {.camera_id = device.camera, .use_ae_frame_data = true});
  faces->output_size().Set(array);
  faces->active_array_size().Set(array);
  const auto people = *SegmentationNode::Make("people", device, allocator, {.use_face_detection = true}, device.camera);
  people->active_array_size().Set(array);
  const auto scenes = *AutoSceneDetectionNode::Make("scenes", device,
                                                    {.use_dpm_mode = true,
                                                     .use_sensor_properties = true,
                                                     .use_shutter_notification = true,
                                                     .use_stats = true,
                                                     .use_ae_data = true,
                                                     .use_face_detection = true,
                                                     .use_yuv_image = true,
                                                     .input_delay = 1},
                                                    device.camera);
  scenes->sensor_mode().Set(device.mode);
  scenes->scaled_yuv_image_size().Set(kImageSize);
  const EafNode::Controllers filters = {std::make_shared<NoFilter>(), std::make_shared<BusyEncoder>(),
                                        *device.GetController<MotionSensorController>()};
  const auto filter = std::make_shared<EafNode>("filter",
                                                EafNodeSpec{.camera_id = device.camera,
                                                            .stream_size = kImageSize,
                                                            .active_array_size = array,
                                                            .sensor_mode_crop = {0, 0, array.width, array.height},
                                                            .has_af_input = true},
                                                filters, allocator);
  FedNode fed_faces(faces), fed_people(people), fed_scenes(scenes), fed_filter(filter);

  const auto image = *AllocateImage(*allocator, GetDoneFenceFactory(), {.crop_region = NormalizedCrop()},
                                    {Yuv420(kImageSize), kAllocDefault}, {"benchmark"});
  const auto sensor = MakeSensorProperties();
  const auto shutter = MakeShutter(1'000'000'000);
  const auto exposure = std::make_shared<AeFrameData>();
  const std::shared_ptr<CameraMetadata> settings = MakeAutoSettings();
  UpdateMetadataOrDie(ANDROID_STATISTICS_FACE_DETECT_MODE, uint8_t{ANDROID_STATISTICS_FACE_DETECT_MODE_FULL},
                      settings.get());
  const RequestPayload request = MakeRequest(0, settings);
  const auto frame = [&] {
    fed_faces.Put(faces->request(), request)
        .Put(faces->shutter(), shutter)
        .Put(faces->image(), image)
        .Put(faces->ae_frame_data(), exposure)
        .Advance();
    const auto found = *fed_faces.Sent(faces->face_detect_data()).back()->GetSharedPayload<rezaz_api::FaceDetectData>();
    fed_people.Put(people->request(), request)
        .Put(people->yuv_image(), image)
        .Put(people->face_detection_for_segmentation(), found)
        .Advance();
    fed_scenes.Put(scenes->request(), AsdRequest())
        .Put(scenes->sensor_properties(), sensor)
        .Put(scenes->shutter_notification(), shutter)
        .Put(scenes->ae_data(), exposure)
        .Put(scenes->face_detection(), found)
        .Put(scenes->yuv_image(), image)
        .Advance();
    fed_filter.Put(filter->request(), request)
        .Put(filter->image_input(), image)
        .Put(filter->yuv_image(), image)
        .Put(filter->af_data(), AfFrameData())
        .Advance();
  };
  frame();
  CHECK(fed_people.Last<Image>(people->segmentation_mask()) != nullptr);
  CHECK(fed_scenes.Last<FencedPayload<SceneDetectData>>(scenes->scene_detect_data()) != nullptr);
  CHECK(fed_filter.Last<Image>(filter->image_output()) != nullptr);
  for (auto _ : state) frame();
  state.counters["thread_wakes"] = SecondsPerCall(1000, frame) / SecondsToWakeThread();
}
BENCHMARK(FrameThroughTheSceneNodes)->Iterations(1000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace rezaz

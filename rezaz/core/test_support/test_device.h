// A device for the tests of the managers: a logical rear camera 0 with a flash and the physical cameras 2 and 3, of
// which 3 can reprocess, and a logical front camera 1 with the inner camera 4 and the outer camera 5.
#pragma once

#include <cstdio>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "rezaz/api/controllers/buffer_management_controller.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/external_task/external_task_controller_impl.h"
#include "rezaz/controllers/graph_cached_data/graph_cached_data_controller.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"
#include "rezaz/controllers/scheduling/scheduling_controller.h"
#include "rezaz/controllers/thread_pool/thread_pool_controller.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/products/vistelpro/camera_characteristics.h"

namespace rezaz {

class TestModel : public ModelSpecificDataControllerBase {
 public:
  TestModel() {
    const CameraId rear = Add(0, {CameraPosition::kRear, LensType::kMultiFov});
    const CameraId front = Add(1, {CameraPosition::kFront, LensType::kMultiFov});
    camera_ids_ = {rear, front};
    physical_cameras_[rear] = {Add(2, {CameraPosition::kRear}), Add(3, {CameraPosition::kRear, LensType::kWide})};
    physical_cameras_[front] = {Add(4, {CameraPosition::kFrontInner}), Add(5, {CameraPosition::kFrontOuter})};
    public_physical_cameras_ = {{rear, {}}, {front, {}}};
    record(0).flash.info = {.available = true, .strength_maximum_level = 10, .strength_default_level = 5};
    record(3).scaler.reprocessing_stream_configurations = {
        {HalPixelFormat::RAW10, {64, 48}, rezaz_api::StreamType::kInput}};
    graph_recycling_ids_ = {0};
  }

  CameraId camera(uint32_t id) const { return cameras_.at(id); }
  CameraCharacteristics& record(uint32_t id) { return *characteristics_.at(camera(id)); }
  ResourceCost& cost(uint32_t id) { return resource_costs_.at(camera(id)); }

  // Every remote camera looks like camera 5.
  StatusOr<CameraId> AddProxyCamera(uint32_t id, std::unique_ptr<CameraCharacteristics>) override {
    proxy_cameras.insert(id);
    return GetCameraIdFromProxyCameraId(id);
  }
  Status RemoveProxyCamera(uint32_t id) override { return proxy_cameras.erase(id) ? OkStatus() : NotFoundError(""); }
  StatusOr<CameraId> GetCameraIdFromProxyCameraId(uint32_t id) const override {
    if (!proxy_cameras.contains(id)) return NotFoundError("no such remote camera");
    return CameraId(camera(5).GetCameraCharacteristics(), id, id, id);
  }
  std::set<uint32_t> proxy_cameras;

 private:
  CameraId Add(uint32_t id, const ModuleSpec& module) {
    rezaz_api::SensorStaticProperties sensor;
    sensor.pixel_array_size = {1920, 1080};
    sensor.settings_range = {.analog_gain = {1, 16}, .digital_gain = {1, 2}, .exposure_time_ns = {20'000, 500'000'000}};
    sensor.physical_size_mm = {1.92f, 1.08f};
    std::unique_ptr<CameraCharacteristics> record = BuildRearCameraCharacteristics(sensor, {}, {});
    record->module_spec = module;
    const CameraId camera(record.get(), id, id);
    default_requests_[camera] = BuildDefaultRequestMap(*record);
    characteristics_[camera] = std::move(record);
    resource_costs_[camera].resource_cost = 51;
    return cameras_[id] = camera;
  }

  std::map<uint32_t, CameraId> cameras_;
};

class TestDevice : public DeviceContext {
 public:
  explicit TestDevice(bool persist_threads = true) {
    AddController<ModelSpecificDataController>(model);
    AddController<ThreadPoolController>(std::make_shared<ThreadPoolController>(2, persist_threads));
    AddController<GraphCachedDataController>(std::make_shared<GraphCachedDataController>());
    AddController<SchedulingController>(std::make_shared<SchedulingController>(SchedulingConfiguration()));
    AddController<ExternalTaskController>(std::make_shared<ExternalTaskControllerImpl>(2));
    AddController<BufferManagementController>(std::make_shared<Buffers>());
  }

  Status NotifyCaptureSessionOpen(const CameraId&, uint64_t device_state) override {
    session_calls += "open(" + std::to_string(device_state) + ") ";
    return open_result;
  }
  Status NotifyCaptureSessionClose(const CameraId&) override {
    session_calls += "close ";
    return close_result;
  }

  const std::shared_ptr<TestModel> model = std::make_shared<TestModel>();
  Status open_result, close_result;
  std::string session_calls;

 private:
  struct Buffers : BufferManagementController {
    std::string GetName() const override { return "Buffers"; }
    std::shared_ptr<Allocator> GetBufferAllocator() override { return heap; }
    const std::shared_ptr<Allocator> heap = std::make_shared<HeapAllocator>("device");
  };
};

// What `dump` writes to its descriptor.
inline std::string CaptureDump(const std::function<void(int fd)>& dump) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::tmpfile(), &std::fclose);
  dump(fileno(file.get()));
  return *ReadFile("/proc/self/fd/" + std::to_string(fileno(file.get())));
}

}  // namespace rezaz

/*
 * Builds a make-believe phone from a few lens and sensor figures and runs camera selection on it
 * without taking pictures. Open makes a context from the session's fields; Choose opens one if
 * there is none, sends it the next request and turns the result into a short text. Streams and
 * session parameters are handed over when the context is made, while 3A votes, the adaptive stream
 * wish and throttling are read through callbacks or a reference whenever the context asks.
 */
#include "rezaz/controllers/multicam/test_support/selection_session.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"

namespace rezaz {

// Sensor width over focal length sets how much a camera sees: 1.28 for the wide, 2.56 for the
// ultra-wide, 0.32 for the tele and 0.64 for the twin. So the tele sees a quarter of the wide's
// width and the twin half.
SelectionPhone::SelectionPhone() {
  const CameraId rear = Add(0, {.lens_type = LensType::kMultiFov}, 4, 5.12f);
  const CameraId front = Add(1, {.position = CameraPosition::kFront}, 4, 5.12f);
  const CameraId wide = Add(2, kWideModule, 4, 5.12f), ultrawide = Add(3, kUltrawideModule, 2, 5.12f);
  const CameraId tele = Add(4, kTeleModule, 16, 5.12f), twin = Add(5, kWideVirtualModule, 4, 2.56f);
  const CameraId inner = Add(6, {.position = CameraPosition::kFrontInner}, 4, 5.12f);
  const CameraId outer = Add(7, {.position = CameraPosition::kFrontOuter}, 4, 5.12f);

  camera_ids_ = {rear, front};
  characteristics_.at(front)->logical_multi_camera.default_sensor_module_spec = inner.GetModuleSpec();
  ValidateLogicalCameraMap({{rear, {wide, ultrawide, tele, twin}}, {front, {inner, outer}}});
  // Entered both ways, so that a lookup from either camera finds the other.
  exclusions_ = {{wide, {twin}}, {twin, {wide}}};
}

// Height is three quarters of the width in both millimetres and pixels, which keeps pixels square:
// 5.12 mm over 2560 pixels gives 2 µm, the twin's 2.56 mm gives 1 µm.
CameraId SelectionPhone::Add(uint32_t number, const ModuleSpec& module, float focal_length, float sensor_width) {
  auto record = std::make_unique<CameraCharacteristics>();
  record->module_spec = module;
  record->lens_infos.emplace_back().focal_length = focal_length;
  record->control.zoom_ratio_range = {0.5f, 16};
  record->sensor.info.physical_size = {sensor_width, sensor_width * 3 / 4};
  record->sensor.info.active_array_size = {0, 0, 2560, 1920};
  record->scaler.available_stream_configurations = {{HalPixelFormat::RAW10, {2560, 1920}}};
  // The id takes the record's address before the move. Moving the unique_ptr leaves the record in
  // place, so the address holds as long as characteristics_ keeps the entry.
  const CameraId camera(record.get(), number, number);
  characteristics_.emplace(camera, std::move(record));
  return camera;
}

// The number must be one that the constructor added; value() does not return for an unknown one.
CameraId SelectionPhone::Camera(uint32_t number) const { return GetCameraIdFromZchCameraId(number).value(); }

// `stream` is a copy that serves as the pattern: between the results only the physical camera
// differs.
std::vector<HwlStreamInfo> OfEach(std::vector<uint32_t> cameras, HwlStreamInfo stream) {
  std::vector<HwlStreamInfo> streams;
  for (const uint32_t camera : cameras) {
    stream.physical_camera_id = camera;
    streams.push_back(stream);
  }
  return streams;
}

HwlStreamInfo Yuv(int32_t width, int32_t height) {
  return {.stream_type = rezaz_api::StreamType::kOutput,
          .format = HalPixelFormat::YCBCR_420_888,
          .width = width,
          .height = height};
}

HwlStreamInfo PhysicalYuv(uint32_t camera) {
  HwlStreamInfo stream = Yuv(640, 480);
  stream.physical_camera_id = camera;
  stream.is_framework_physical_stream = true;
  return stream;
}

// Refers to the session's own set rather than copying it, so a test can change `throttled` between
// requests without a new Open. The session must therefore outlive it.
class SelectionSession::Throttle : public PowerThrottleController {
 public:
  explicit Throttle(const std::set<ThrottleFeature>& throttled) : throttled_(throttled) {}

  std::string GetName() const override { return "Throttle"; }
  void UpdateConfig(const CameraId&, const PowerThrottleStreamConfig&, const CameraMetadata*) override {}
  AppConfigHints GetExternalAppHints(const CameraId&) override { return {}; }
  ThrottleDecision GetThrottleDecision(const ThrottleQuery& query) override {
    return throttled_.contains(query.feature) ? ThrottleDecision::Bypass() : ThrottleDecision::NoThrottle();
  }

 private:
  const std::set<ThrottleFeature>& throttled_;
};

SelectionSession::SelectionSession(std::shared_ptr<MulticamController> controller, const SelectionPhone& phone)
    : controller_(std::move(controller)), phone_(phone) {}

// context_ is the last member and so goes first, while the fields that its callbacks read still
// exist.
SelectionSession::~SelectionSession() = default;

Status SelectionSession::Open() {
  // The old context goes before the new one is made, so the two never exist together. If making it
  // fails, context_ stays null and the next Choose tries again.
  context_.reset();
  ASSIGN_OR_RETURN(context_, MakeContext());
  return OkStatus();
}

StatusOr<std::unique_ptr<MulticamContext>> SelectionSession::MakeContext() {
  const CameraId logical = phone_.Camera(logical_camera);
  return controller_->CreateContext({.logical_camera_id = logical,
                                     .default_camera_id = phone_.GetDefaultPhysicalCameraId(logical).value(),
                                     .session_params = session_params.get(),
                                     .streams = streams,
                                     .three_a_source = [this](uint32_t) { return three_a; },
                                     .adaptive_stream_source = [this] { return adaptive_stream; },
                                     .power_throttle_controller = std::make_shared<Throttle>(throttled),
                                     .roi_transformation_type = roi_transformation_type});
}

// A failure to open ends the test, but a failed request comes back as its message, which a test
// can compare like any other answer.
std::string SelectionSession::Choose(float zoom_ratio) {
  if (context_ == nullptr) CHECK_EQ(Open(), OkStatus());
  ++request.framework_request_id;
  request.zoom_ratio = zoom_ratio;
  request.metadata = settings;
  const StatusOr<MulticamConsolidatedResult> result = context_->ProcessRequest(request);
  if (!result.ok()) return std::string(result.status().message());
  std::string text = std::to_string(result->lead_camera_id);
  for (const auto& [number, info] : result->active_cameras) {
    // The lead already stands in front; its own decimation factor is not shown.
    if (number == result->lead_camera_id) continue;
    text += "+" + std::to_string(number);
    if (info.fps_decimation_factor != 1) text += "/" + std::to_string(info.fps_decimation_factor);
  }
  return text;
}

}  // namespace rezaz

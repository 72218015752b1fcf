#include "host/camera_service.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <filesystem>

#include "host/device_root.h"

namespace host {
namespace {

using aidl::android::hardware::graphics::common::BufferUsage;

std::string Text(const Size& size) { return fmt::format("{}x{}", size.width, size.height); }

const char* FacingName(uint8_t facing) {
  return facing == ANDROID_LENS_FACING_FRONT ? "front" : facing == ANDROID_LENS_FACING_BACK ? "back" : "external";
}

std::vector<Size> OutputSizesIn(const hal::HalCameraMetadata& characteristics, const StreamFormat& format) {
  std::vector<Size> sizes;
  // Rows of format, width, height and direction.
  const auto table = characteristics.Get<int32_t>(ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS);
  for (size_t i = 0; i + 4 <= table.size(); i += 4) {
    if (table[i] == static_cast<int32_t>(format.pixel_format) &&
        table[i + 3] == ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_OUTPUT) {
      sizes.push_back({static_cast<uint32_t>(table[i + 1]), static_cast<uint32_t>(table[i + 2])});
    }
  }
  std::ranges::stable_sort(sizes, std::greater(), [](const Size& size) { return uint64_t{size.width} * size.height; });
  return sizes;
}

}  // namespace

Camera::Camera(std::unique_ptr<hal::CameraDeviceHwl> device, std::unique_ptr<hal::HalCameraMetadata> characteristics,
               hal::CaptureSessionFactory* capture_sessions)
    : device_(std::move(device)), characteristics_(std::move(characteristics)), capture_sessions_(capture_sessions) {}

std::unique_ptr<hal::HalCameraMetadata> Camera::PhysicalCharacteristics(uint32_t id) const {
  std::unique_ptr<hal::HalCameraMetadata> characteristics;
  if (std::ranges::count(device_->GetPhysicalCameraIds(), id) == 0) return nullptr;
  return device_->GetPhysicalCameraCharacteristics(id, &characteristics) == android::OK ? std::move(characteristics)
                                                                                        : nullptr;
}

ZoomOption Camera::ZoomRange() const {
  const auto range = characteristics_->Get<float>(ANDROID_CONTROL_ZOOM_RATIO_RANGE);
  if (range.size() == 2) return {range[0], range[1]};
  return {1, Characteristic<float>(ANDROID_SCALER_AVAILABLE_MAX_DIGITAL_ZOOM, 1)};
}

std::string Camera::Describe() const {
  std::string text = fmt::format(
      "camera {}: {}", id(), FacingName(Characteristic<uint8_t>(ANDROID_LENS_FACING, ANDROID_LENS_FACING_EXTERNAL)));
  if (const auto array = characteristics_->Get<int32_t>(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE); array.size() == 4) {
    text += fmt::format(", {}x{} pixels", array[2], array[3]);
  }
  if (const auto rates = characteristics_->Get<int32_t>(ANDROID_CONTROL_AE_AVAILABLE_TARGET_FPS_RANGES);
      !rates.empty()) {
    text += fmt::format(", up to {} fps", std::ranges::max(rates));
  }
  const ZoomOption zoom = ZoomRange();
  text += fmt::format(", zoom {:.3g}-{:.3g}", zoom.from, zoom.to);

  std::vector<std::string> formats;
  for (const StreamFormat& format : kStreamFormats) {
    if (&format == kUltraHdr) continue;
    const std::vector<Size> sizes = OutputSizes(format);
    if (!sizes.empty()) formats.push_back(fmt::format("{} {}", format.name, Text(sizes[0])));
  }
  text += fmt::format("\n  {}\n", fmt::join(formats, ", "));

  std::vector<std::string> members;
  for (const uint32_t member : device_->GetPhysicalCameraIds()) {
    const std::unique_ptr<hal::HalCameraMetadata> physical = PhysicalCharacteristics(member);
    if (physical == nullptr) continue;
    const auto focal_lengths = physical->Get<float>(ANDROID_LENS_INFO_AVAILABLE_FOCAL_LENGTHS);
    members.push_back(fmt::format("{} ({:.3g} mm)", member, fmt::join(focal_lengths, "/")));
  }
  return members.empty() ? text : fmt::format("{}  physical cameras {}\n", text, fmt::join(members, ", "));
}

std::vector<Size> Camera::OutputSizes(const StreamFormat& format) const {
  return OutputSizesIn(*characteristics_, format);
}

std::optional<hal::Stream> Camera::MakeStream(int32_t stream_id, const StreamOption& option, std::string* error) const {
  const auto physical = option.physical_camera ? PhysicalCharacteristics(*option.physical_camera) : nullptr;
  if (option.physical_camera && physical == nullptr) {
    *error = fmt::format("camera {} has no physical camera {}", id(), *option.physical_camera);
    return std::nullopt;
  }
  const std::vector<Size> sizes = OutputSizesIn(physical ? *physical : *characteristics_, *option.format);
  if (sizes.empty()) {
    *error = fmt::format("camera {} has no {} stream", id(), option.format->name);
    return std::nullopt;
  }
  const Size size = option.size.value_or(sizes[0]);
  if (std::ranges::count(sizes, size) == 0) {
    std::vector<std::string> texts;
    std::ranges::transform(sizes, std::back_inserter(texts), Text);
    *error = fmt::format("camera {} has no {} stream of {}; sizes: {}", id(), option.format->name, Text(size),
                         fmt::join(texts, ", "));
    return std::nullopt;
  }

  hal::Stream stream = {.id = stream_id,
                        .width = size.width,
                        .height = size.height,
                        .format = option.format->pixel_format,
                        .usage = static_cast<uint64_t>(BufferUsage::CPU_READ_OFTEN)};
  stream.is_physical_camera_stream = physical != nullptr;
  stream.physical_camera_id = option.physical_camera.value_or(0);
  stream.data_space = option.format->data_space;
  if (option.format->is_compressed()) stream.buffer_size = Characteristic<int32_t>(ANDROID_JPEG_MAX_SIZE, 0);
  if (option.role == StreamRole::kPreview) stream.usage |= static_cast<uint64_t>(BufferUsage::GPU_TEXTURE);
  if (option.role == StreamRole::kVideo) stream.usage |= static_cast<uint64_t>(BufferUsage::VIDEO_ENCODER);
  return stream;
}

std::unique_ptr<hal::CameraSession> Camera::Open(hal::ProcessCaptureResultFunc on_result,
                                                 hal::NotifyFunc on_message) const {
  return hal::CameraSession::Open(device_.get(), capture_sessions_, std::move(on_result), std::move(on_message));
}

std::unique_ptr<CameraService> CameraService::Start(const std::string& library, std::string* error) {
  const std::filesystem::path beside = ProgramDirectory() / library;
  std::error_code ignored;
  const bool is_beside = library.find('/') == library.npos && std::filesystem::exists(beside, ignored);
  std::string reason;
  const std::optional<hal::HwlLibrary> loaded = hal::LoadHwlLibrary(is_beside ? beside.string() : library, &reason);
  if (!loaded) {
    if (reason.starts_with(library + ": ")) reason.erase(0, library.size() + 2);
    *error = fmt::format("cannot load {}: {}", library, reason);
    return nullptr;
  }

  auto service = std::make_unique<CameraService>();
  service->library_ = *loaded;
  if (service->StartProvider()) return service;
  *error = "the camera library did not start; its log above says why";
  return nullptr;
}

bool CameraService::StartProvider() {
  provider_.reset(library_.create_camera_provider_hwl());
  if (provider_ == nullptr) return false;
  capture_sessions_.reset(library_.get_capture_session_factory());

  // The cameras of a workstation neither come nor go, and nobody watches its torch.
  const auto ignore = [](auto...) {};
  std::vector<hal::VendorTagSection> tags;
  return provider_->SetCallback({ignore, ignore, ignore}) == android::OK &&
         provider_->TriggerDeferredCallbacks() == android::OK && provider_->ChangeDeviceState(0) == android::OK &&
         provider_->GetVendorTags(&tags) == android::OK &&
         hal::VendorTagManager::GetInstance().AddTags(tags) == android::OK &&
         provider_->GetVisibleCameraIds(&camera_ids_) == android::OK;
}

std::unique_ptr<Camera> CameraService::GetCamera(uint32_t id, std::string* error) const {
  if (std::ranges::count(camera_ids_, id) == 0) {
    *error = camera_ids_.empty() ? fmt::format("there is no camera {}; there are none", id)
                                 : fmt::format("there is no camera {}; there are {}", id, fmt::join(camera_ids_, ", "));
    return nullptr;
  }
  std::unique_ptr<hal::CameraDeviceHwl> device;
  std::unique_ptr<hal::HalCameraMetadata> characteristics;
  const auto has_pixels = [&] {  // not when its sensor is missing
    const auto array = characteristics->Get<int32_t>(ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE);
    return array.size() == 2 && array[0] > 0 && array[1] > 0;
  };
  if (provider_->CreateCameraDeviceHwl(id, &device) != android::OK ||
      device->GetCameraCharacteristics(&characteristics) != android::OK || !has_pixels()) {
    *error = fmt::format("camera {} is not available; the log above says why", id);
    return nullptr;
  }
  return std::make_unique<Camera>(std::move(device), std::move(characteristics), capture_sessions_.get());
}

}  // namespace host

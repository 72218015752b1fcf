#include "rezaz_hwl/camera_provider_hwl_impl.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <string_view>
#include <utility>

#include "platform/android/properties.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/metadata/vendor_tag_sections.h"
#include "rezaz_hwl/camera_device_hwl_impl.h"
#include "rezaz_hwl/dump_for_reader.h"
#include "rezaz_hwl/session/camera_stage_report.h"

namespace rezaz {
namespace {

constexpr char kBuildTypeKey[] = "ro.build.type";
constexpr size_t kMaxConcurrentPhysicalCameras = 2;
constexpr int32_t kMaxDeviceState = 7;

constexpr Property<bool> kEnableForceDeviceState{"vendor.camera.debug.enable_force_device_state", false,
                                                 "force_device_state holds; read when the process starts"};
constexpr Property<int32_t> kForceDeviceState{
    "vendor.camera.debug.force_device_state", -1,
    "how the device is folded, as the framework's device state from 0 to 7, in place of what it says; -1: as it says"};

void InstallLogger() {
  using namespace android::base;
  SetDefaultTag("Rezaz");
  SetLogger([logd = LogdLogger(SYSTEM)](LogId id, LogSeverity severity, const char* tag, const char* file,
                                        unsigned int line, const char* message) {
    const std::string text = file != nullptr ? StrCat(file, ":", line, ": ", message) : message;
    logd(id, severity, tag, file, line, text.c_str());
  });
}

bool IsUserBuild() {
  char build_type[PROPERTY_VALUE_MAX];
  CHECK(property_get(kBuildTypeKey, build_type, nullptr)) << "Failed to read build type";
  return std::string_view(build_type) == "user";
}

zch::CameraDeviceStatus ConvertDeviceStatusToZch(rezaz_api::CameraDeviceStatus status) {
  return status == rezaz_api::CameraDeviceStatus::kPresent ? zch::CameraDeviceStatus::kPresent
                                                           : zch::CameraDeviceStatus::kNotPresent;
}

}  // namespace

std::unique_ptr<CameraProviderHwlImpl> CameraProviderHwlImpl::Create(const ManagerFactory& make_manager) {
  std::unique_ptr<CameraProviderHwlImpl> provider;
  ReportCameraStage(/*camera_id=*/0, camera_quor::CameraStage::kCreateProvider, [&] {
    provider = StartUp(make_manager);
    return provider != nullptr ? OK : -ENODEV;
  });
  return provider;
}

std::unique_ptr<CameraProviderHwlImpl> CameraProviderHwlImpl::StartUp(const ManagerFactory& make_manager) {
  PerfTrace trace(0, "CameraProviderHwlImpl::Create");
  std::signal(SIGPIPE, SIG_IGN);  // a reader of state dumps may close its pipe at any time
  InstallLogger();
  if (const Status status = ReadChipRevisionFromHardware(); !status.ok()) {
    LOG(ERROR) << "Error when reading device revision: " << status.message();
    LOG(ERROR) << "Camera HAL will be disabled.";
    return nullptr;
  }
  LOG(INFO) << "Running from main source";

  auto sections = rezaz_vendor_tags::GetVendorTagSections(/*with_debug_tags=*/!IsUserBuild());
  if (const status_t status = zch::VendorTagManager::GetInstance().AddTags(sections); status != OK) {
    LOG(ERROR) << "Error setting vendor tag callbacks: " << ErrorText(status) << "(" << status << ")";
    return nullptr;
  }
  auto manager = make_manager(android::base::GetProperty("ro.hardware", "default"));
  if (manager == nullptr) {
    LOG(ERROR) << "Creating CameraProviderManager failed!";
    return nullptr;
  }
  CameraPerfettoDataSource::Initialize();
  return std::unique_ptr<CameraProviderHwlImpl>(new CameraProviderHwlImpl(std::move(sections), std::move(manager)));
}

CameraProviderHwlImpl::CameraProviderHwlImpl(std::vector<zch::VendorTagSection> vendor_tag_sections,
                                             std::unique_ptr<CameraProviderManager> provider_manager)
    : vendor_tag_sections_(std::move(vendor_tag_sections)),
      concurrent_camera_id_sets_(provider_manager->GetConcurrentCameraIdSets()),
      force_device_state_enabled_(property_get_bool(kEnableForceDeviceState.name.data(), false)),
      provider_manager_(std::move(provider_manager)) {}

status_t CameraProviderHwlImpl::SetCallback(const zch::CameraProviderCallbacks& callbacks) {
  PerfTrace trace(0, "SetCallback");
  provider_callbacks_ = callbacks;
  const Status status = provider_manager_->SetObserver(this);
  return status.ok() ? OK : Refuse(-EINVAL, status.ToString());
}

status_t CameraProviderHwlImpl::TriggerDeferredCallbacks() {
  PerfTrace trace(0, "TriggerDeferredCallbacks");
  provider_manager_->TriggerDeferredCallbacks();
  return OK;
}

status_t CameraProviderHwlImpl::ChangeDeviceState(uint64_t device_state) {
  MutexLock lock(device_state_mutex_);
  provider_manager_->NotifyDeviceStateChange(device_state);
  if (device_state != device_state_)
    LOG(INFO) << "Device state change from " << device_state_ << " to " << device_state;
  device_state_ = device_state;
  return OK;
}

uint64_t CameraProviderHwlImpl::GetDeviceState() const {
  const int32_t forced = force_device_state_enabled_
                             ? property_get_int32(kForceDeviceState.name.data(), kForceDeviceState.default_value)
                             : kForceDeviceState.default_value;
  if (forced > kMaxDeviceState) {
    LOG(WARNING) << "Invalid force device state " << forced;
  } else if (forced != kForceDeviceState.default_value) {
    LOG(INFO) << "Force device state to " << forced;
    return static_cast<int64_t>(forced);
  }
  MutexLock lock(device_state_mutex_);
  return device_state_;
}

status_t CameraProviderHwlImpl::GetVendorTags(std::vector<zch::VendorTagSection>* vendor_tag_sections) {
  PerfTrace trace(0, "GetVendorTags");
  if (vendor_tag_sections == nullptr) return Refuse(-EINVAL, "vendor_tag_sections is nullptr!");
  vendor_tag_sections->insert(vendor_tag_sections->end(), vendor_tag_sections_.begin(), vendor_tag_sections_.end());
  return OK;
}

status_t CameraProviderHwlImpl::GetVisibleCameraIds(std::vector<uint32_t>* camera_ids) {
  PerfTrace trace(0, "GetVisibleCameraIds");
  if (camera_ids == nullptr) return Refuse(-EINVAL, "camera_ids is nullptr!");
  *camera_ids = provider_manager_->GetVisibleCameraIds();
  return OK;
}

bool CameraProviderHwlImpl::IsSetTorchModeSupported() {
  PerfTrace trace(0, "IsSetTorchModeSupported");
  return provider_manager_->IsSetTorchModeSupported();
}

status_t CameraProviderHwlImpl::GetConcurrentCameraIdSets(std::vector<std::set<uint32_t>>* camera_ids) {
  if (camera_ids == nullptr) return Refuse(-EINVAL, "camera_ids is nullptr!");
  *camera_ids = concurrent_camera_id_sets_;
  return OK;
}

status_t CameraProviderHwlImpl::CheckConcurrentStreamCombination(
    const std::vector<zch::CameraIdAndStreamConfiguration>& configs, bool* is_supported) {
  if (is_supported == nullptr || configs.size() < 2) return -EINVAL;
  std::set<uint32_t> cameras, physical_cameras;
  for (const auto& [camera_id, config] : configs) {
    cameras.insert(camera_id);
    for (const zch::Stream& stream : config.streams) {
      if (stream.is_physical_camera_stream) physical_cameras.insert(stream.physical_camera_id);
    }
  }
  const bool too_many = physical_cameras.size() > kMaxConcurrentPhysicalCameras;
  if (too_many) {
    LOG(ERROR) << "Support maximum " << kMaxConcurrentPhysicalCameras << " physical cameras in stream configuration";
  }
  *is_supported = !too_many && std::ranges::count(concurrent_camera_id_sets_, cameras) > 0;
  return OK;
}

status_t CameraProviderHwlImpl::CreateCameraDeviceHwl(uint32_t camera_id,
                                                      std::unique_ptr<zch::CameraDeviceHwl>* camera_device_hwl) {
  PerfTrace trace(0, "CreateCameraDeviceHwl");
  if (camera_device_hwl == nullptr) return Refuse(-EINVAL, "camera_device_hwl is nullptr!");
  if (std::ranges::count(provider_manager_->GetVisibleCameraIds(), camera_id) == 0) {
    LOG(ERROR) << "An unsupported camera id has been sent!, camera_id: " << camera_id;
    return -EINVAL;
  }
  *camera_device_hwl = CameraDeviceHwlImpl::Create(camera_id, provider_manager_->CreateCameraDeviceManager(camera_id),
                                                   provider_callbacks_, [this] { return GetDeviceState(); });
  if (*camera_device_hwl != nullptr) return OK;
  LOG(ERROR) << "CameraDeviceHwlImpl::Create() failed!, camera_id: " << camera_id;
  return -ENOSYS;
}

status_t CameraProviderHwlImpl::CreateBufferAllocatorHwl(
    std::unique_ptr<zch::CameraBufferAllocatorHwl>* /*allocator*/) {
  PerfTrace trace(0, "CreateBufferAllocatorHwl");
  return -ENOSYS;
}

status_t CameraProviderHwlImpl::DumpState(int fd) {
  PerfTrace trace(0, "DumpState");
  return DumpForReader(fd, [this](int file) { provider_manager_->DumpState(file); });
}

void CameraProviderHwlImpl::OnDeviceStatusChanged(uint32_t camera_id, rezaz_api::CameraDeviceStatus status) {
  LOG(INFO) << "camera id(" << camera_id << "), device status(" << EnumToValue(status) << ")";
  if (!provider_callbacks_.camera_status) {
    LOG(ERROR) << "OnDeviceStatusChanged: ZCH callback function is nullptr!";
    return;
  }
  provider_callbacks_.camera_status(camera_id, ConvertDeviceStatusToZch(status));
}

void CameraProviderHwlImpl::OnPhysicalDeviceStatusChanged(uint32_t logical_camera_id, uint32_t physical_camera_id,
                                                          rezaz_api::CameraDeviceStatus status) {
  if (!provider_callbacks_.physical_camera_status) {
    LOG(ERROR) << "OnPhysicalDeviceStatusChanged: ZCH callback function is nullptr!";
    return;
  }
  LOG(INFO) << "OnPhysicalDeviceStatusChanged: logical_camera_id: " << logical_camera_id
            << ", physical_camera_id: " << physical_camera_id << ", device_status: " << EnumToValue(status);
  provider_callbacks_.physical_camera_status(logical_camera_id, physical_camera_id, ConvertDeviceStatusToZch(status));
}

}  // namespace rezaz

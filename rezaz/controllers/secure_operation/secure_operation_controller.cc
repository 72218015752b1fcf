#include "rezaz/controllers/secure_operation/secure_operation_controller.h"

#include <array>
#include <iterator>
#include <span>
#include <string_view>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/controllers/secure_operation/trusty_session_device.h"

namespace rezaz {
namespace {

struct Subip {
  std::string_view name;
  uint32_t ip_code;  // by which the trusted application knows it
  bool per_camera = false;
};

// By IspSubipId.
constexpr Subip kSubips[] = {
    {"Unknown", 0},    {"csis", 1, true}, {"pdp", 2},
    {"ipp", 3},        {"z3aa", 4},       {"tnr", 5},
    {"mcsc", 6},       {"gdc", 7},        {"scsc", 9},
    {"vra", 10},       {"itp", 8},        {"itsc", 12},
    {"tnr_align", 13}, {"fe", 14, true},  {"mcfp", 15},
    {"rgbp", 16},      {"yuvp", 17},      {"btr", 18},
    {"zse", 19},       {"ispbe", 20},     {"ispbe_enrollment", 21},
};

constexpr uint64_t kRequestTag = 0x5EC100003E0EAC1C;
constexpr uint32_t kDefaultInstance = 1;
constexpr uint32_t kStateSecure = 1;
constexpr uint32_t kStateNonSecure = 2;

bool IsKnown(IspSubipId sub_ip) { return EnumToValue(sub_ip) < std::size(kSubips); }

}  // namespace

std::ostream& operator<<(std::ostream& out, SecureMode mode) {
  if (mode == SecureMode::kSecure) return out << "Secure";
  return mode == SecureMode::kNonSecure ? out << "NonSecure" : out;
}

std::ostream& operator<<(std::ostream& out, IspSubipId sub_ip) {
  return out << kSubips[IsKnown(sub_ip) ? EnumToValue(sub_ip) : 0].name;
}

SecureSession& SecureSession::operator=(SecureSession&& other) noexcept {
  if (this == &other) return *this;
  // A block that the new session keeps secure must not be switched back.
  const bool same_block = controller_ == other.controller_ && sub_ip_ == other.sub_ip_ && camera_ == other.camera_;
  if (controller_ != nullptr && !same_block) controller_->EndSecureSession(sub_ip_, camera_);
  controller_ = std::exchange(other.controller_, nullptr);
  sub_ip_ = other.sub_ip_;
  camera_ = other.camera_;
  return *this;
}

SecureSession::~SecureSession() {
  if (controller_ != nullptr) controller_->EndSecureSession(sub_ip_, camera_);
}

StatusOr<SecureSession> SecureOperationController::RequestSecureSession(SecureMode mode, IspSubipId sub_ip,
                                                                        std::optional<CameraId> camera) {
  RETURN_IF_ERROR(SetSecureMode(sub_ip, camera, mode)) << "Failed to Flip " << sub_ip << " to " << mode;
  LOG(INFO) << "SecureOperationController: Requested secure session for " << sub_ip;
  return SecureSession(this, sub_ip, camera);
}

void SecureOperationController::EndSecureSession(IspSubipId sub_ip, const std::optional<CameraId>& camera) {
  if (const Status status = SetSecureMode(sub_ip, camera, SecureMode::kNonSecure); status.ok()) {
    LOG(INFO) << "SecureOperationController: End secure session for " << sub_ip;
  } else {
    LOG(WARNING) << "Failed to flip " << sub_ip << " due to " << status;
  }
}

StatusOr<uint32_t> SecureOperationController::FindInstance(IspSubipId sub_ip,
                                                           const std::optional<CameraId>& camera) const {
  if (!kSubips[EnumToValue(sub_ip)].per_camera) return kDefaultInstance;
  if (!camera.has_value()) return NotFoundErrorBuilder() << "Need a valid camera ID for " << sub_ip;
  const ModuleSpec& wanted = camera->GetModuleSpec();
  for (const Module& module : modules_) {
    if (module.module_spec.position == wanted.position && module.module_spec.lens_type == wanted.lens_type) {
      return module.instance;
    }
  }
  return NotFoundErrorBuilder() << "Invalid camera ID " << CameraIdToString(*camera) << " for " << sub_ip;
}

Status SecureOperationController::SetSecureMode(IspSubipId sub_ip, const std::optional<CameraId>& camera,
                                                SecureMode mode) {
  if (!IsKnown(sub_ip)) LOG(FATAL) << "Unknown IspSubipId: " << EnumToValue(sub_ip);
  if (mode != SecureMode::kSecure && mode != SecureMode::kNonSecure) {
    return InvalidArgumentErrorBuilder() << "Unknown secure mode: " << EnumToValue(mode);
  }
  ASSIGN_OR_RETURN(const uint32_t instance, FindInstance(sub_ip, camera));

  MutexLock lock(mutex_);
  if (const auto known = confirmed_modes_.find({sub_ip, instance});
      known != confirmed_modes_.end() && known->second == mode) {
    LOG(INFO) << sub_ip << " is already in " << mode;  // usual for a block with several contexts
    return OkStatus();
  }
  TrustySessionDevice device;
  RETURN_IF_ERROR(device.Connect()) << "Failed to connect to Trusty App session";
  const std::array<uint32_t, 5> request = {static_cast<uint32_t>(kRequestTag), static_cast<uint32_t>(kRequestTag >> 32),
                                           kSubips[EnumToValue(sub_ip)].ip_code, instance,
                                           mode == SecureMode::kSecure ? kStateSecure : kStateNonSecure};
  ASSIGN_OR_RETURN(const int32_t response, device.SendRequest(std::as_bytes(std::span(request))),
                   "Failed to send requests to Trusty App");
  if (response != 0) {
    return InternalErrorBuilder() << "Failed in Trusty App. Sub-IP: " << sub_ip << "Error code: " << response;
  }
  confirmed_modes_[{sub_ip, instance}] = mode;
  return OkStatus();
}

}  // namespace rezaz

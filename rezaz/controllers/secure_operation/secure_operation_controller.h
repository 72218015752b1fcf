// Switches blocks of the image processor into secure operation and back, for drivers that serve a protected stream.
//
//   ASSIGN_OR_RETURN(context->secure_session, secure->RequestSecureSession(SecureMode::kSecure, IspSubipId::kItp,
//   camera));
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <ostream>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class SecureOperationController;

enum class SecureMode : uint32_t { kNonSecure = 0, kSecure = 1 };

enum class IspSubipId : uint32_t {
  kUnknown = 0,
  kCsis = 1,  // one for each camera
  kPdp = 2,
  kIpp = 3,
  kZ3aa = 4,
  kTnr = 5,
  kMcsc = 6,
  kGdc = 7,
  kScsc = 8,
  kVra = 9,
  kItp = 10,
  kItsc = 11,
  kTnrAlign = 12,
  kFe = 13,  // one for each camera
  kMcfp = 14,
  kRgbp = 15,
  kYuvp = 16,
  kBtr = 17,
  kZse = 18,
  kIspbe = 19,
  kIspbeEnrollment = 20,
};

std::ostream& operator<<(std::ostream& out, SecureMode mode);    // "Secure", "NonSecure"
std::ostream& operator<<(std::ostream& out, IspSubipId sub_ip);  // "csis"

// Keeps a block secure until it is destroyed or replaced. Sessions are not counted: of two for the same block, the one
// that ends first switches it back. Must not outlive the controller.
class SecureSession {
 public:
  SecureSession() = default;  // none
  SecureSession(SecureOperationController* controller, IspSubipId sub_ip, std::optional<CameraId> camera)
      : controller_(controller), sub_ip_(sub_ip), camera_(camera) {}
  SecureSession(SecureSession&& other) noexcept { *this = std::move(other); }
  SecureSession& operator=(SecureSession&& other) noexcept;
  ~SecureSession();

  explicit operator bool() const { return controller_ != nullptr; }

 private:
  SecureOperationController* controller_ = nullptr;
  IspSubipId sub_ip_ = IspSubipId::kUnknown;
  std::optional<CameraId> camera_;
};

// The only part of the library that talks to the trusted application. Thread-safe; switches run one at a time.
class SecureOperationController : public Controller {
 public:
  struct Module {
    ModuleSpec module_spec;
    uint32_t instance = 0;  // of its receiver
  };

  explicit SecureOperationController(std::vector<Module> modules) : modules_(std::move(modules)) {}

  std::string GetName() const override { return "secure-operation-controller"; }

  // NotFound when a block of which each camera has its own is asked for without a known camera; Internal when the
  // trusted application cannot be reached or refuses.
  StatusOr<SecureSession> RequestSecureSession(SecureMode mode, IspSubipId sub_ip, std::optional<CameraId> camera);

  // For SecureSession. A failure is logged.
  void EndSecureSession(IspSubipId sub_ip, const std::optional<CameraId>& camera);

 private:
  Status SetSecureMode(IspSubipId sub_ip, const std::optional<CameraId>& camera, SecureMode mode);
  StatusOr<uint32_t> FindInstance(IspSubipId sub_ip, const std::optional<CameraId>& camera) const;

  const std::vector<Module> modules_;

  Mutex mutex_;  // held for a whole exchange
  std::map<std::pair<IspSubipId, uint32_t>, SecureMode> confirmed_modes_ ABSL_GUARDED_BY(mutex_);  // by block, instance
};

}  // namespace rezaz

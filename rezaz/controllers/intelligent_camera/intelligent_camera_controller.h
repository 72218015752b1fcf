// Tells the sessions of the intelligent-camera service what the one camera that runs sees: faces, subjects, and a small
// auxiliary record. A product that has such a source registers one.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// The values of these enumerations are those of the service's interface.
enum class IntelligentDataType : int32_t {
  kUnknown = 0,
  kFace = 1,
  kSubject = 2,
  kSceneInfo = 3,
  kSaliency = 4,
  kAuxiliary = 5,
};
enum class DeliveryStrategy : int8_t { kUnknown = 0, kPull = 1, kPeriodic = 2, kOnEvent = 3 };
enum class IntelligentEventType : int32_t { kUnknown = 0, kEvent = 1 };
enum class IntelligentCameraError : int32_t {
  kNoActiveCamera = 1,
  kMultipleActiveSessions = 2,
  kSessionNotFound = 3,
  kCallbackAlreadyRegistered = 4,
  kMaxSessionsReached = 5,
  kSessionNotSupported = 6,
  kDataSourceUnavailable = 7,
  kPermissionDenied = 8,
  kInternal = 9,
};

struct IntelligentCameraSessionParams {
  std::vector<IntelligentDataType> data_types;
  DeliveryStrategy delivery_strategy = DeliveryStrategy::kUnknown;
  int32_t fps = 0;  // of periodic deliveries
  std::vector<IntelligentEventType> event_types;
};

// The meaning of the members without a speaking name is between the controller and the service's clients.
struct IntelligentCameraData {
  struct Face {
    int32_t id = 0;
    std::array<float, 4> box{};
    float score = 0;
    int8_t kind = 0;
    std::array<float, 3> extra{};
  };
  struct Subject {
    int32_t id = 0;
    int32_t kind = 0;
    int32_t attribute = 0;
    std::vector<int32_t> member_ids;
    std::vector<std::array<int32_t, 5>> regions;
    float score = 0;
  };
  struct Auxiliary {
    int8_t a0 = 0;
    int8_t a1 = 0;
    int8_t a2 = 0;
    int32_t a3 = 0;
    float a4 = 1;
  };

  int64_t sequence = 0;
  double time = 0;
  std::vector<Face> faces;
  int32_t subject_count = 0;
  std::vector<Subject> subjects;
  Auxiliary auxiliary;
  int8_t flags = 0;
};

// A session of the service, as the controller sees it. Called without a lock of the controller, since clients may call
// back.
class IntelligentCameraListener {
 public:
  virtual ~IntelligentCameraListener() = default;
  virtual void OnCameraData(const IntelligentCameraData& data) = 0;
  virtual void OnError(IntelligentCameraError error) = 0;  // the last call
};

// Thread-safe.
class IntelligentCameraController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kIntelligentCamera;

  virtual int32_t GetActiveCameraSessionCount() = 0;

  // Its number; 0 when it is refused.
  virtual int64_t CreateSession(const IntelligentCameraSessionParams& params,
                                std::weak_ptr<IntelligentCameraListener> listener) = 0;
  virtual Status EndSession(int64_t session_id) = 0;
};

}  // namespace rezaz

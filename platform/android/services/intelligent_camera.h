// What the running camera sees (faces, subjects), which the camera process serves to other processes under
// IIntelligentCameraHal::descriptor + "/default".
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/android/binder.h"

namespace aidl::com::vorivu::android::rezaz::intelligentcamerahal {

enum class DataType : int32_t { kUnknown, kFace, kSubject, kSceneInfo, kSaliency, kAuxiliary };
enum class DeliveryStrategy : int8_t { kUnknown, kPull, kPeriodic, kOnEvent };
enum class EventType : int32_t { kUnknown, kEvent };
enum class ErrorCode : int32_t {
  NO_ACTIVE_CAMERA = 1,
  MULTIPLE_ACTIVE_SESSIONS,
  SESSION_NOT_FOUND,
  CALLBACK_ALREADY_REGISTERED,
  MAX_SESSIONS_REACHED,
  SESSION_NOT_SUPPORTED,
  DATA_SOURCE_UNAVAILABLE,
  PERMISSION_DENIED,
  INTERNAL,
};

struct SessionParams {
  std::vector<DataType> dataTypes;
  DeliveryStrategy deliveryStrategy{};
  int32_t fps = 0;
  std::optional<std::vector<EventType>> eventTypes;
};

struct Face {
  int32_t id = 0;
  float box0 = 0;
  float box1 = 0;
  float box2 = 0;
  float box3 = 0;
  float score = 0;
  int8_t kind = 0;
  float extra0 = 0;
  float extra1 = 0;
  float extra2 = 0;
  bool valid = false;
};

struct FaceInfo {
  std::optional<std::vector<std::optional<Face>>> faces;
};

struct SubjectRegion {
  int32_t r0 = 0;
  int32_t r1 = 0;
  int32_t r2 = 0;
  int32_t r3 = 0;
  int32_t r4 = 0;
};

struct Subject {
  int32_t id = 0;
  int32_t kind = 0;
  int32_t attribute = 0;
  std::optional<std::vector<int32_t>> memberIds;
  std::optional<std::vector<std::optional<SubjectRegion>>> regions;
  float score = 0;
};

struct SubjectInfo {
  int32_t count = 0;
  std::optional<std::vector<std::optional<Subject>>> subjects;
};

struct AuxiliaryInfo {
  int8_t a0 = 0;
  int8_t a1 = 0;
  int8_t a2 = 0;
  int32_t a3 = 0;
  float a4 = 0;
};

struct CameraData {
  int64_t sequence = 0;
  double time = 0;
  std::optional<FaceInfo> faceInfo;
  std::optional<SubjectInfo> subjectInfo;
  std::optional<AuxiliaryInfo> auxiliaryInfo;
  int8_t flags = 0;
};

class IIntelligentCameraCallback : public ndk::Interface<IIntelligentCameraCallback> {
 public:
  static constexpr char descriptor[] = "com.vorivu.android.rezaz.intelligentcamerahal.IIntelligentCameraCallback";

  virtual ndk::ScopedAStatus onCameraData(const std::vector<CameraData>& data) = 0;
  virtual ndk::ScopedAStatus onError(ErrorCode code, const std::string& message) = 0;
};

class IIntelligentCameraHal : public ndk::Interface<IIntelligentCameraHal> {
 public:
  static constexpr char descriptor[] = "com.vorivu.android.rezaz.intelligentcamerahal.IIntelligentCameraHal";

  virtual ndk::ScopedAStatus createSession(const SessionParams& params,
                                           const std::shared_ptr<IIntelligentCameraCallback>& callback) = 0;
  virtual ndk::ScopedAStatus endSession(const std::shared_ptr<IIntelligentCameraCallback>& callback) = 0;
};

using BnIntelligentCameraCallback = IIntelligentCameraCallback;
using BnIntelligentCameraHal = IIntelligentCameraHal;

}  // namespace aidl::com::vorivu::android::rezaz::intelligentcamerahal

#include "rezaz/services/intelligent_camera_coordinator/intelligent_camera_coordinator_session.h"

#include <algorithm>
#include <iterator>
#include <type_traits>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

namespace hal = aidl::com::vorivu::android::rezaz::intelligentcamerahal;
using Data = IntelligentCameraData;

// By the number of the error.
constexpr const char* kErrorTexts[] = {"Unknown error",
                                       "No active camera",
                                       "Multiple active sessions",
                                       "Session not found",
                                       "Callback already registered",
                                       "Max sessions reached",
                                       "Session not supported",
                                       "Data source unavailable",
                                       "Permission denied",
                                       "Internal error"};

std::optional<hal::Face> ToFace(const Data::Face& face) {
  const auto& [id, box, score, kind, extra] = face;
  return hal::Face{id, box[0], box[1], box[2], box[3], score, kind, extra[0], extra[1], extra[2], /*valid=*/true};
}

// Lists of the interface may be absent, and so may each of their entries.
template <typename Converted>
auto ToList(const auto& items, Converted convert) {
  std::vector<std::invoke_result_t<Converted, decltype(items[0])>> list;
  std::ranges::transform(items, std::back_inserter(list), convert);
  return list;
}

std::optional<hal::SubjectRegion> ToRegion(const std::array<int32_t, 5>& region) {
  return hal::SubjectRegion{region[0], region[1], region[2], region[3], region[4]};
}

std::optional<hal::Subject> ToSubject(const Data::Subject& subject) {
  return hal::Subject{.id = subject.id,
                      .kind = subject.kind,
                      .attribute = subject.attribute,
                      .memberIds = subject.member_ids,
                      .regions = ToList(subject.regions, ToRegion),
                      .score = subject.score};
}

void LogFailure(const ndk::ScopedAStatus& status, const char* failure) {
  if (!status.isOk()) LOG_EVERY_N_SEC(ERROR, 5) << failure << ": " << status.getDescription();
}

bool Wants(const IntelligentCameraSessionParams& params, IntelligentDataType type) {
  return std::ranges::count(params.data_types, type) > 0;
}

}  // namespace

StatusOr<std::shared_ptr<IntelligentCameraCoordinatorSession>> IntelligentCameraCoordinatorSession::Create(
    const IntelligentCameraSessionParams& params, std::shared_ptr<IntelligentCameraController> controller,
    std::shared_ptr<Callback> callback, std::function<void()> end_callback) {
  const std::shared_ptr<IntelligentCameraCoordinatorSession> session(new IntelligentCameraCoordinatorSession(
      params, std::move(controller), std::move(callback), std::move(end_callback)));
  session->session_id_ = session->controller_->CreateSession(params, session);
  if (session->session_id_ == 0) return InternalError("Failed to create session in IntelligentCameraController");
  return session;
}

IntelligentCameraCoordinatorSession::IntelligentCameraCoordinatorSession(
    const IntelligentCameraSessionParams& params, std::shared_ptr<IntelligentCameraController> controller,
    std::shared_ptr<Callback> callback, std::function<void()> end_callback)
    : controller_(std::move(controller)),
      callback_(std::move(callback)),
      wants_faces_(Wants(params, IntelligentDataType::kFace)),
      wants_subjects_(Wants(params, IntelligentDataType::kSubject)),
      wants_auxiliary_(Wants(params, IntelligentDataType::kAuxiliary)),
      delivery_period_(params.fps >= 1 ? Microseconds(1'000'000 / params.fps) : ZeroDuration()),
      end_callback_(std::move(end_callback)) {}

IntelligentCameraCoordinatorSession::~IntelligentCameraCoordinatorSession() {
  if (session_id_ == 0) return;
  if (const Status status = controller_->EndSession(session_id_); !status.ok()) {
    LOG(ERROR) << "Failed to end session in IntelligentCameraController: " << status;
  }
}

hal::CameraData IntelligentCameraCoordinatorSession::Select(const Data& data) const {
  hal::CameraData selected = {.sequence = data.sequence, .time = data.time, .flags = data.flags};
  if (wants_faces_ && !data.faces.empty()) selected.faceInfo = {.faces = ToList(data.faces, ToFace)};
  if (wants_subjects_ && (!data.subjects.empty() || data.subject_count >= 1)) {
    selected.subjectInfo = {.count = data.subject_count, .subjects = ToList(data.subjects, ToSubject)};
  }
  const auto& [a0, a1, a2, a3, a4] = wants_auxiliary_ ? data.auxiliary : Data::Auxiliary();
  selected.auxiliaryInfo = {a0, a1, a2, a3, a4};
  return selected;
}

void IntelligentCameraCoordinatorSession::OnCameraData(const Data& data) {
  if (!client_->Check().ok()) return End();
  CameraData selected = Select(data);
  std::vector<CameraData> batch;
  {
    const MutexLock lock(mutex_);
    pending_.push_back(std::move(selected));
    const int64_t now_ns = GetCurrentBootTimeNanos();
    if (Nanoseconds(now_ns - last_delivery_ns_) < delivery_period_ || is_busy_->exchange(true)) return;
    last_delivery_ns_ = now_ns;
    batch.reserve(pending_.size());
    batch.swap(pending_);
  }
  auto send = [process = client_, client = callback_, batch = std::move(batch), is_busy = is_busy_] {
    LogFailure(client->onCameraData(batch), "Failed to send camera data response");
    *is_busy = false;
    return OkStatus();
  };
  client_->Tell(std::move(send), /*patience=*/ZeroDuration(), Peer::kLimit).IgnoreError();
}

void IntelligentCameraCoordinatorSession::End() {
  std::function<void()> end_callback;
  {
    const MutexLock lock(mutex_);
    end_callback.swap(end_callback_);
  }
  if (end_callback) end_callback();
}

void IntelligentCameraCoordinatorSession::OnError(IntelligentCameraError error) {
  std::vector<CameraData> batch;
  {
    const MutexLock lock(mutex_);
    batch.swap(pending_);
  }
  const int32_t number = EnumToValue(error);
  const bool known = number > 0 && number < std::ssize(kErrorTexts);
  const hal::ErrorCode code = known ? static_cast<hal::ErrorCode>(number) : hal::ErrorCode::INTERNAL;
  const auto send = [client = callback_, batch = std::move(batch), code, text = kErrorTexts[known ? number : 0]] {
    if (!batch.empty()) LogFailure(client->onCameraData(batch), "Failed to send remaining camera data response");
    LogFailure(client->onError(code, text), "Failed to send onError callback");
    return OkStatus();
  };
  client_->Ask(send).IgnoreError();
  End();
}

}  // namespace rezaz

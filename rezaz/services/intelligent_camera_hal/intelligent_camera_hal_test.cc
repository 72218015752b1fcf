#include "rezaz/services/intelligent_camera_hal/intelligent_camera_hal.h"

#include <future>
#include <random>

#include "platform/android/properties.h"
#include "platform/android/services/simulated_services.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/services/intelligent_camera_hal/intelligent_camera_hal_manager_impl.h"

namespace rezaz {
namespace {

namespace hal = aidl::com::vorivu::android::rezaz::intelligentcamerahal;
using hal::DataType;
using hal::ErrorCode;
using ndk::ScopedAStatus;
using ndk::SharedRefBase;
using ::testing::SizeIs;

// Sends what the test tells it to.
class TestSource : public IntelligentCameraController {
 public:
  std::string GetName() const override { return "TestSource"; }
  int32_t GetActiveCameraSessionCount() override { return active_cameras; }
  int64_t CreateSession(const IntelligentCameraSessionParams&,
                        std::weak_ptr<IntelligentCameraListener> listener) override {
    const MutexLock lock(mutex_);
    if (refuses) return 0;
    listeners_[++last_id_] = std::move(listener);
    return last_id_;
  }
  Status EndSession(int64_t session_id) override {
    const MutexLock lock(mutex_);
    return listeners_.erase(session_id) == 1 ? OkStatus() : NotFoundError("no such session");
  }

  void ForEach(auto call) {
    std::vector<std::weak_ptr<IntelligentCameraListener>> listeners;
    {
      const MutexLock lock(mutex_);
      for (const auto& [id, listener] : listeners_) listeners.push_back(listener);
    }
    for (const auto& weak : listeners) {
      if (const auto listener = weak.lock()) call(*listener);
    }
  }
  size_t session_count() {
    const MutexLock lock(mutex_);
    return listeners_.size();
  }

  int32_t active_cameras = 1;
  bool refuses = false;

 private:
  Mutex mutex_;
  int64_t last_id_ = 0;
  std::map<int64_t, std::weak_ptr<IntelligentCameraListener>> listeners_;
};

struct Client : hal::BnIntelligentCameraCallback {
  ScopedAStatus onCameraData(const std::vector<hal::CameraData>& data) override {
    batches.push_back(data);
    if (on_data) on_data();
    const MutexLock lock(mutex);
    ++handled;
    changed.SignalAll();
    return ScopedAStatus::ok();
  }
  ScopedAStatus onError(ErrorCode code, const std::string& message) override {
    errors.emplace_back(code, message);
    if (on_error) on_error();
    return ScopedAStatus::ok();
  }
  // Batches come on a thread of the service's.
  void AwaitBatches(size_t count) {
    const MutexLock lock(mutex);
    while (handled < count) changed.Wait(mutex);
  }
  size_t handled_batches() {
    const MutexLock lock(mutex);
    return handled;
  }

  std::function<void()> on_data;
  std::function<void()> on_error;
  std::vector<std::vector<hal::CameraData>> batches;
  std::vector<std::pair<ErrorCode, std::string>> errors;
  Mutex mutex;
  CondVar changed;
  size_t handled ABSL_GUARDED_BY(mutex) = 0;
};

class IntelligentCameraHalTest : public testing::Test {
 protected:
  IntelligentCameraHalTest() {
    platform::ResetServices();
    platform::DeclareService(kInstance);
    device_->AddController<IntelligentCameraController>(source_);
    EXPECT_OK(IntelligentCameraHalManagerImpl().Start(device_));
    service_ = hal::IIntelligentCameraHal::fromBinder(ndk::SpAIBinder(AServiceManager_checkService(kInstance.c_str())));
  }
  ~IntelligentCameraHalTest() override {
    service_.reset();
    platform::RemoveService(kInstance);
    EXPECT_EQ(source_->session_count(), 0);
  }

  static hal::SessionParams OnEvent(std::vector<DataType> types) {
    return {.dataTypes = std::move(types), .deliveryStrategy = hal::DeliveryStrategy::kOnEvent};
  }

  ErrorCode Create(const std::shared_ptr<Client>& client, const hal::SessionParams& params = OnEvent({})) {
    return static_cast<ErrorCode>(service_->createSession(params, client).getServiceSpecificError());
  }
  ErrorCode End(const std::shared_ptr<Client>& client) {
    return static_cast<ErrorCode>(service_->endSession(client).getServiceSpecificError());
  }

  static constexpr ErrorCode kOk{};
  const std::string kInstance = std::string(hal::IIntelligentCameraHal::descriptor) + "/default";
  const std::shared_ptr<TestSource> source_ = std::make_shared<TestSource>();
  const std::shared_ptr<DeviceContext> device_ = std::make_shared<DeviceContext>();
  std::shared_ptr<hal::IIntelligentCameraHal> service_;
};

TEST_F(IntelligentCameraHalTest, OneActiveCameraServesAFewClientsWhoseSessionsOnlyTheirOwnersEnd) {
  const auto first = SharedRefBase::make<Client>();
  const auto second = SharedRefBase::make<Client>();
  const auto third = SharedRefBase::make<Client>();
  source_->active_cameras = 0;
  EXPECT_EQ(Create(nullptr), ErrorCode::NO_ACTIVE_CAMERA);
  source_->active_cameras = 2;
  EXPECT_EQ(Create(first), ErrorCode::MULTIPLE_ACTIVE_SESSIONS);
  source_->active_cameras = 1;
  EXPECT_EQ(service_->createSession({}, nullptr).getExceptionCode(), EX_NULL_POINTER);

  source_->refuses = true;
  EXPECT_EQ(Create(first), ErrorCode::INTERNAL);
  source_->refuses = false;
  EXPECT_EQ(Create(first), kOk);
  EXPECT_EQ(Create(first), ErrorCode::CALLBACK_ALREADY_REGISTERED);
  EXPECT_EQ(Create(second), kOk);
  EXPECT_EQ(Create(third), ErrorCode::MAX_SESSIONS_REACHED);
  {
    const platform::ScopedCallingUid stranger(12345);
    EXPECT_EQ(End(first), ErrorCode::PERMISSION_DENIED);
  }
  EXPECT_EQ(End(nullptr), ErrorCode::INTERNAL);
  EXPECT_EQ(End(first), kOk);
  EXPECT_EQ(End(first), ErrorCode::SESSION_NOT_FOUND);
  platform::KillBinder(second->asBinder().get());
  EXPECT_EQ(source_->session_count(), 0);
}

TEST_F(IntelligentCameraHalTest, RefusesWhatNoSessionOffers) {
  const auto client = SharedRefBase::make<Client>();
  const auto periodic = [](int32_t fps) {
    return hal::SessionParams{.deliveryStrategy = hal::DeliveryStrategy::kPeriodic, .fps = fps};
  };
  auto unknown_event = OnEvent({DataType::kFace});
  unknown_event.eventTypes = {hal::EventType::kEvent, static_cast<hal::EventType>(-1)};
  for (const hal::SessionParams& params :
       {hal::SessionParams{}, hal::SessionParams{.deliveryStrategy = hal::DeliveryStrategy::kPull},
        hal::SessionParams{.deliveryStrategy = static_cast<hal::DeliveryStrategy>(-126)}, periodic(0), periodic(31),
        OnEvent({DataType::kFace, DataType::kSaliency}), OnEvent({static_cast<DataType>(6)}),
        OnEvent({static_cast<DataType>(INT32_MIN)}), unknown_event}) {
    EXPECT_EQ(Create(client, params), ErrorCode::SESSION_NOT_SUPPORTED);
  }
  EXPECT_EQ(Create(client, periodic(30)), kOk);
  EXPECT_EQ(End(client), kOk);
}

TEST_F(IntelligentCameraHalTest, DeliversWhatWasAskedForAndTheRestWithAnError) {
  const IntelligentCameraData data = {.sequence = 7,
                                      .faces = {{.id = 1, .box = {1, 2, 3, 4}, .score = 0.5}},
                                      .subject_count = 1,
                                      .subjects = {{.id = 3, .member_ids = {1}, .regions = {{1, 2, 3, 4, 5}}}},
                                      .auxiliary = {.a3 = 9}};
  const auto faces = SharedRefBase::make<Client>();
  const auto slow = SharedRefBase::make<Client>();
  EXPECT_EQ(Create(faces, OnEvent({DataType::kFace})), kOk);
  EXPECT_EQ(Create(slow, {.dataTypes = {DataType::kSubject, DataType::kAuxiliary},
                          .deliveryStrategy = hal::DeliveryStrategy::kPeriodic,
                          .fps = 1}),
            kOk);
  for (int i = 0; i < 2; ++i) source_->ForEach([&](auto& listener) { listener.OnCameraData(data); });
  source_->ForEach([](auto& listener) { listener.OnError(IntelligentCameraError::kMultipleActiveSessions); });
  ASSERT_THAT(faces->batches, SizeIs(2));
  ASSERT_THAT(faces->batches[0], SizeIs(1));
  EXPECT_EQ(faces->batches[0][0].faceInfo->faces->at(0)->box3, 4);
  EXPECT_FALSE(faces->batches[0][0].subjectInfo);
  EXPECT_EQ(faces->batches[0][0].auxiliaryInfo->a3, 0);
  ASSERT_THAT(slow->batches, SizeIs(1));
  ASSERT_THAT(slow->batches[0], SizeIs(2));
  EXPECT_FALSE(slow->batches[0][0].faceInfo);
  EXPECT_EQ(slow->batches[0][0].subjectInfo->subjects->at(0)->regions->at(0)->r4, 5);
  EXPECT_EQ(slow->batches[0][1].auxiliaryInfo->a3, 9);
  EXPECT_THAT(slow->errors,
              testing::ElementsAre(testing::Pair(ErrorCode::MULTIPLE_ACTIVE_SESSIONS, "Multiple active sessions")));
  EXPECT_EQ(source_->session_count(), 0);
}

TEST_F(IntelligentCameraHalTest, AClientMayCallBackOrDieWhileItIsCalled) {
  const auto send = [&] { source_->ForEach([](auto& listener) { listener.OnCameraData({}); }); };
  const auto client = SharedRefBase::make<Client>();
  EXPECT_EQ(Create(client), kOk);
  client->on_data = [&] {
    EXPECT_EQ(Create(client), ErrorCode::CALLBACK_ALREADY_REGISTERED);
    EXPECT_EQ(End(client), kOk);
    EXPECT_EQ(Create(client), kOk);
  };
  send();
  client->AwaitBatches(1);
  client->on_error = [&] {
    EXPECT_EQ(End(client), kOk);
    EXPECT_EQ(Create(client), kOk);
  };
  source_->ForEach([](auto& listener) { listener.OnError(IntelligentCameraError::kDataSourceUnavailable); });
  EXPECT_EQ(source_->session_count(), 1) << "the new session ended with the old one";
  client->on_data = [&] { platform::KillBinder(client->asBinder().get()); };
  send();
  client->AwaitBatches(2);
  EXPECT_FALSE(service_->createSession(OnEvent({}), client).isOk());  // its last call, which it did not survive
  EXPECT_EQ(source_->session_count(), 0);

  for (int round = 0; round < 1000; ++round) {
    const auto short_lived = SharedRefBase::make<Client>();
    EXPECT_EQ(Create(short_lived), kOk);
    if (round % 2 == 0) {
      EXPECT_EQ(End(short_lived), kOk);
    } else {
      platform::KillBinder(short_lived->asBinder().get());
    }
  }
}

TEST_F(IntelligentCameraHalTest, ASlowClientDelaysNobodyAndOneThatDoesNotReturnLosesItsSession) {
  const auto slow = SharedRefBase::make<Client>();
  const auto client = SharedRefBase::make<Client>();
  std::promise<void> answers[2];
  slow->on_data = [&] { answers[slow->batches.size() - 1].get_future().wait(); };
  EXPECT_EQ(Create(slow), kOk);
  EXPECT_EQ(Create(client), kOk);
  const auto send = [&] {
    source_->ForEach([](auto& listener) { listener.OnCameraData({}); });
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  };
  while (client->handled_batches() < 3) send();
  EXPECT_EQ(source_->session_count(), 2);
  answers[0].set_value();
  while (source_->session_count() == 2) send();
  EXPECT_EQ(End(slow), ErrorCode::SESSION_NOT_FOUND);
  EXPECT_EQ(End(client), kOk);
  answers[1].set_value();
  slow->AwaitBatches(2);
  EXPECT_GE(slow->batches[1].size(), 2) << "what came meanwhile comes at once";
}

// It may hold a lock that its callback needs.
TEST_F(IntelligentCameraHalTest, AClientThatEndsItsSessionDoesNotWaitForItsCallback) {
  const auto client = SharedRefBase::make<Client>();
  std::promise<void> called;
  std::promise<void> answer;
  client->on_data = [&] {
    called.set_value();
    answer.get_future().wait();
  };
  EXPECT_EQ(Create(client), kOk);
  source_->ForEach([](auto& listener) { listener.OnCameraData({}); });
  called.get_future().wait();
  const int64_t start_ns = GetCurrentBootTimeNanos();
  EXPECT_EQ(End(client), kOk);
  EXPECT_LT(Nanoseconds(GetCurrentBootTimeNanos() - start_ns), Peer::kLimit);
  answer.set_value();
  client->AwaitBatches(1);
}

TEST_F(IntelligentCameraHalTest, SurvivesRandomCalls) {
  std::mt19937 random(1);
  const auto any = [&] { return static_cast<int32_t>(random() % 4 == 0 ? random() : random() % 8); };
  std::vector<std::shared_ptr<Client>> clients(4);
  for (int i = 1; i < 4; ++i) clients[i] = SharedRefBase::make<Client>();
  for (int round = 0; round < 20'000; ++round) {
    hal::SessionParams params = {.deliveryStrategy = static_cast<hal::DeliveryStrategy>(any()), .fps = any()};
    for (int i = random() % 3; i > 0; --i) params.dataTypes.push_back(static_cast<DataType>(any()));
    if (random() % 2 == 0) params.eventTypes = {static_cast<hal::EventType>(any())};
    const auto& client = clients[random() % 4];
    switch (random() % 4) {
      case 0: service_->createSession(params, client); break;
      case 1: service_->endSession(client); break;
      case 2: source_->ForEach([](auto& listener) { listener.OnCameraData({.subject_count = 1}); }); break;
      case 3: source_->ForEach([&](auto& listener) { listener.OnError(IntelligentCameraError(any())); }); break;
    }
    EXPECT_LE(source_->session_count(), 2);
  }
  for (const auto& client : clients) service_->endSession(client);
}

}  // namespace
}  // namespace rezaz

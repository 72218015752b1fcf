/*
 * Checks the registry, the replacement flags and the order of session notices against a made-up
 * phone with four cameras. The fixture registers the phone as the model data, and fake controllers
 * write the notices they get to a shared journal, from which the tests read order and camera.
 * Where timing matters, a hook holds one event back until another has happened on a different
 * thread. Add the controllers and set the hook before notifying, since neither the registry nor
 * the hook is guarded by a lock.
 */
#include "rezaz/controllers/device_context.h"
#include "rezaz/api/thread/mutex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <string>
#include <vector>

#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"
#include "rezaz/controllers/device_context_calibration.h"
#include "rezaz/controllers/external_task/external_task_controller_impl.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"
#include "rezaz/controllers/simple_3a/simple_auto_exposure_controller.h"
#include "rezaz/controllers/simple_3a/simple_auto_focus_controller.h"
#include "rezaz/controllers/simple_3a/simple_auto_scene_detection_controller.h"
#include "rezaz/controllers/simple_3a/simple_auto_white_balance_controller.h"

namespace rezaz {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::Pair;
using testing::SizeIs;
using testing::UnorderedElementsAre;

// A logical rear camera, whose wide lens has a fixed focus, and a single front camera.
class Phone : public ModelSpecificDataControllerBase {
 public:
  Phone() {
    // These are the cameras that a session may open. The physical ones appear just as parts of the
    // logical one, and the session test expects wide to be refused.
    camera_ids_ = {logical, front};
    ValidateLogicalCameraMap({{logical, {normal, wide}}, {front, {}}});
  }
  bool ClosePhysicalCamerasInParallel() const override { return parallel; }
  StatusOr<const CameraCharacteristics*> GetCameraCharacteristics(const CameraId& camera) const override {
    // Lets a test make the power-down of one chosen camera fail. The other cameras keep their real
    // answer.
    if (camera == broken) return InternalError("broken");
    return ModelSpecificDataControllerBase::GetCameraCharacteristics(camera);
  }

  // The order of these four declarations sets the numbers seen in the events: logical 0, front 1,
  // normal 2, wide 3. Moving one changes the expected strings.
  const CameraId logical = Add({.lens_type = LensType::kMultiFov});
  const CameraId front = Add({.position = CameraPosition::kFront});
  const CameraId normal = Add({});
  const CameraId wide = Add({.lens_type = LensType::kWide});
  bool parallel = false;
  CameraId broken;

 private:
  CameraId Add(ModuleSpec module) {
    auto record = std::make_unique<CameraCharacteristics>();
    record->module_spec = module;
    record->lens_infos = {{.fixed_focus = module.lens_type == LensType::kWide}};
    // Made before the record enters the map, so the first camera gets 0. It is given the record's
    // raw address, which stays valid because moving the unique_ptr does not move the record.
    const CameraId camera(record.get(), characteristics_.size(), characteristics_.size());
    characteristics_.emplace(camera, std::move(record));
    return camera;
  }
};

// Gets "ae+0" for an opening of camera 0, "ae-0" for its close.
using Journal = std::function<void(const std::string& event)>;

std::string Event(std::string_view name, std::string_view sign, const CameraId& camera) {
  return StrCat(name, sign, camera.GetInternalId());
}

// Stands in for a controller under whatever identifier the test picks. It drops the device state,
// so its events carry just the name, the sign and the camera.
struct Observer : Controller, CaptureSessionObserver {
  Observer(std::string name, Journal journal) : name(std::move(name)), journal(std::move(journal)) {}
  std::string GetName() const override { return name; }
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t) override { journal(Event(name, "+", camera)); }
  void NotifyCaptureSessionClose(const CameraId& camera) override { journal(Event(name, "-", camera)); }
  std::string name;
  Journal journal;
};

// Replaces the session methods of a simple 3A controller with journal entries. The inherited
// constructors leave name and journal empty, and calling an empty journal throws, so both must be
// set before the first notice. An opening also records the device state: camera 0 with state 7
// gives "ae+0/7".
template <typename Simple>
struct Algorithm : Simple {
  using Simple::Simple;
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override {
    journal(StrCat(Event(name, "+", camera), "/", device_state));
  }
  void NotifyCaptureSessionClose(const CameraId& camera) override { journal(Event(name, "-", camera)); }
  std::string name;
  Journal journal;
};

class DeviceContextTest : public testing::Test {
 protected:
  DeviceContextTest() { context_.AddController<ModelSpecificDataController>(phone_); }

  void AddObserver(ControllerId id, std::string name, std::optional<CameraId> camera = std::nullopt) {
    // The braces choose the overload that takes a key, since the identifier comes from the caller
    // and not from a type. Do not look such an entry up by its typed interface: the unchecked cast
    // would yield a wrong pointer.
    context_.AddController({id, camera}, std::make_shared<Observer>(std::move(name), journal_));
  }

  template <typename Simple, typename... Args>
  void AddAlgorithm(std::string name, Args... args) {
    auto algorithm = std::make_shared<Algorithm<Simple>>(std::move(args)...);
    algorithm->name = std::move(name);
    algorithm->journal = journal_;
    context_.AddController<Simple>(algorithm);
  }

  void AddSessionControllers(bool with_scene_detection = true) {
    // One whole-device entry stands for the sensors of all cameras; the number in the event tells
    // which camera was meant.
    AddObserver(ControllerId::kSensor, "sensor");
    // Registered for normal alone, yet expected to hear of camera 0, the one that the session
    // opened.
    AddObserver(ControllerId::kOis, "ois", phone_->normal);
    AddObserver(ControllerId::kActuator, "lens");
    AddObserver(ControllerId::kMotionSensor, "motion");
    AddObserver(ControllerId::kMulticam, "multicam");
    AddObserver(ControllerId::kIntelligentCamera, "last");
    AddAlgorithm<SimpleAutoExposureController>("ae");
    AddAlgorithm<SimpleAutoFocusController>("af", std::make_unique<AfStateMachine>(),
                                            std::make_unique<SimpleCdafAlgorithm>());
    AddAlgorithm<SimpleAutoWhiteBalanceController>("awb");
    // Leaving this one out gives a test a required controller that is missing.
    if (with_scene_detection) AddAlgorithm<SimpleAutoSceneDetectionController>("asd");
  }

  void AddTaskPool() {
    context_.AddController<ExternalTaskController>(std::make_shared<ExternalTaskControllerImpl>(3));
  }

  // Holds back the event `later` until `earlier` has happened, which another thread must bring about.
  void Delay(std::string later, std::string earlier) {
    // The promise is shared because std::function needs a target that can be copied. Setting it or
    // taking its future a second time throws, so each of the two events may occur once for each
    // Delay.
    before_event_ = [later, earlier, done = std::make_shared<std::promise<void>>()](const std::string& event) {
      if (event == earlier) done->set_value();
      // If `earlier` cannot happen, say because both events come in the wrong order on one thread,
      // this gives up after 20 seconds and the test fails instead of hanging.
      if (event == later) EXPECT_EQ(done->get_future().wait_for(std::chrono::seconds(20)), std::future_status::ready);
    };
  }

  std::vector<std::string> TakeEvents() {
    MutexLock lock(mutex_);
    // Also empties the list, so a second notice in the same test is judged by its own events.
    return std::exchange(events_, {});
  }

  Mutex mutex_;
  std::vector<std::string> events_ ABSL_GUARDED_BY(mutex_);
  Journal before_event_;
  const Journal journal_ = [this](const std::string& event) {
    // Runs before the lock is taken, or a held-back event would keep the other threads from
    // recording theirs. Since `earlier` releases `later` before it is itself recorded, the two can
    // land in the list in either order.
    if (before_event_) before_event_(event);
    MutexLock lock(mutex_);
    events_.push_back(event);
  };
  const std::shared_ptr<Phone> phone_ = std::make_shared<Phone>();
  // Declared last and so destroyed first: the controllers hold copies of the journal, which points
  // back into this fixture.
  DeviceContext context_;
};

TEST_F(DeviceContextTest, CameraFallsBackToTheDeviceButNotTheOtherWayRound) {
  const auto own = std::make_shared<SimulatedCalibrationDataController>();
  context_.AddController<CalibrationDataController>(own, phone_->front);
  EXPECT_THAT(context_.GetController<CalibrationDataController>().status(),
              StatusIs(StatusCode::kNotFound, HasSubstr("Controller with ID: 14 not present in device_context")));
  EXPECT_THAT(context_.GetController<CalibrationDataController>(phone_->wide).status(),
              StatusIs(StatusCode::kNotFound, HasSubstr("by type and camera id(RearWide)")));

  const auto common = std::make_shared<SimulatedCalibrationDataController>();
  context_.AddController<CalibrationDataController>(common);
  // Front now has two entries to choose from and keeps its own; wide has just the common one.
  EXPECT_THAT(context_.GetController<CalibrationDataController>(phone_->front), IsOkAndHolds(own));
  EXPECT_THAT(context_.GetController<CalibrationDataController>(phone_->wide), IsOkAndHolds(common));
  // The death check runs in a child process, so the fatal duplicate does not end the test itself.
  EXPECT_DEATH(context_.AddController<CalibrationDataController>(common, phone_->front),
               "Duplicate controller SimulatedCalibrationDataController \\(camera: Front, ID: 14\\)");
}

TEST_F(DeviceContextTest, ListsASharedControllerOnceNamesItByKeyAndSkipsAnEmptyEntry) {
  const auto shared = std::make_shared<SimulatedCalibrationDataController>();
  for (const CameraId& camera : {phone_->front, phone_->wide}) {
    context_.AddController<CalibrationDataController>(shared, camera);
  }
  context_.AddController({ControllerId::kProxyCamera, std::nullopt}, nullptr);
  EXPECT_THAT(context_.GetAllControllers(), UnorderedElementsAre(phone_, shared));
  // Two controllers give three names: one for the phone and two for the shared one, under front
  // and under wide. The null entry adds none.
  EXPECT_THAT(context_.GetControllerNames(), SizeIs(3));
}

TEST_F(DeviceContextTest, ReplacementFlagsAreThoseOfThePhysicalCameras) {
  struct Replaced : SimulatedCalibrationDataController {
    bool IsServiceReplacementModule() const override { return true; }
  };
  context_.AddController<CalibrationDataController>(std::make_shared<Replaced>(), phone_->wide);
  context_.AddController<CalibrationDataController>(std::make_shared<Replaced>(), phone_->front);
  // Normal has no calibration at all, so its false comes from the fallback in IsReplacementModule.
  EXPECT_THAT(GetReplacementModuleFlags(phone_->logical, &context_),
              UnorderedElementsAre(Pair(phone_->normal, false), Pair(phone_->wide, true)));
  EXPECT_THAT(GetReplacementModuleFlags(phone_->front, &context_), ElementsAre(Pair(phone_->front, true)));
}

TEST_F(DeviceContextTest, SensorsHearOfTheirOwnCameraAndAllOthersOfTheSessions) {
  AddSessionControllers();
  ASSERT_OK(context_.NotifyCaptureSessionOpen(phone_->logical, 7));
  // Without a task pool the lists can pin the whole order. The sensor entry hears of 2 and 3, the
  // parts of camera 0, and the others of 0 itself. The lens is absent here and appears at the
  // close.
  EXPECT_THAT(TakeEvents(), ElementsAre("ois+0", "sensor+2", "sensor+3", "ae+0/7", "af+0/7", "asd+0/7", "awb+0/7",
                                        "motion+0", "multicam+0", "last+0"));
  ASSERT_OK(context_.NotifyCaptureSessionClose(phone_->logical));
  EXPECT_THAT(TakeEvents(), ElementsAre("lens-0", "ois-0", "sensor-2", "sensor-3", "ae-0", "af-0", "asd-0", "awb-0",
                                        "motion-0", "multicam-0", "last-0"));
  ASSERT_OK(context_.NotifyCaptureSessionOpen(phone_->front, 0));
  EXPECT_THAT(TakeEvents(), Contains("sensor+1"));
  EXPECT_THAT(context_.NotifyCaptureSessionOpen(phone_->wide, 0), StatusIs(StatusCode::kInvalidArgument));
}

TEST_F(DeviceContextTest, CamerasPowerDownBesideTheOthersAndBeforeTheLast) {
  AddSessionControllers();
  AddTaskPool();
  // Camera 3 cannot finish until multicam has been told, so this passes only if the other notices
  // go on during the power-down. That "last-0" still ends the list shows that it waits for the
  // cameras.
  Delay("sensor-3", /*earlier=*/"multicam-0");
  ASSERT_OK(context_.NotifyCaptureSessionClose(phone_->logical));
  EXPECT_EQ(TakeEvents().back(), "last-0");

  phone_->parallel = true;
  // Camera 2 now waits for camera 3, which works only if the two are closed side by side. One
  // after the other, 2 would come first and run into the time limit.
  Delay("sensor-2", /*earlier=*/"sensor-3");
  ASSERT_OK(context_.NotifyCaptureSessionClose(phone_->logical));
  EXPECT_EQ(TakeEvents().back(), "last-0");
}

TEST_F(DeviceContextTest, AFailedCameraEndsTheCloseBeforeTheLastListeners) {
  AddSessionControllers();
  AddTaskPool();
  phone_->parallel = true;
  phone_->broken = phone_->normal;
  EXPECT_THAT(context_.NotifyCaptureSessionClose(phone_->logical), StatusIs(StatusCode::kInternal));
  // Camera 2 fails, yet camera 3 beside it and multicam are still told. The error then keeps the
  // last listener from hearing of the close.
  EXPECT_THAT(TakeEvents(), AllOf(Contains("multicam-0"), Contains("sensor-3"), Not(Contains("last-0"))));
}

TEST_F(DeviceContextTest, ACloseThatEndsEarlyLeavesNoTaskBehind) {
  AddSessionControllers(/*with_scene_detection=*/false);
  AddTaskPool();
  // Keeps the power-down busy while the close goes past ae and af to the missing scene detection,
  // identifier 8, and so never reaches awb. The lens, ois and sensor events in the list show that
  // the call waited for that work before it returned NotFound.
  Delay("lens-0", /*earlier=*/"af-0");
  EXPECT_THAT(context_.NotifyCaptureSessionClose(phone_->logical), StatusIs(StatusCode::kNotFound, HasSubstr("ID: 8")));
  EXPECT_THAT(TakeEvents(), UnorderedElementsAre("ae-0", "af-0", "lens-0", "ois-0", "sensor-2", "sensor-3"));
}

}  // namespace
}  // namespace rezaz

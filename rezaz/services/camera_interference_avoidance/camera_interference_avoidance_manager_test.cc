/*
 * Runs the manager against simulated Android services, with either a simulated modem or a binder
 * client supplying the frequencies. The cameras are chosen so that one has a D-PHY link, one a
 * C-PHY link and one none. Whether a manager asks the modem is fixed when it is made, so a test
 * makes one for each source. The order matters: a service has to be declared before the manager
 * that is to register it.
 */
#include "rezaz/services/camera_interference_avoidance/camera_interference_avoidance_manager.h"

#include "platform/android/properties.h"
#include "platform/android/services/interference_avoidance.h"
#include "platform/android/services/simulated_radio_ext.h"
#include "platform/android/services/simulated_services.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
namespace camera_ext = aidl::vendor::vorivu::camera_ext;
using camera_ext::CameraSelector;
using Service = camera_ext::ICameraInterferenceAvoidance;
using Unit = PreferredFrequencyUnit;

constexpr ClockType kMipi = ClockType::kMipi;
constexpr ClockType kDbr = ClockType::kDbr;

struct ModelData : ModelSpecificDataControllerBase {
  explicit ModelData(bool radio_ext_disabled) : radio_ext_disabled(radio_ext_disabled) {}
  // Only the normal lens has rates, which gives the tests a camera whose list is empty. The span
  // points into the member below and is valid as long as this object lives.
  Span<const uint32_t> GetSupportedMipiFrequencies(const CameraId& camera) const override {
    return camera.GetModuleSpec().lens_type == LensType::kNormal ? frequencies : Span<const uint32_t>();
  }
  bool IsRadioExtDisabled() const override { return radio_ext_disabled; }

  const std::vector<uint32_t> frequencies = {700, 800};
  const bool radio_ext_disabled;
};

class InterferenceAvoidanceTest : public testing::Test {
 protected:
  // Clears what an earlier test has registered or declared, since the simulated services outlive a
  // fixture.
  InterferenceAvoidanceTest() { platform::ResetServices(); }

  // unknown_ is left out of the links on purpose.
  auto Make(bool radio_ext_disabled) {
    return CameraInterferenceAvoidanceManager::Create({{dphy_, LinkPhy::kDphy}, {cphy_, LinkPhy::kCphy}},
                                                      std::make_shared<ModelData>(radio_ext_disabled));
  }

  // Its defaults amount to the rear camera with the normal lens, which is selector 0 of the
  // service. The characteristics stand before the ids because those point to them.
  const CameraCharacteristics wide_ = {};
  const CameraCharacteristics tele_ = {.module_spec = {.lens_type = LensType::kTele}};
  const CameraCharacteristics front_ = {.module_spec = {.position = CameraPosition::kFront}};
  const CameraId dphy_{&wide_, 1, 1};
  const CameraId cphy_{&tele_, 2, 2};
  const CameraId unknown_{&front_, 3, 3};
};

TEST_F(InterferenceAvoidanceTest, TheModemOrAnotherProcessChooses) {
  const auto modem = platform::RegisterSimulatedRadioExt();
  modem->SetPreferred(/*camera_id=*/2, /*type=*/0, {900});
  const auto asks_modem = Make(/*radio_ext_disabled=*/false);
  EXPECT_THAT(asks_modem->GetPreferredFrequencies(cphy_, kMipi),
              IsOkAndHolds(PreferredFrequencies{{900}, Unit::kMipiCphy}));
  // Nothing was set for this camera. The modem's empty answer is passed on as a success, unlike a
  // missing entry in the manager's own map.
  EXPECT_THAT(asks_modem->GetPreferredFrequencies(dphy_, kMipi),
              IsOkAndHolds(PreferredFrequencies{{}, Unit::kMipiDphy}));
  // Fails for want of a link, before the modem is asked.
  EXPECT_THAT(asks_modem->GetPreferredFrequencies(unknown_, kMipi),
              StatusIs(StatusCode::kNotFound, HasSubstr("front")));

  const std::string instance = std::string(Service::descriptor) + "/default";
  // The first manager was made while the service was undeclared, so it must not have registered
  // one.
  EXPECT_EQ(AServiceManager_checkService(instance.c_str()), nullptr);
  platform::DeclareService(instance);
  const auto manager = Make(/*radio_ext_disabled=*/true);
  const auto service = Service::fromBinder(ndk::SpAIBinder(AServiceManager_checkService(instance.c_str())));
  ASSERT_NE(service, nullptr);
  EXPECT_THAT(manager->GetPreferredFrequencies(cphy_, kMipi), StatusIs(StatusCode::kNotFound, HasSubstr("tele")));
  // Takes plain numbers so that values outside the enums can be sent as well.
  const auto set = [&](int selector, int clock, const std::vector<int32_t>& frequencies) {
    return service
        ->setPreferredFrequencies(static_cast<CameraSelector>(selector), static_cast<camera_ext::ClockType>(clock),
                                  frequencies)
        .getExceptionCode();
  };
  // Selector 2 is the rear tele camera, that is cphy_. The next call must replace this list, so 1
  // may not appear in the answer.
  EXPECT_EQ(set(2, 0, {1}), EX_NONE);
  EXPECT_EQ(set(2, 0, {450, 500}), EX_NONE);
  // An empty list is a valid setting: the query for the DBR clock below succeeds with no
  // frequencies.
  EXPECT_EQ(set(0, 1, {}), EX_NONE);
  EXPECT_THAT(manager->GetPreferredFrequencies(cphy_, kMipi),
              IsOkAndHolds(PreferredFrequencies{{450, 500}, Unit::kMipiCphyHalf}));
  EXPECT_THAT(manager->GetPreferredFrequencies(dphy_, kDbr), IsOkAndHolds(PreferredFrequencies{{}, Unit::kDbr}));
  // The selectors lie just outside 0 to 5 and at the far end of the type; the clocks lie on both
  // sides of the two known values.
  for (const auto& [selector, clock] : {std::pair{-1, 0}, {6, 0}, {INT32_MAX, 0}, {0, 2}, {0, -1}}) {
    EXPECT_EQ(set(selector, clock, {1}), EX_ILLEGAL_ARGUMENT) << selector << " " << clock;
  }
  platform::RemoveService(instance);
}

TEST_F(InterferenceAvoidanceTest, APropertyForcesOneOfTheSupportedFrequencies) {
  const auto manager = Make(/*radio_ext_disabled=*/true);
  // The property keeps its value as long as the returned object lives, so the result has to be
  // held in a variable.
  const auto force = [](const char* index) {
    return platform::ScopedProperty("vendor.camera.debug.force_preferred_mipi_frequency", index);
  };
  {
    // Index 1 of {700, 800} is 800.
    const auto forced = force("1");
    EXPECT_THAT(manager->GetPreferredFrequencies(dphy_, kMipi),
                IsOkAndHolds(PreferredFrequencies{{800}, Unit::kMipiDphy}));
    // The property does not touch the DBR clock. That query goes on to the map, where nothing has
    // been set.
    EXPECT_THAT(manager->GetPreferredFrequencies(dphy_, kDbr), StatusIs(StatusCode::kNotFound));
    EXPECT_THAT(manager->GetPreferredFrequencies(cphy_, kMipi), StatusIs(StatusCode::kInternal, HasSubstr("empty")));
  }
  // The first index past the end. The block above has closed, so the earlier value is no longer in
  // force.
  const auto forced = force("2");
  EXPECT_THAT(manager->GetPreferredFrequencies(dphy_, kMipi),
              StatusIs(StatusCode::kInternal, HasSubstr("index 2 is out of bounds")));
}

}  // namespace
}  // namespace rezaz

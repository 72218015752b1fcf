#include "rezaz/controllers/ziz_communication/ziz_communication_controller_impl.h"

#include <google/protobuf/text_format.h>

#include <future>

#include "platform/android/services/simulated_config_provider.h"
#include "platform/android/services/simulated_services.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/ziz_communication/rezaz_config.pb.h"

namespace rezaz {
namespace {

using platform::GetSimulatedConfigProvider;

// Camera 0 is made of the normal lens 2 and the tele 4; camera 1 is single.
class ZizCommunicationTest : public testing::Test {
 protected:
  ZizCommunicationTest() { platform::ResetServices(); }

  StatusOr<AppConfigHintMap> Ask(uint32_t camera, const std::string& answer) {
    rezaz_config::RezazConfig config;
    EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(answer, &config));
    GetSimulatedConfigProvider()->SetAnswer(std::to_string(camera), config.SerializeAsString());
    return controller_.QueryExternalAppConfig(camera);
  }

  static std::string Entry(const std::string& id, std::initializer_list<std::string> lenses) {
    std::string text = "camera_flags { logical_camera_id: '" + id + "'";
    for (const std::string& lens : lenses) text += " lens_flags {" + lens + "}";
    return text + "}";
  }

  const CameraCharacteristics lenses_[2] = {{{.lens_type = LensType::kNormal}}, {{.lens_type = LensType::kTele}}};
  const CameraId normal_{&lenses_[0], 2, 2};
  const CameraId tele_{&lenses_[1], 4, 4};
  ZIZCommunicationControllerImpl controller_{{{0, {normal_, tele_}}, {1, {}}}, /*default_for_single_cameras=*/true};
};

TEST_F(ZizCommunicationTest, AnAnswerIsCheckedFieldByField) {
  const std::pair<std::string, AppConfigHintMap> kCases[] = {
      {Entry("0", {"lens: LENS_WIDE thermal_throttle: 4 request_binning: 2 use_case: 3",
                   "lens: LENS_ULTRAWIDE use_case: 1"}),
       {{2, {PowerMode::kStandby, 2, 3}}}},
      {Entry("00", {"lens: LENS_TELEPHOTO thermal_throttle: 5 request_binning: 3 use_case: 4"}), {{4, {}}}},
      {Entry("0", {"lens: LENS_WIDE thermal_throttle: 0", "lens: LENS_WIDE use_case: 1"}), {{2, {PowerMode::kNormal}}}},
      {Entry("0", {"lens: LENS_WIDE"}) + Entry("0", {"lens: LENS_TELEPHOTO"}), {{4, {}}}},
      {Entry("0", {"use_case: 1", "lens: LENS_UNSPECIFIED", "lens: 7"}), {}},
      {Entry("abc", {"lens: 1"}) + Entry("-1", {"lens: 1"}) + Entry("4294967296", {"lens: 1"}) +
           Entry("9", {"lens: 1"}),
       {}},
      {Entry("1", {"lens: LENS_TELEPHOTO use_case: 2"}), {{1, {.use_case_hint = 2}}}},
  };
  for (const auto& [answer, hints] : kCases) EXPECT_EQ(*Ask(0, answer), hints) << answer;
}

TEST_F(ZizCommunicationTest, AQueryReplacesOnlyItsOwnCamerasHintsAndAFailureNone) {
  ASSERT_OK(Ask(0, Entry("0", {"lens: LENS_TELEPHOTO use_case: 3"}) + Entry("1", {"lens: LENS_WIDE"})));
  EXPECT_EQ(Ask(1, "")->size(), 1);
  GetSimulatedConfigProvider()->SetAnswer("0", "\xFF");
  EXPECT_THAT(controller_.QueryExternalAppConfig(0), StatusIs(StatusCode::kInvalidArgument));
  platform::KillBinder(GetSimulatedConfigProvider()->asBinder().get());
  EXPECT_THAT(controller_.QueryExternalAppConfig(0), StatusIs(StatusCode::kInternal));
  EXPECT_EQ(controller_.GetAppConfigHints(tele_).use_case_hint, 3);

  platform::ResetServices();
  EXPECT_THAT(*controller_.QueryExternalAppConfig(0), testing::IsEmpty());
  EXPECT_EQ(controller_.GetAppConfigHints(tele_), AppConfigHints());
}

TEST_F(ZizCommunicationTest, AProviderThatDoesNotAnswerLeavesTheLastHints) {
  namespace services = aidl::com::vorivu::orlex::camera::services::varekconfigprovider;
  struct HangingProvider : services::BnRezazConfigProvider {
    ndk::ScopedAStatus getConfig(const std::string&, std::vector<uint8_t>*) override {
      answer.get_future().wait();
      return ndk::ScopedAStatus::ok();
    }
    ndk::ScopedAStatus updateConfig(const std::vector<services::ConfigUpdate>&) override {
      return ndk::ScopedAStatus::ok();
    }
    std::promise<void> answer;
  };
  ASSERT_OK(Ask(0, Entry("0", {"lens: LENS_TELEPHOTO use_case: 3"})));
  platform::KillBinder(GetSimulatedConfigProvider()->asBinder().get());
  const auto hanging = ndk::SharedRefBase::make<HangingProvider>();
  AServiceManager_addService(hanging->asBinder().get(), (std::string(hanging->descriptor) + "/default").c_str());

  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(controller_.QueryExternalAppConfig(0), StatusIs(StatusCode::kUnavailable));
    EXPECT_EQ(controller_.GetAppConfigHints(tele_).use_case_hint, 3);
  }
  hanging->answer.set_value();
}

}  // namespace
}  // namespace rezaz

#include "rezaz/controllers/secure_operation/secure_operation_controller.h"

#include <array>

#include "platform/android/trusty.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Switch = std::array<uint32_t, 3>;  // block, instance, state

class SecureOperationControllerTest : public testing::Test {
 protected:
  SecureOperationControllerTest() { platform::TakeSecureCameraRequests(); }
  ~SecureOperationControllerTest() override { platform::SetSecureCameraResult(0); }

  StatusOr<SecureSession> Request(IspSubipId block, std::optional<CameraId> camera = std::nullopt) {
    return controller_.RequestSecureSession(SecureMode::kSecure, block, camera);
  }

  static std::vector<Switch> TakeSwitches() {
    std::vector<Switch> switches;
    for (const auto& request : platform::TakeSecureCameraRequests()) {
      EXPECT_EQ(request.tag, 0x5EC100003E0EAC1Cu);
      switches.push_back({request.ip_code, request.instance, request.state});
    }
    return switches;
  }

  const CameraCharacteristics front_{.module_spec = {.position = CameraPosition::kFront}};
  const CameraCharacteristics tele_{.module_spec = {.lens_type = LensType::kTele}};
  SecureOperationController controller_{{{ModuleSpec(), 0}, {front_.module_spec, 4}}};
};

TEST_F(SecureOperationControllerTest, ASessionSwitchesItsBlockAndBack) {
  const struct {
    IspSubipId block;
    uint32_t code;
    uint32_t instance;
  } cases[] = {
      {IspSubipId::kCsis, 1, 4}, {IspSubipId::kScsc, 9, 1}, {IspSubipId::kItp, 8, 1}, {IspSubipId::kFe, 14, 4}};
  for (const auto& [block, code, instance] : cases) {
    EXPECT_OK(Request(block, CameraId(&front_, 1, 1)));
    EXPECT_THAT(TakeSwitches(), ElementsAre(Switch{code, instance, 1}, Switch{code, instance, 2})) << block;
  }
}

TEST_F(SecureOperationControllerTest, ABlockStaysSecureWhenItsSessionIsRenewed) {
  ASSERT_OK_AND_ASSIGN(SecureSession session, Request(IspSubipId::kMcsc));
  ASSERT_OK_AND_ASSIGN(session, Request(IspSubipId::kMcsc));
  EXPECT_THAT(TakeSwitches(), ElementsAre(Switch{6, 1, 1}));
  session = {};
  EXPECT_THAT(TakeSwitches(), ElementsAre(Switch{6, 1, 2}));
}

TEST_F(SecureOperationControllerTest, AFailedSwitchGivesNoSessionAndIsNotRemembered) {
  EXPECT_THAT(Request(IspSubipId::kCsis), StatusIs(StatusCode::kNotFound));
  EXPECT_THAT(Request(IspSubipId::kCsis, CameraId(&tele_, 2, 2)), StatusIs(StatusCode::kNotFound));
  platform::SetSecureCameraResult(std::nullopt);
  EXPECT_THAT(Request(IspSubipId::kMcsc), StatusIs(StatusCode::kInternal, HasSubstr("Failed to connect")));
  EXPECT_THAT(TakeSwitches(), IsEmpty());

  platform::SetSecureCameraResult(5);
  EXPECT_THAT(Request(IspSubipId::kMcsc), StatusIs(StatusCode::kInternal, HasSubstr("mcscError code: 5")));
  platform::SetSecureCameraResult(0);
  EXPECT_OK(Request(IspSubipId::kMcsc));
  EXPECT_THAT(TakeSwitches(), ElementsAre(Switch{6, 1, 1}, Switch{6, 1, 1}, Switch{6, 1, 2}));
}

}  // namespace
}  // namespace rezaz

#include "rezaz/services/radio_ext_client/radio_ext_client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "platform/android/binder.h"
#include "platform/android/services/simulated_radio_ext.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Clock = RadioExtClient::RadioClock;
namespace radio = vendor::vorivu::radioext;

// A modem of the older version, which can fail. It prefers 100 more than the camera's number.
struct OldRadio : radio::V1_3::IRadioExt {
  android::hardware::Return<void> getPreferredCameraFreq(int32_t camera, radio::FrequencyCallback callback) override {
    if (fails) return android::hardware::Return<void>::Failed("dead");
    // The number -1 gives 99, which shows that a camera unknown to this version is still asked
    // for.
    callback({static_cast<uint32_t>(100 + camera)});
    return {};
  }
  bool fails = false;
};

TEST(RadioExtClient, AsksTheVersionThatThereIs) {
  const auto modem = platform::RegisterSimulatedRadioExt();
  modem->SetPreferred(/*camera_id=*/4, /*type=*/1, {800, 900});
  // "RearVirtualTele" has no number in version 1.5, so the client asks for -1 and finds this
  // entry.
  modem->SetPreferred(-1, 0, {1});
  const auto client = android::sp<RadioExtClient>::make();
  EXPECT_THAT(client->GetPreferredCameraFreq("FrontInner", Clock::kDbr), ElementsAre(800, 900));
  EXPECT_THAT(client->GetPreferredCameraFreq("FrontInner", Clock::kMipi), IsEmpty());
  EXPECT_THAT(client->GetPreferredCameraFreq("RearVirtualTele", Clock::kMipi), ElementsAre(1));

  const std::vector<std::string> all = {radio::V1_3::IRadioExt::descriptor, radio::V1_5::IRadioExt::descriptor};
  // Null under both names displaces the simulated modem. With only the 1.3 name filled afterwards,
  // the new client gets no 1.5 interface.
  platform::RegisterHidlService(all, "default", nullptr);
  const auto old_modem = android::sp<OldRadio>::make();
  platform::RegisterHidlService({all[0]}, "default", old_modem);
  const auto old_client = android::sp<RadioExtClient>::make();
  EXPECT_THAT(old_client->GetPreferredCameraFreq("RearVirtualTele", Clock::kMipi), ElementsAre(102));
  EXPECT_THAT(old_client->GetPreferredCameraFreq("FrontInner", Clock::kMipi), ElementsAre(99));
  // The client returns before it calls the modem, because version 1.3 knows no clock but kMipi.
  EXPECT_THAT(old_client->GetPreferredCameraFreq("Rear", Clock::kDbr), IsEmpty());

  old_modem->fails = true;
  EXPECT_THAT(old_client->GetPreferredCameraFreq("Rear", Clock::kMipi), IsEmpty());
  // The modem works again, yet the answer stays empty: the failure made the client drop its
  // connection, and nothing has registered since.
  old_modem->fails = false;
  EXPECT_THAT(old_client->GetPreferredCameraFreq("Rear", Clock::kMipi), IsEmpty());
  platform::RegisterHidlService({all[0]}, "default", old_modem);
  // Lets the registration notice reach the client before the next question.
  platform::DrainBinderThread();
  EXPECT_THAT(old_client->GetPreferredCameraFreq("Rear", Clock::kMipi), ElementsAre(100)) << "not connected again";
  platform::RegisterSimulatedRadioExt();
}

TEST(RadioExtClient, AModemThatDoesNotAnswerHasNoPreference) {
  struct HangingRadio : radio::V1_3::IRadioExt {
    android::hardware::Return<void> getPreferredCameraFreq(int32_t, radio::FrequencyCallback callback) override {
      answer.wait();
      callback({100});
      return {};
    }
    std::promise<void> answered;
    // Shared, because more than one call may wait on it. It is initialized from `answered`, which
    // must therefore be declared first.
    std::shared_future<void> answer = answered.get_future();
  };
  const std::vector<std::string> all = {radio::V1_3::IRadioExt::descriptor, radio::V1_5::IRadioExt::descriptor};
  platform::RegisterHidlService(all, "default", nullptr);
  const auto modem = android::sp<HangingRadio>::make();
  platform::RegisterHidlService({all[0]}, "default", modem);
  const auto client = android::sp<RadioExtClient>::make();
  // The second question shows that the client gives up again while the first call is still
  // blocked.
  for (int i = 0; i < 2; ++i) EXPECT_THAT(client->GetPreferredCameraFreq("Rear", Clock::kMipi), IsEmpty());
  // From here the modem can answer. The loop below ends only if the client kept its connection
  // through the timeouts, since nobody registers the service again.
  modem->answered.set_value();
  while (client->GetPreferredCameraFreq("Rear", Clock::kMipi).empty()) std::this_thread::yield();
  platform::RegisterSimulatedRadioExt();
}

}  // namespace
}  // namespace rezaz

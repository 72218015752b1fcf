#include "platform/android/binder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class IEcho : public ndk::Interface<IEcho> {};
class IOther : public ndk::Interface<IOther> {};

std::shared_ptr<IEcho> MakeEcho() { return ndk::SharedRefBase::make<IEcho>(); }

TEST(ServiceManager, RegistrationKeepsTheObjectAliveUntilItIsRemoved) {
  auto echo = MakeEcho();
  const std::weak_ptr<IEcho> weak = echo;
  ASSERT_EQ(AServiceManager_addService(echo->asBinder().get(), "echo"), EX_NONE);
  echo.reset();
  {
    const ndk::SpAIBinder binder(AServiceManager_checkService("echo"));
    ASSERT_FALSE(weak.expired());
    EXPECT_EQ(IEcho::fromBinder(binder), weak.lock());
    EXPECT_EQ(IOther::fromBinder(binder), nullptr);
  }
  platform::RemoveService("echo");
  EXPECT_TRUE(weak.expired());
  EXPECT_EQ(AServiceManager_addService(nullptr, "echo"), EX_ILLEGAL_ARGUMENT);
}

TEST(ServiceManager, WaitsOnlyForDeclaredServices) {
  EXPECT_EQ(AServiceManager_waitForService("late"), nullptr);

  platform::DeclareService("late");
  auto waiter = std::async(std::launch::async, [] { return ndk::SpAIBinder(AServiceManager_waitForService("late")); });
  const auto echo = MakeEcho();
  AServiceManager_addService(echo->asBinder().get(), "late");
  EXPECT_EQ(waiter.get(), echo->asBinder());
  platform::RemoveService("late");
}

class DeathNotice : public testing::Test {
 protected:
  DeathNotice() : recipient_(AIBinder_DeathRecipient_new([](void* self) { Of(self).OnDied(); })) {
    AIBinder_DeathRecipient_setOnUnlinked(recipient_.get(), [](void* self) { Of(self).calls_.push_back("unlinked"); });
    EXPECT_EQ(AIBinder_linkToDeath(binder_.get(), recipient_.get(), this), STATUS_OK);
  }

  static DeathNotice& Of(void* cookie) { return *static_cast<DeathNotice*>(cookie); }

  void OnDied() {
    calls_.push_back("died");
    EXPECT_EQ(AIBinder_unlinkToDeath(binder_.get(), recipient_.get(), this), STATUS_NAME_NOT_FOUND);
    recipient_.reset();  // must not wait for this very callback
  }

  std::vector<std::string> calls_;
  ndk::SpAIBinder binder_ = MakeEcho()->asBinder();
  ndk::ScopedAIBinder_DeathRecipient recipient_;
};

TEST_F(DeathNotice, ComesOnceWhenTheOwnerOfTheExtensionIsKilled) {
  const ndk::SpAIBinder owner = MakeEcho()->asBinder();
  AIBinder_setExtension(owner.get(), binder_.get());
  AServiceManager_addService(owner.get(), "mortal");

  platform::KillBinder(owner.get());
  platform::KillBinder(owner.get());

  EXPECT_THAT(calls_, ElementsAre("died", "unlinked"));
  EXPECT_EQ(AServiceManager_checkService("mortal"), nullptr);
  const ndk::ScopedAIBinder_DeathRecipient late(AIBinder_DeathRecipient_new([](void*) {}));
  EXPECT_EQ(AIBinder_linkToDeath(binder_.get(), late.get(), this), STATUS_DEAD_OBJECT);
}

TEST_F(DeathNotice, IsUnlinkedOnceHoweverTheLinkEnds) {
  EXPECT_THAT(calls_, IsEmpty());
  EXPECT_EQ(AIBinder_unlinkToDeath(binder_.get(), recipient_.get(), this), STATUS_OK);
  EXPECT_EQ(calls_.size(), 1);

  AIBinder_linkToDeath(MakeEcho()->asBinder().get(), recipient_.get(), this);  // the object goes at once
  EXPECT_EQ(calls_.size(), 2);

  AIBinder_linkToDeath(binder_.get(), recipient_.get(), this);
  recipient_.reset();
  platform::KillBinder(binder_.get());
  EXPECT_THAT(calls_, ElementsAre("unlinked", "unlinked", "unlinked"));
}

TEST(BinderStatus, DescribesItself) {
  EXPECT_EQ(ndk::ScopedAStatus::fromStatus(STATUS_DEAD_OBJECT).getDescription(), "Status(-32, DEAD_OBJECT): ''");
  EXPECT_EQ(ndk::ScopedAStatus::fromServiceSpecificErrorWithMessage(7, "gone").getDescription(),
            "Status(-8, EX_SERVICE_SPECIFIC): '7: gone'");
  EXPECT_FALSE(ndk::ScopedAStatus().isOk());
}

bool Resize(void* vector, int32_t length, int8_t** buffer) {
  auto& bytes = *static_cast<std::vector<int8_t>*>(vector);
  bytes.resize(std::max(length, 0));
  *buffer = bytes.data();
  return true;
}

TEST(Parcel, PadsArraysAndRefusesEveryCutOfThem) {
  const ndk::ScopedAParcel written(AParcel_create());
  const int8_t array[] = {1, 2, 3, 4, 5};
  AParcel_writeByteArray(written.get(), array, 5);
  std::vector<uint8_t> wire(AParcel_getDataSize(written.get()));
  ASSERT_EQ(AParcel_marshal(written.get(), wire.data(), 0, wire.size()), STATUS_OK);
  EXPECT_THAT(wire, ElementsAre(5, 0, 0, 0, 1, 2, 3, 4, 5, 0, 0, 0));
  EXPECT_EQ(AParcel_marshal(written.get(), wire.data(), 1, SIZE_MAX), STATUS_BAD_VALUE);

  for (size_t size = 0; size <= wire.size(); ++size) {
    const ndk::ScopedAParcel parcel(AParcel_create());
    AParcel_unmarshal(parcel.get(), wire.data(), size);
    std::vector<int8_t> bytes;
    const bool whole = size == wire.size();
    EXPECT_EQ(AParcel_readByteArray(parcel.get(), &bytes, Resize), whole ? STATUS_OK : STATUS_NOT_ENOUGH_DATA);
    EXPECT_EQ(bytes, std::vector(array, array + (whole ? 5 : 0)));
  }
}

}  // namespace

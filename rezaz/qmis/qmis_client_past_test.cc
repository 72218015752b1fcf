#include "rezaz/qmis/qmis_client_past.h"

#include <cstring>
#include <functional>
#include <vector>

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

// A packet as an old driver sees it.
struct Bytes {
  std::byte* data;

  template <typename T>
  T Get(int offset) const {
    T value;
    std::memcpy(&value, data + offset, sizeof(value));
    return value;
  }
  void Put(int offset, auto value) const { std::memcpy(data + offset, &value, sizeof(value)); }
};

class OldDriver : public Device {
 public:
  explicit OldDriver(std::function<void(Bytes)> serve) : serve_(std::move(serve)) {}
  StatusOr<int64_t> Read(void*, size_t) override { return 0; }
  Status Wait(uint32_t, Duration) override { return OkStatus(); }
  Status Abort() override { return OkStatus(); }
  Status Ioctl(uint32_t, void* argument) override {
    serve_({static_cast<std::byte*>(argument)});
    return OkStatus();
  }

 private:
  const std::function<void(Bytes)> serve_;
};

Status Submit(int version, qmis_cmd_transaction_info& command, std::function<void(Bytes)> serve) {
  OldDriver driver(std::move(serve));
  return (*GetTransactionSubmitFunction(QMIS_CMD_ID_TRANSACTION_SUBMIT_V0 + version))(driver, command);
}

TEST(OlderSubmitTest, EachVersionFindsItsFieldsAndIsHeard) {
  const struct {
    int version, num_entries, error_event, name, transaction_id;
  } kLayouts[] = {
      {0, 32, 60, 0, 72},      {1, 432, 460, 0, 472},   {2, 432, 460, 497, 472}, {3, 432, 460, 470, 576},
      {4, 432, 460, 470, 616}, {5, 436, 464, 474, 620}, {6, 436, 464, 474, 628}, {7, 436, 480, 490, 644},
  };
  for (const auto& layout : kLayouts) {
    SCOPED_TRACE(layout.version);
    qmis_cmd_transaction_info command{
        {QMIS_CMD_ID_TRANSACTION_SUBMIT},
        {.num_entries = 3, .emit_error_event_id = 0xE1, .level_triggered = 1, .name = "n"}};
    ASSERT_OK(Submit(layout.version, command, [&](Bytes packet) {
      if (packet.Get<uint32_t>(0) != QMIS_CMD_ID_TRANSACTION_SUBMIT_V0 + layout.version) return packet.Put(4, -ENOSYS);
      EXPECT_EQ(packet.Get<int64_t>(layout.num_entries), 3);
      EXPECT_EQ(packet.Get<uint64_t>(layout.error_event), 0xE1u);
      EXPECT_EQ(packet.Get<uint8_t>(layout.error_event + 8), 1);
      if (layout.name != 0) EXPECT_EQ(packet.Get<char>(layout.name), 'n');
      packet.Put(4, -ENOENT);
      packet.Put(layout.transaction_id, std::array<int64_t, 3>{41, 42, 43});
    }));
    EXPECT_EQ(+command.header.ret_code, -ENOENT);
    EXPECT_EQ(+command.info.transaction_id, 41);
    EXPECT_EQ(+command.info.trigger_event_count, 42);
    EXPECT_EQ(+command.info.trigger_event_time_ns, 43);
  }
}

TEST(OlderSubmitTest, FencesHaveASignalDescriptorFromVersion5On) {
  for (const int version : {4, 5}) {
    qmis_cmd_transaction_info command{
        .info = {.num_trigger_nodes = 1,
                 .trigger_nodes = {{.type = QMIS_TRIGGER_FENCE_PLACEHOLDER, .fence = {-1, -1}}},
                 .create_completion_fence_fd = QMIS_CREATE_COMPLETION_FENCE}};
    ASSERT_OK(Submit(version, command, [](Bytes packet) {
      EXPECT_EQ(packet.Get<int32_t>(428), QMIS_CREATE_COMPLETION_FENCE);
      packet.Put(32, uint64_t{1000});  // more nodes than a packet has
      packet.Put(48, std::array{10, 11});
      packet.Put(428, std::array{12, 13});
    }));
    EXPECT_EQ(+command.info.trigger_nodes[0].fence.fd, 10);
    EXPECT_EQ(+command.info.trigger_nodes[0].fence.signal_fd, version == 5 ? 11 : -1);
    EXPECT_EQ(+command.info.create_completion_fence_fd, 12);
    EXPECT_EQ(+command.info.completion_fence_signal_fd, version == 5 ? 13 : -1);
  }
}

TEST(OlderSubmitTest, BeforeVersion4OneWordCarriesTheOnlyFence) {
  qmis_cmd_transaction_info command{
      .info = {.create_completion_fence_fd = -1, .num_completion_fences = 1, .completion_fences = {17}}};
  ASSERT_OK(Submit(3, command, [](Bytes packet) { EXPECT_EQ(packet.Get<int32_t>(428), 17); }));
  command.info.num_completion_fences = 2;
  EXPECT_DEATH(Submit(3, command, nullptr).IgnoreError(), "Multiple completion fences");
  command.info.num_nested_transactions = 1;
  EXPECT_DEATH(Submit(2, command, nullptr).IgnoreError(), "unsupported in versions");
}

TEST(OlderSubmitTest, ANewerDriverGetsTheCurrentForm) {
  EXPECT_EQ(*GetTransactionSubmitFunction(0x50009), &SubmitTransactionCurrent);
  EXPECT_THAT(GetTransactionSubmitFunction(0x4FFFF), StatusIs(StatusCode::kInternal));
}

}  // namespace
}  // namespace rezaz

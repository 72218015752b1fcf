#include "rezaz_iq/z3agui/debug_intercept_controller_impl.h"

#include <functional>

#include "platform/algorithms/z3a/communication_manager.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_iq/z3_shared/protos/local_tone_mapping_data_v1.pb.h"
#include "rezaz_iq/z3_shared/translator_utils/ltm_data_v1_proto_converter.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using Message = zeruzeve::LocalToneMappingDataV1;

// Watches the tone mapping, and replaces it with `replacement` unless that is empty.
class FakeGui : public z3a_coordinator::CommunicationManager {
 public:
  using CommunicationManager::SetEnabled;

  std::vector<uint8_t> FetchOverride(uint64_t key, int64_t) override {
    return IsKeyRequested(key) ? std::vector<uint8_t>(replacement.begin(), replacement.end()) : std::vector<uint8_t>();
  }
  bool IsKeyRequested(uint64_t key) override {
    return key == z3a_coordinator::HashKey("[zeruzeve.LocalToneMappingDataV1]");
  }
  void Publish(SourceLocation, Property, std::string_view, uint64_t, DataType, std::span<const uint8_t> data, int64_t,
               int64_t) override {
    seen.assign(data.begin(), data.end());
  }
  bool IsActive() override { return true; }
  void PublishImage(SourceLocation, Property, std::string_view, uint64_t, const Image&, int64_t, uint32_t) override {}
  void CheckAndNotifyIdChange(uint32_t) override {}

  std::string replacement;
  std::string seen;
};

Message MessageOf(const LocalToneMappingDataV1& data) {
  Message message;
  LtmDataV1ToProto(data, &message);
  return message;
}

class DebugInterceptTest : public ::testing::Test {
 protected:
  DebugInterceptTest() {
    const auto other = *HeapAllocateLocalToneMappingDataV1({XylGridSizes{4, 3, 2}, true});
    other->SetIdentity();
    other->SetScaledDownDezoriEnabled(true);
    other_ = MessageOf(*other);
  }

  Status Intercept() { return DebugInterceptControllerImpl(&gui_).InterceptLocalToneMappingData(data_.get(), 1); }
  std::string Current() const { return MessageOf(*data_).SerializeAsString(); }

  FakeGui gui_;
  const std::unique_ptr<LocalToneMappingDataV1> data_ = *HeapAllocateLocalToneMappingDataV1();
  const std::string original_ = Current();
  Message other_;
};

TEST_F(DebugInterceptTest, TheGuiSeesTheFramesOwnDataAndTheFrameGoesOnWithTheGuis) {
  ASSERT_OK(Intercept());
  EXPECT_EQ(gui_.seen, "");

  gui_.SetEnabled(true);
  ASSERT_OK(Intercept());
  EXPECT_EQ(Current(), original_);

  gui_.replacement = other_.SerializeAsString();
  ASSERT_OK(Intercept());
  EXPECT_EQ(gui_.seen, original_);
  EXPECT_EQ(Current(), gui_.replacement);
}

TEST_F(DebugInterceptTest, AMalformedReplacementIsAnErrorAndChangesNothing) {
  const std::pair<const char*, std::function<void(Message&)>> cases[] = {
      {"must have grid and guide_curve", [](Message& m) { m.clear_guide_curve(); }},
      {"length 4 strides", [](Message& m) { m.mutable_grid()->mutable_desc()->mutable_sizes()->RemoveLast(); }},
      {"grid.buffer must have size 96 bytes", [](Message& m) { m.mutable_grid()->mutable_buffer()->pop_back(); }},
      {"guide_curve.buffer must have size 512", [](Message& m) { m.mutable_guide_curve()->set_buffer("x"); }},
      {"strides != input proto's: at index 2",
       [](Message& m) { m.mutable_grid()->mutable_desc()->set_strides(2, 99); }},
      {"curve.desc.num_entries 129 != input proto's: 0",
       [](Message& m) { m.mutable_post_global_tone_curve()->Clear(); }},
      {"must not be empty",
       [](Message& m) {
         m.mutable_grid()->mutable_desc()->set_sizes(0, 50'000'000);
         m.mutable_grid()->mutable_desc()->set_bytes_per_entry(0);
         m.mutable_grid()->clear_buffer();
       }},
  };
  gui_.SetEnabled(true);
  for (const auto& [error, spoil] : cases) {
    Message message = other_;
    spoil(message);
    gui_.replacement = message.SerializeAsString();
    EXPECT_THAT(Intercept().ToString(), HasSubstr(error));
  }
  const LogCapture log;
  gui_.replacement = "\xFF\xFF";
  EXPECT_FALSE(Intercept().ok());
  EXPECT_EQ(Current(), original_);
}

}  // namespace
}  // namespace rezaz

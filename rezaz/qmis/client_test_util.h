// The fixture of this folder's tests: a powered block that is a plain register file.
#pragma once

#include <memory>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/test_support/simulated_machine.h"
#include "rezaz/qmis/transaction_builder.h"

namespace rezaz {

using enum StatusCode;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

inline constexpr char kDevice[] = "mcsc";
inline constexpr RegisterDescriptor kRegA{"block", "a", 0x10};
inline constexpr RegisterDescriptor kRegB{"block", "b", 0x20};
inline constexpr RegisterDescriptor kAbsentReg{"block", "absent"};
inline constexpr EventId kFrameStart = HwEvent(0);
inline constexpr EventId kFrameEnd = HwEvent(1);

class ClientTest : public testing::Test, public SimulatedMachine {
 protected:
  ClientTest() {
    UseRegisterFile(kDevice);
    client_ = OpenEnabledClient(kDevice);
  }

  uint32_t id() const { return client_->GetDeviceId(); }
  uint32_t Stored(const RegisterDescriptor& reg) const { return Register(kDevice, 0, reg.offset); }
  int Commands(qmis_cmd_id command) const { return machine().CommandCount(kDevice, command); }
  void Raise(const EventId& event) const { RaiseInterrupt(kDevice, event.code); }

  std::unique_ptr<QmisClient> client_;
};

}  // namespace rezaz

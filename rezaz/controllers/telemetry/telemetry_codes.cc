/*
 * Translates the driver's and the camera's own numbers into the codes that go into vendor atoms,
 * by constant tables and range checks that keep no state. A module's part is looked up by
 * position, lens type and role, a block by direct index, and a command by linear search. The
 * functions differ in how they take unknown input: a missing module code ends the process, an
 * unknown command quietly gives 0, and a severity or stage out of range is logged and gives 0.
 */
#include "rezaz/controllers/telemetry/telemetry_codes.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "platform/android/camera_quor_client.h"
#include "platform/imaging_driver/qmis_uapi.h"
#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

constexpr int32_t kNoCode = 0;
constexpr uint32_t kHighestThrottlingSeverity = 6;

struct ModuleCodes {
  CameraPosition position;
  LensType lens_type;
  // Indexed by the numeric value of the role, so the order must follow that enum: a sensor has
  // index 1, which gives 7 for the rear normal module.
  std::array<int32_t, 5> by_role;  // actuator, sensor, EEPROM, OIS, aperture
};

constexpr ModuleCodes kDeviceToAtom[] = {
    {CameraPosition::kFront, LensType::kNormal, {3, 1, 2, 25, kNoCode}},
    {CameraPosition::kRear, LensType::kWide, {6, 4, 5, 26, kNoCode}},
    {CameraPosition::kRear, LensType::kNormal, {9, 7, 8, 27, 33}},
    {CameraPosition::kRear, LensType::kTele, {12, 10, 11, 28, kNoCode}},
    {CameraPosition::kFrontInner, LensType::kNormal, {29, 20, 21, 30, kNoCode}},
    {CameraPosition::kFrontOuter, LensType::kNormal, {31, 22, 23, 32, kNoCode}},
};

constexpr std::array<int32_t, 7> kBlockToAtom = {14, 15, 16, 17, 18, 19, 24};  // by BlockDevice

struct CommandCode {
  uint32_t command;
  int32_t code;
};

// Commands may share a code: V0 + 1 to V0 + 4 give 42. V0 itself has no row, so it gives 0.
constexpr CommandCode kCommandToAtom[] = {
    {QMIS_CMD_ID_ECHO, 1},
    {QMIS_CMD_ID_TIME_QUERY, 2},
    {QMIS_CMD_ID_DEVICE_INFO, 3},
    {QMIS_CMD_ID_DEVICE_ENABLE, 4},
    {QMIS_CMD_ID_DEVICE_DISABLE, 5},
    {QMIS_CMD_ID_DEVICE_RESET, 6},
    {QMIS_CMD_ID_DEVICE_SUSPEND, 7},
    {QMIS_CMD_ID_DEVICE_RESUME, 8},
    {QMIS_CMD_ID_DUMP_DEBUG_STATE, 9},
    {QMIS_CMD_ID_DEVICE_STATE, 10},
    {QMIS_CMD_ID_BUFFER_ENROLL, 11},
    {QMIS_CMD_ID_BUFFER_DISENROLL, 12},
    {QMIS_CMD_ID_BUFFER_CPU_ACCESS, 13},
    {QMIS_CMD_ID_BUFFER_ALLOCATE, 14},
    {QMIS_CMD_ID_BUFFER_FREE, 15},
    {QMIS_CMD_ID_REGISTER_IO, 16},
    {QMIS_CMD_ID_EVENT_CONTROL_GET, 17},
    {QMIS_CMD_ID_EVENT_CONTROL_SET, 18},
    {QMIS_CMD_ID_EVENT_DEQUEUE, 19},
    {QMIS_CMD_ID_TRANSACTION_SUBMIT_V0 + 1, 42},
    {QMIS_CMD_ID_TRANSACTION_SUBMIT_V0 + 2, 42},
    {QMIS_CMD_ID_TRANSACTION_SUBMIT_V0 + 3, 42},
    {QMIS_CMD_ID_TRANSACTION_SUBMIT_V0 + 4, 42},
    {QMIS_CMD_ID_TRANSACTION_SUBMIT_V5, 40},
    {QMIS_CMD_ID_TRANSACTION_SUBMIT_V0 + 6, 41},
    {QMIS_CMD_ID_TRANSACTION_SUBMIT, 20},
    {QMIS_CMD_ID_TRANSACTION_CANCEL, 24},
    {QMIS_CMD_ID_PERIODIC_IO_SUBMIT, 29},
    {QMIS_CMD_ID_PERIODIC_IO_CANCEL, 30},
    {QMIS_CMD_ID_UPDATE_CLOCKS, 31},
    {QMIS_CMD_ID_UPDATE_QOS_V2, 34},
    {QMIS_CMD_ID_UPDATE_QOS_V3, 35},
    {QMIS_CMD_ID_UPDATE_QOS, 32},
    {QMIS_CMD_ID_GET_CLOCK_RATE, 36},
    {QMIS_CMD_ID_CREATE_FENCE_V0, 44},
    {QMIS_CMD_ID_CREATE_FENCE, 37},
    {QMIS_CMD_ID_EVENT_INJECTION, 38},
};

int32_t ModuleCode(const ModuleDevice& device) {
  const auto* module = std::ranges::find_if(kDeviceToAtom, [&](const ModuleCodes& codes) {
    return codes.position == device.position && codes.lens_type == device.lens_type;
  });
  const auto role = static_cast<size_t>(device.role);
  // The end test must come first, as it guards the dereference after it. A module that is in the
  // table but lacks the part fails too, such as the front module's aperture, whose entry is 0.
  CHECK(module != std::end(kDeviceToAtom) && module->by_role.at(role) != kNoCode)
      << "No telemetry code for role " << role << " of the module at position " << static_cast<int>(device.position)
      << " with lens type " << static_cast<int>(device.lens_type);
  return module->by_role[role];
}

// The bound is inclusive. As 0 is also a valid value, only the log tells a replaced value from a
// real 0: severity 6 passes, while 7 is logged and becomes 0.
uint32_t InRange(std::string_view name, uint32_t value, uint32_t highest) {
  if (value <= highest) return value;
  LOG(ERROR) << "Unexpected value for " << name << ": " << value;
  return 0;
}

}  // namespace

int32_t ToTelemetryDevice(const TelemetryDeviceId& device) {
  if (const auto* module = std::get_if<ModuleDevice>(&device)) return ModuleCode(*module);
  // at() stops on a block beyond the table instead of reading past its end. An id that holds
  // neither a module part nor a block falls through to 0.
  if (const auto* block = std::get_if<BlockDevice>(&device)) return kBlockToAtom.at(static_cast<size_t>(*block));
  return kNoCode;
}

int32_t ToTelemetryCommand(uint32_t command) {
  const auto* row = std::ranges::find(kCommandToAtom, command, &CommandCode::command);
  return row == std::end(kCommandToAtom) ? kNoCode : row->code;
}

uint32_t ToTelemetryThrottlingSeverity(uint32_t severity) {
  return InRange("ThrottlingSeverity", severity, kHighestThrottlingSeverity);
}

uint32_t ToTelemetryCameraStage(uint32_t stage) {
  // The bound is a named stage, so stages with higher numbers give 0 until this line names a later
  // one.
  return InRange("CameraStage", stage, static_cast<uint32_t>(camera_quor::CameraStage::kDestroyPipelines));
}

}  // namespace rezaz

#include "rezaz/silo/hardware/socs/ruz/drivers/cmdq/cmdq_instances.h"

#include <iterator>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/chip_revision.h"

namespace rezaz {

CmdqInstance GetCmdqInstance(int32_t index) {
  static constexpr CmdqInstance kInstances[] = {
      {0x1B450000, 0}, {0x1B040000, 1}, {0x1B740000, 2}, {0x1BC40000, 0},
      {0x1B760000, 0}, {0x1D080000, 0}, {0x1D040000, 0}, {0x1D060000, 0},
  };
  CHECK(kChipRevision.has_value());
  CHECK(*kChipRevision == ChipRevision::kRuzProA0) << "Only PRO supports CMDQ in RUZ family.";
  CHECK(index >= 0 && index < std::ssize(kInstances)) << "No command queue " << index;
  return kInstances[index];
}

}  // namespace rezaz

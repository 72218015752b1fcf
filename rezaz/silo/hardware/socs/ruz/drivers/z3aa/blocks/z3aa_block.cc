/*
 * Appends a frame's register and table writes to its transaction, each addressed to the bank of
 * the frame's shadow set and context.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_block.h"

#include <algorithm>

namespace rezaz {

void Z3aaBlockJob::WriteTableBytes(std::string_view name, uint32_t offset, std::span<const uint8_t> table) {
  // The key includes the bank, so each shadow set has its own copy. A new key starts empty, and
  // any table with content is sent.
  std::vector<uint8_t>& cached = tables[z3aa::BankOffset(record.shadow_set, requirements.context_index) + offset];
  if (std::equal(cached.data(), cached.data() + cached.size(), table.data(), table.data() + table.size())) return;
  cached.assign(table.begin(), table.end());
  // Sends the cached copy, as the entry keeps a pointer and the caller's table may be a temporary.
  WriteBytes(name, offset, cached.data(), cached.size());
}

void Z3aaBlockJob::WriteBytes(std::string_view name, uint32_t offset, const void* bytes, uint64_t size) {
  entries.WriteBytes(z3aa::kEngineBlock, Z3aaBankRegister(name, offset, record.shadow_set, requirements.context_index),
                     size, bytes);
}

void Z3aaBlockJob::WriteWord(std::string_view name, uint32_t offset, uint32_t value) {
  entries.Write(z3aa::kEngineBlock, Z3aaBankRegister(name, offset, record.shadow_set, requirements.context_index),
                value);
}

uint32_t GetTapoutAddress(const Z3aaInternalBuffers::Slot& window, bool enabled) {
  CHECK(!enabled || window->GetHardwareAddress() != 0) << "An enabled tapout has no buffer";
  return window->GetHardwareAddress();
}

}  // namespace rezaz

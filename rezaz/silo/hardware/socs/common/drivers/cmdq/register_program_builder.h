// For code that programs a block without knowing how the accesses reach it.
#pragma once

#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/qmis/register_descriptor.h"

namespace rezaz {

// Writes a program of register accesses, whatever runs it. CmdqBuilder is the only one so far, and its users name it
// directly.
class RegisterProgramBuilder {
 public:
  virtual ~RegisterProgramBuilder() = default;
  virtual RegisterProgramBuilder& Write(const RegisterDescriptor& reg, uint32_t value) = 0;
  virtual RegisterProgramBuilder& WriteBytes(const RegisterDescriptor& reg, uint64_t size, const void* bytes) = 0;
  virtual RegisterProgramBuilder& Modify(const RegisterDescriptor& reg, uint32_t value, uint32_t mask) = 0;
  virtual RegisterProgramBuilder& Poll(const RegisterDescriptor& reg, uint32_t value, uint32_t mask,
                                       Duration timeout) = 0;
  virtual RegisterProgramBuilder& Read(const RegisterDescriptor& reg) = 0;
  virtual StatusOr<IoEntryVec> Build() = 0;
  virtual Status Submit() = 0;
  virtual void SetBlockId(int32_t block_id) = 0;
};

}  // namespace rezaz

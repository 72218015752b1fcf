// One sub-block of the statistics engine, as its pipeline programs it. A block is a row: its name, its register group
// and where that lies, and the functions that fill the group.
//
//   struct Z3aaFlickerStats {
//     static void SetDefaults(FlickerStatsConfigValue& group, const Z3aaRequirements& requirements);
//     static Status Configure(FlickerStatsConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job);
//     // Optional:
//     static Status ConfigureFromRegisters(FlickerStatsConfigValue& group, Z3aaBlockJob& job);  // in a default frame
//     static Status SetTapouts(FlickerStatsConfigValue& group, Z3aaBlockJob& job);              // not in a batch
//   };
//   const Z3aaBlock kZ3aaFlickerStats =
//       MakeZ3aaBlock<Z3aaFlickerStats, &ShadeletCsrConfigValue::flicker_stats>("z3aa-flicker-stats", kFlickerStats);
//
// Every frame starts from the defaults, so Configure sets only what differs from them.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "platform/imaging_driver/z3aa_registers.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/z3aa_frame_record.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_frame.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_requirements.h"

namespace rezaz {

namespace z3aa = imaging_driver::z3aa;

inline bool IsZ3aaPro() { return GetZ3aaChipRevision() == Z3aaChipRevision::kPro; }
inline Z3aaRegisterRevision GetZ3aaRegisterRevision() {
  return IsZ3aaPro() ? Z3aaRegisterRevision::kPro : Z3aaRegisterRevision::kB0;
}

constexpr RegisterDescriptor Z3aaBankRegister(std::string_view name, uint32_t group, int shadow_set, int context) {
  return {"z3aa", name, z3aa::BankOffset(shadow_set, context) + group};
}

// What a pipeline has last sent to each lookup table, by its register. To be cleared whenever a transaction that was
// built with it does not run.
using Z3aaTableCache = absl::flat_hash_map<uint32_t, std::vector<uint8_t>>;

// The frame that is being configured. The entries point into the record and the cache.
struct Z3aaBlockJob {
  // Unless the frame's shadow set holds just these bytes already.
  template <typename Table>
  void WriteTable(std::string_view name, uint32_t offset, const Table& table) {
    static_assert(std::has_unique_object_representations_v<Table>);
    WriteTableBytes(name, offset, {reinterpret_cast<const uint8_t*>(&table), sizeof(table)});
  }
  void WriteTableBytes(std::string_view name, uint32_t offset, std::span<const uint8_t> table);
  void WriteBytes(std::string_view name, uint32_t offset, const void* bytes, uint64_t size);
  void WriteWord(std::string_view name, uint32_t offset, uint32_t value);

  Size bayer_size() const { return requirements.bayer_input_size; }
  const Z3aaInternalBuffers& buffers() const { return record.dma_outs.front(); }

  const Z3aaRequirements& requirements;
  Z3aaFrameRecord& record;
  IoEntryBuilder& entries;
  Z3aaTableCache& tables;
  int instance = 0;  // of the block at work
};

// For a base register; 0 for a window without memory, which is fatal if the hardware is to write there.
uint32_t GetTapoutAddress(const Z3aaInternalBuffers::Slot& window, bool enabled = false);

struct Z3aaBlock {
  void SetDefaults(const Z3aaRequirements& requirements, Z3aaRegisterValues& values) const {
    set_defaults(*this, requirements, values);
  }
  // Both fill the block's group in the job's record and append its write. An error spoils the job.
  Status Configure(const Z3aaFrame& frame, Z3aaBlockJob& job) const { return configure(*this, &frame, job); }
  Status ConfigureFromRegisters(Z3aaBlockJob& job) const { return configure(*this, nullptr, job); }

  std::string_view name;
  uint32_t offset;
  int instance;
  void (*set_defaults)(const Z3aaBlock&, const Z3aaRequirements&, Z3aaRegisterValues&);
  Status (*configure)(const Z3aaBlock&, const Z3aaFrame*, Z3aaBlockJob&);
};

namespace z3aa_block_internal {

template <typename Member, typename Set>
auto& SelectGroup(Member Set::* member, Z3aaRegisterValues& values, int instance) {
  if constexpr (std::is_same_v<Set, PdafCsrConfigValue>) {
    return values.pdaf.*member;
  } else if constexpr (requires(Member groups) { groups.at(0); }) {
    return (values.bayer.*member).at(instance);
  } else {
    return values.bayer.*member;
  }
}

template <typename Functions, auto kGroup>
Status Configure(const Z3aaBlock& block, const Z3aaFrame* frame, Z3aaBlockJob& job) {
  auto& group = SelectGroup(kGroup, job.record.values, block.instance);
  job.instance = block.instance;
  if constexpr (requires { group.SetShadowLut(true); }) group.SetShadowLut(job.record.shadow_set == 1);
  if (frame != nullptr) {
    RETURN_IF_ERROR(Functions::Configure(group, *frame, job));
  } else if constexpr (requires { Functions::ConfigureFromRegisters(group, job); }) {
    RETURN_IF_ERROR(Functions::ConfigureFromRegisters(group, job));
  }
  if constexpr (requires { Functions::SetTapouts(group, job); }) {
    if (job.record.batch_size() == 1) RETURN_IF_ERROR(Functions::SetTapouts(group, job));
  }
  if constexpr (requires { group.ConvertToNative(Z3aaRegisterRevision()); })
    group.ConvertToNative(GetZ3aaRegisterRevision());
  job.WriteBytes(block.name, block.offset, group.GetNativeData(), group.GetNativeSize());
  return OkStatus();
}

}  // namespace z3aa_block_internal

// `instance` also indexes a group that is an array.
template <typename Functions, auto kGroup>
constexpr Z3aaBlock MakeZ3aaBlock(std::string_view name, uint32_t offset, int instance = 0) {
  const auto set_defaults = [](const Z3aaBlock& block, const Z3aaRequirements& requirements,
                               Z3aaRegisterValues& values) {
    Functions::SetDefaults(z3aa_block_internal::SelectGroup(kGroup, values, block.instance), requirements);
  };
  return {name, offset, instance, set_defaults, z3aa_block_internal::Configure<Functions, kGroup>};
}

}  // namespace rezaz

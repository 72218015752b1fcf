// The steps that all tuned blocks of the image pipe share: defaults, translation, debug record, and the writes.
//
//   ASSIGN_OR_RETURN(auto values, GetDefaults(GetDefaultSkind));
//   const auto translate = [&](const TuningBlock& block) { return TranslateSkind(block, &values.tuned); };
//   RETURN_IF_ERROR(Tune<SkindOpaqueMetadata>(frame, {}, translate));
//   BlockWriter(io, kItpBlock, "skind").At(0x3300, values.tuned.skind_bypass, values.tuned.skind_low_power_en);
#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string_view>

#include "absl/functional/function_ref.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/itp_block_inputs.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_register_blocks.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_debug_records.h"

namespace rezaz {

// Writes runs of registers into the shadow bank.
class BlockWriter {
 public:
  // `name` is a literal, for the debug lists.
  BlockWriter(IoEntryBuilder& io, int32_t block, std::string_view name)
      : io_(io.SetBaseOffset(kShadowBankOffset)), block_(block), next_{block == kDnsBlock ? "dns" : "itp", name} {}

  // Words and lists of words, to consecutive registers.
  template <typename... Values>
  BlockWriter& At(uint32_t offset, const Values&... values) {
    next_.offset = offset;
    (Put(values), ...);
    return *this;
  }

  // One list, whose registers go on elsewhere after so many words.
  BlockWriter& AroundGap(uint32_t offset, std::span<const uint32_t> words, size_t before_gap, uint32_t after_gap) {
    return At(offset, words.first(before_gap)).At(after_gap, words.subspan(before_gap));
  }

 private:
  void Put(uint32_t word) {
    io_.Write(block_, next_, word);
    next_.offset += sizeof(word);
  }
  void Put(std::span<const uint32_t> words) {
    next_.count = words.size();
    io_.Write(block_, next_, words);
    next_.offset += words.size_bytes();
  }

  IoEntryBuilder& io_;
  const int32_t block_;
  RegisterDescriptor next_;
};

template <typename Tuned, typename Fixed>
struct BlockValues {
  Tuned tuned{};
  Fixed fixed{};  // which no tuning reaches
};

// The defaults of a block, which are made once: most come from translating a built-in tuning.
template <typename Tuned, typename Fixed>
StatusOr<const BlockValues<Tuned, Fixed>*> GetSharedDefaults(Status (*get_default)(Tuned*, Fixed*)) {
  static BlockValues<Tuned, Fixed> values;
  static const Status status = get_default(&values.tuned, &values.fixed);
  if (!status.ok()) return status;
  return &values;
}

// A copy of them.
template <typename Tuned, typename Fixed>
StatusOr<BlockValues<Tuned, Fixed>> GetDefaults(Status (*get_default)(Tuned*, Fixed*), std::string_view label = {}) {
  const auto values = GetSharedDefaults(get_default);
  if (values.ok()) return **values;
  return label.empty() ? values.status() : Annotate(values.status(), StrCat("ApplyDefaults() for ", label, " failed"));
}

template <typename Record>
void AddDebugRecord(const ItpBlockInputs& frame, const typename Record::Inputs& inputs = {}) {
  if (frame.dump != nullptr)
    frame.dump->tuning_records.push_back(MakeTuningRecord<Record>(frame.tuning.bundle, inputs));
}

// Translates the frame's tuning of the record's name, if it has one.
template <typename Record>
Status Tune(const ItpBlockInputs& frame, const typename Record::Inputs& inputs,
            absl::FunctionRef<Status(const TuningBlock&)> translate, std::string_view label = Record::kName) {
  if (const auto block = frame.FindTuning(Record::kName)) {
    RETURN_IF_ERROR(translate(*block)) << "Translate() for " << label << " failed";
  }
  AddDebugRecord<Record>(frame, inputs);
  return OkStatus();
}

inline bool IsBypassed(uint32_t bypass_word) { return (bypass_word & 1) != 0; }

}  // namespace rezaz

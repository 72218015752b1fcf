#include "rezaz/core/scaler/scaler_dump_records.h"

#include "rezaz/core/post_processing/port_connection_info.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"

namespace rezaz {
namespace {

template <typename Message>
Message* PayloadIf(CamDataDumpMetadata& record) {
  auto* const holder = dynamic_cast<TuningMetadataHolder<Message>*>(&record);
  return holder != nullptr ? &holder->payload : nullptr;
}

}  // namespace

void StampScalerDumpRecords(std::span<const std::shared_ptr<CamDataDumpMetadata>> records, int32_t dump_id,
                            const Node& node, const InputPort& image_input) {
  const auto stamp_setting = [&](zeruzeve::ZseScalerSetting& setting) {
    setting.set_zse_hw_hash_key(dump_id);
    FillPortConnectionInfo(node, image_input, *setting.mutable_port_connection_info());
  };
  for (const std::shared_ptr<CamDataDumpMetadata>& record : records) {
    if (auto* const inputs = PayloadIf<zeruzeve::ZseEjrTrsrOnlineTranslatorInputs>(*record)) {
      inputs->set_zse_hw_hash_key(dump_id);
    } else if (auto* const formatter = PayloadIf<zeruzeve::ZseOutputFormatterOnlineTranslatorInputs>(*record)) {
      formatter->set_zse_hw_hash_key(dump_id);
    } else if (auto* const setting = PayloadIf<zeruzeve::ZseScalerSetting>(*record)) {
      stamp_setting(*setting);
    } else if (auto* const all = PayloadIf<zeruzeve::ScalerNodeMetadata>(*record)) {
      for (auto& entry : *all->mutable_common_zse_settings()) stamp_setting(entry);
      for (auto& entry : *all->mutable_zse_output_formatter()) entry.set_zse_hw_hash_key(dump_id);
      for (auto& entry : *all->mutable_zse()) entry.set_zse_hw_hash_key(dump_id);
    } else {
      LOG(ERROR) << "Metadata dump type is " << record->GetProtoName();
    }
  }
}

}  // namespace rezaz

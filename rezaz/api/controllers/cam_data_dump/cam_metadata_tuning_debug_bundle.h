#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/controllers/cam_data_dump/cam_metadata_bundle.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

// The payload of the holder behind `block`. Fatal when it holds another type.
template <typename Proto>
Proto* GetTuningMetadataProto(TuningMetadata* block) {
  CheckProtoName(block->GetProtoName(), PayloadTypeName<Proto>());
  return &static_cast<TuningMetadataHolder<Proto>*>(block)->payload;
}

// The tuning debug record of a frame, gathered block by block. Implemented in rezaz_iq/cam_data_dump/, which knows
// the schema.
class TuningDebugBundleFiller : public CamMetadataBundle {
 public:
  std::string Fill(int32_t exposure_type) override;
  TuningMetadata* GetOrCreateTuningMetadata(std::string_view name);  // null for a name without a holder type

  template <typename Proto>
  Proto* GetOrCreateMetadataProto(std::string_view name) {
    std::shared_ptr<TuningMetadata>& metadata = tuning_metadata_[std::string(name)];
    if (metadata == nullptr) metadata = std::make_shared<TuningMetadataHolder<Proto>>();
    return GetTuningMetadataProto<Proto>(metadata.get());
  }

 private:
  TuningMetadata* CreateTuningMetadata(std::string_view name);
  StringMap<std::shared_ptr<TuningMetadata>> tuning_metadata_;
};

}  // namespace rezaz

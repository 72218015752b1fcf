// The model data of the bench. The framework sees 0, the logical rear camera; 1, the front camera; and 2, the wide
// alone. Behind 0 stand the wide, the ultra-wide 3, the tele 4 and the wide's virtual twin 5.
#pragma once

#include <vector>

#include "rezaz/products/common/product_model_data.h"

namespace rezaz {

class BenchModelData : public ProductModelData {
 public:
  // Keeps nothing of its argument.
  explicit BenchModelData(const ModelDataSources& sources);

  Span<const uint32_t> GetSupportedMipiFrequencies(const CameraId& camera) const override;
  std::vector<ReadAheadFile> GetReadAheadFiles() const override;
  bool IsRadioExtDisabled() const override { return true; }  // another process chooses the link rates
};

}  // namespace rezaz

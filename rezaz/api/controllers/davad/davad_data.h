#pragma once

#include <cstdint>
#include <vector>

#include "rezaz/api/math/geometry.h"

namespace rezaz {

// The residual grid that the lens-shading controller factors out of the full tables.
class DavadData {
 public:
  enum class Type : uint32_t {
    kLuma = 0,
  };

  // Fatal unless there is one value per cell.
  DavadData(Size size, bool enabled, std::vector<float> values);
  virtual ~DavadData() = default;
  virtual Type GetType() const { return Type::kLuma; }  // the only one in use
  const Size& size() const { return size_; }
  bool enabled() const { return enabled_; }
  const std::vector<float>& data() const { return data_; }  // row-major, width * height values

 private:
  Size size_;
  bool enabled_;
  std::vector<float> data_;
};

using FactoredLscResidual = DavadData;  // as a payload
using LtmCropInfo = RegionOfInterest;

}  // namespace rezaz

#pragma once

#include <string_view>

namespace rezaz {

// A debug message of unknown type.
class TuningMetadata {
 public:
  virtual ~TuningMetadata() = default;
  virtual std::string_view GetProtoName() const = 0;
};

}  // namespace rezaz

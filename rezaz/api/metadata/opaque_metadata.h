// The base of the debug records that travel by name in lists of tuning records. The reader knows the class from the
// name and converts with a checked cast.

#pragma once

namespace rezaz {

class OpaqueMetadata {
 public:
  virtual ~OpaqueMetadata() = default;
};

}  // namespace rezaz

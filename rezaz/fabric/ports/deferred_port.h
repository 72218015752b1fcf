// An output that is chosen later than its consumers are built.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

// The consumers are connected as soon as the output is known, in the order in which they were added. A connection that
// is refused is fatal. Used by one thread, while a graph is built.
class DeferredPort {
 public:
  explicit DeferredPort(std::string name = "<unnamed>") : output_(std::move(name)) {}

  void AddInput(const InputProxy& input);

  // Fatal the second time, and after Connect.
  void SetOutput(const OutputProxy& output);

  // Instead of SetOutput: has the other's output, now or when that is set.
  void Connect(DeferredPort& other);

  bool HasOutput() const { return output_.HasValue(); }

 private:
  struct Connected {};

  std::string DescribeOutput() const;

  std::vector<Deferrable<Connected>> inputs_;  // one for each consumer
  Deferrable<OutputProxy> output_;
};

}  // namespace rezaz

#include "rezaz/fabric/ports/deferred_port.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

void DeferredPort::AddInput(const InputProxy& input) {
  const auto connect = [input](const OutputProxy& output) {
    CHECK_EQ(input.ConnectIfEnabled(output), OkStatus())
        << "Failed to connect PortProxies. Input: " << input << ", output: " << output;
    return Connected();
  };
  inputs_.emplace_back().Compute(connect, output_);
}

void DeferredPort::SetOutput(const OutputProxy& output) {
  CHECK(!output_.IsAssigned()) << "Attempting to set OutputProxy twice. Currently set to: " << DescribeOutput()
                               << ", attempting to set to: " << output;
  output_.Set(output);
}

void DeferredPort::Connect(DeferredPort& other) {
  CHECK(!output_.IsAssigned()) << "Attempting to connect DeferredPort with OutputProxy already set to "
                               << DescribeOutput();
  output_.Follow(other.output_);
}

std::string DeferredPort::DescribeOutput() const { return HasOutput() ? output_.Get().DebugStr() : output_.ToString(); }

}  // namespace rezaz

// The handles by which those who build a graph name the two ends of an edge:
//   PortProxy::ConnectOrDie(sharpness->yuv_image(), scaler->output());
#pragma once

#include <cstdint>
#include <string>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/printable.h"

namespace rezaz {

class InputPort;
class Node;
class OutputPort;

// Names an output of a node. Copied freely; owns nothing.
class OutputProxy : public Printable {
 public:
  // Fatal: a null node or port.
  OutputProxy(Node* node, OutputPort* port, bool enabled = true);

  Node* node() const { return node_; }
  OutputPort* port() const { return port_; }
  bool enabled() const { return enabled_; }
  std::string DebugStr() const override;

 private:
  Node* node_;
  OutputPort* port_;
  bool enabled_;
};

// Names an input of a node. When either side is disabled, connecting succeeds and does nothing.
class InputProxy : public Printable {
 public:
  // Fatal: a null node or port.
  InputProxy(Node* node, InputPort* port, bool enabled = true);

  // Both answer as the node's graph does, and are fatal when the node is in none.
  Status ConnectIfEnabled(const OutputProxy& output) const;
  Status MulticamConnectIfEnabled(const OutputProxy& output, int32_t max_num_followers) const;

  Node* node() const { return node_; }
  InputPort* port() const { return port_; }
  bool enabled() const { return enabled_; }
  std::string DebugStr() const override;

 private:
  Node* node_;
  InputPort* port_;
  bool enabled_;
};

using InputProxyList = absl::InlinedVector<InputProxy, 2>;

// In the order of the list; stops at the first error.
Status ConnectIfEnabled(const InputProxyList& inputs, const OutputProxy& output);

struct PortProxy {
  static Status ConnectIfEnabled(const InputProxy& input, const OutputProxy& output);
  static void ConnectOrDie(const InputProxy& input, const OutputProxy& output);
  static void ConnectOrDie(const InputProxyList& inputs, const OutputProxy& output);
};

}  // namespace rezaz

// Tells the reader of a dump on which path a scaler or the warp engine lies, and what feeds it.
#pragma once

#include "rezaz/fabric/node/node.h"

namespace zeruzeve {
class PortConnectionInfo;
}  // namespace zeruzeve

namespace rezaz {

// Goes by the names of the node and of the port that feeds its `image_input`; what they do not tell stays unset.
void FillPortConnectionInfo(const Node& node, const InputPort& image_input, zeruzeve::PortConnectionInfo& info);

}  // namespace rezaz

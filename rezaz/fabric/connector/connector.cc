#include "rezaz/fabric/connector/connector.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/fabric/ports/input_port.h"
#include "rezaz/fabric/ports/output_port.h"

namespace rezaz {

Status Connector::ConnectPorts(const std::shared_ptr<Connector>& connector, const FrameTypePattern& consumer_pattern) {
  OutputPort& output = *connector->GetOutputPort();
  InputPort& input = *connector->GetInputPort();
  // The output's pointer to the connector comes last: it would dangle when a later step failed.
  const auto connect = [&]() -> Status {
    RETURN_IF_ERROR(input.Connect(connector));
    RETURN_IF_ERROR(output.time_domain_holder().AddConsumer(input.time_domain_holder()));
    RETURN_IF_ERROR(output.IntersectFrameTypePattern(consumer_pattern));
    return output.AddConnector(connector.get());
  };
  RETURN_IF_ERROR(connect()) << "connecting " << output.GetFullInstanceName() << " to " << input.GetFullInstanceName();
  return OkStatus();
}

}  // namespace rezaz

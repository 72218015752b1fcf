// Turns the HLG picture of a still capture into what the JPEG node makes an UltraHDR file of: an SDR picture, a gain
// map and its metadata.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/hlg_to_sdr/hlg_to_sdr_controller.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

class HlgToSdrNode : public Node {
 public:
  static StatusOr<std::shared_ptr<HlgToSdrNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                      std::shared_ptr<Allocator> allocator, Size output_size);
  HlgToSdrNode(std::string_view name, std::shared_ptr<HlgToSdrController> controller,
               std::shared_ptr<Allocator> allocator, Size output_size);

  InputProxy hlg_image() { return {this, &hlg_image_}; }
  OutputProxy sdr_image() { return {this, &sdr_image_}; }
  OutputProxy gainmap() { return {this, &gainmap_}; }
  OutputProxy gainmap_metadata() { return {this, &gainmap_metadata_}; }

  std::string GetClassName() const override { return "HlgToSdrNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  Status Convert(NodeRun& run);

  const std::shared_ptr<HlgToSdrController> hlg_to_sdr_controller_;
  const Size context_size_;
  // For one thread at a time, as are the runs of the node's only group.
  std::shared_ptr<HlgToSdrContext> hlg_to_sdr_context_;

  TypedInputPort<Image> hlg_image_;
  TypedOutputPort<Image> sdr_image_;
  TypedOutputPort<Image> gainmap_;  // Y8 by its pattern, though the images are R_8
  TypedOutputPort<GainmapMetadata> gainmap_metadata_{"gainmap_metadata", hlg_image_};
};

}  // namespace rezaz

// The work that portraits and videos share: one frame through the capture-pipeline library.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "rezaz/controllers/bokeh/bokeh_context.h"
#include "rezaz/murlane/shared_mur_node.h"
#include "rezaz/murlane/utils/amur_controller_utils.h"

namespace rezaz {

// By number, those that have had a context: one may bring another's picture.
using BokehCameras = std::map<uint32_t, BokehCamera>;
using SharedBokehNode = SharedMurNode<BokehCameras>;

class MurlaneBokehContext : public BokehContext {
 public:
  // The node may be without a library node: then nothing is done, and every frame succeeds.
  MurlaneBokehContext(std::shared_ptr<SharedBokehNode> node, const BokehCamera& camera);

  Status Process(const BokehContextInput& input, const BokehContextOutput& output) override;

 private:
  struct ConvertedView;

  void AddMainView(const BokehContextInput& input, const ConvertedView& view, const MurExposureMetadata& exposure,
                   AmurControllerUtils::Items& items);
  void AddSecondView(const BokehView& second, ConvertedView& view, AmurControllerUtils::Items& items)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(shared_->mutex);

  const std::shared_ptr<SharedBokehNode> shared_;
  const StaticPropertyData camera_;
  AmurControllerUtils utils_;
};

// For the controllers' constructors. Fatal when the library does not have the node.
void InitializeBokehLibrary();
// For new contexts.
void MakeBokehNode(SharedBokehNode& made);

}  // namespace rezaz

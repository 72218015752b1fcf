// Votes for the adaptive stream: while a rear wide camera leads, a second one is kept ready where the zoom ratio may
// soon have a use for it. Also says at which zoom ratios the adaptive stream works at all.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "rezaz/api/algo/data_types/activation_vote.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/adaptive_stream/adaptive_stream_records.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {

class ModelSpecificDataController;
class MulticamController;

// A member of its node, used by one thread at a time.
class SecondCameraVoter {
 public:
  static StatusOr<SecondCameraVoter> Make(std::string_view node_name, const DeviceContext& device_context);
  SecondCameraVoter(std::string_view node_name, std::shared_ptr<MulticamController> multicam,
                    std::shared_ptr<ModelSpecificDataController> model_data);

  // Where each camera has a node, whether this camera's speaks for all.
  static bool Speaks(const CameraId& camera);

  // For the node's start and stop. Without a configuration no camera is kept ready. A property can have one stream for
  // the whole session, in that role; a node without one leaves that to another.
  Status Start(const StatusOr<AlwaysOnStreamingConfig>& config, std::optional<ActivationCameraRole> forced_role);
  void Stop();

  // For every request of a camera that leads or could lead.
  void Vote(const CameraId& camera, const MulticamState& state, const CameraMetadata& request, uint32_t request_id);

  // When power must be saved. Does nothing where no ultra-wide is known.
  void WithdrawUltraWide(uint32_t request_id);

  // Only a wide lead has pictures that another camera can help, and only at some zoom ratios.
  bool CanHelp(const MulticamState& state) const;

 private:
  void Send(const ActivationVote& vote);

  std::string node_name_;
  std::shared_ptr<MulticamController> multicam_;
  std::shared_ptr<ModelSpecificDataController> model_data_;
  AlwaysOnStreamingConfig config_;
  std::optional<uint32_t> ultrawide_;  // camera number
  std::optional<uint32_t> tele_;       // camera number
  std::optional<uint32_t> forced_;     // camera number; no request changes its vote
};

}  // namespace rezaz

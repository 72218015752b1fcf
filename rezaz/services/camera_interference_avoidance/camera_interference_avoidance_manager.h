// Knows which clock rates of a camera's link spare the radio: from the modem's extension or, on a device without it,
// from the process that calls the service which the manager offers then. Made by the provider manager.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <tuple>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/services/camera_interference_avoidance/preferred_frequency_provider.h"
#include "rezaz/services/radio_ext_client/radio_ext_client.h"

namespace rezaz {

enum class LinkPhy : uint32_t { kDphy = 0, kCphy = 1 };

// Thread-safe.
class CameraInterferenceAvoidanceManager : public PreferredFrequencyProvider {
 public:
  using LinkPhys = absl::flat_hash_map<CameraId, LinkPhy>;

  // Fatal when the service is declared and cannot be registered. Its registration keeps the manager.
  static std::shared_ptr<CameraInterferenceAvoidanceManager> Create(
      LinkPhys link_phys, std::shared_ptr<ModelSpecificDataController> model_data);

  // For the service.
  void SetPreferredFrequencies(CameraPosition position, LensType lens, ClockType clock,
                               std::vector<uint32_t> frequencies);

  // "vendor.camera.debug.force_preferred_mipi_frequency" wins, an index into the frequencies that the sensor supports.
  // NotFound for a camera without a link and, without the modem's extension, for one that nobody has set.
  StatusOr<PreferredFrequencies> GetPreferredFrequencies(const CameraId& camera_id, ClockType clock) override;

 private:
  using Key = std::tuple<CameraPosition, LensType, ClockType>;

  CameraInterferenceAvoidanceManager(LinkPhys link_phys, std::shared_ptr<ModelSpecificDataController> model_data);
  StatusOr<std::vector<uint32_t>> FindFrequencies(const CameraId& camera, ClockType clock);

  const LinkPhys link_phys_;
  const std::shared_ptr<ModelSpecificDataController> model_data_;
  const android::sp<RadioExtClient> radio_ext_client_;  // null on a device without it

  Mutex mutex_;
  std::map<Key, std::vector<uint32_t>> preferred_frequencies_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz

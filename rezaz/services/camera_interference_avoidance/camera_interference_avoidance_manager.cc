/*
 * Answers which frequencies a camera's link should use, and in which unit. A query first looks at
 * the debug property, then at the camera's link, and then gets the frequencies from the modem's
 * client if there is one, or else from a map. Other processes fill that map through the binder
 * service, whose calls are checked, translated to position, lens and clock, and stored. The map is
 * the state that the two sides share, under mutex_; the rest is fixed at construction.
 */
#include "rezaz/services/camera_interference_avoidance/camera_interference_avoidance_manager.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <utility>

#include "absl/memory/memory.h"
#include "platform/android/services/interference_avoidance.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

namespace camera_ext = aidl::vendor::vorivu::camera_ext;
using camera_ext::CameraSelector;
using RadioClock = RadioExtClient::RadioClock;

// Read again at each query, so a change takes effect without a restart. It concerns the MIPI clock
// only.
constexpr Property<int32_t> kForcedFrequency{"vendor.camera.debug.force_preferred_mipi_frequency", -1,
                                             "an index into the link rates of a sensor; -1: the radio chooses"};

// By the selector.
constexpr std::pair<CameraPosition, LensType> kSelectedCameras[] = {
    {CameraPosition::kRear, LensType::kNormal},       {CameraPosition::kRear, LensType::kWide},
    {CameraPosition::kRear, LensType::kTele},         {CameraPosition::kFront, LensType::kNormal},
    {CameraPosition::kFrontInner, LensType::kNormal}, {CameraPosition::kFrontOuter, LensType::kNormal},
};

std::string_view ClockTypeToString(ClockType clock) {
  return clock == ClockType::kMipi ? "mipi" : clock == ClockType::kDbr ? "dbr" : "unknown_clock_type";
}

// Names the position and lens, which together with the clock are the key of the stored
// frequencies, so the message tells what would have to be set.
std::string Describe(const CameraId& camera) {
  const ModuleSpec& module = camera.GetModuleSpec();
  return StrCat("camera position: ", CameraPositionToString(module.position),
                ", lens_type: ", LensTypeToString(module.lens_type));
}

// Any process that the system lets call it may set frequencies.
class CameraInterferenceAvoidance : public camera_ext::BnCameraInterferenceAvoidance {
 public:
  // Shares ownership, so the manager cannot go away while a binder call may still reach it.
  explicit CameraInterferenceAvoidance(std::shared_ptr<CameraInterferenceAvoidanceManager> manager)
      : manager_(std::move(manager)) {}

  // The enums arrive as plain numbers and may hold values without a name, so both are checked
  // before use. A refused call changes nothing.
  ndk::ScopedAStatus setPreferredFrequencies(CameraSelector camera, camera_ext::ClockType clockType,
                                             const std::vector<int32_t>& frequencies) override {
    // The selector is an index into kSelectedCameras: 2 means the rear tele camera. With six rows,
    // -1 and 6 are the nearest values refused.
    const int64_t selector = EnumToValue(camera);
    const bool known_clock = clockType == camera_ext::ClockType::MIPI || clockType == camera_ext::ClockType::DBR;
    if (selector < 0 || selector >= std::ssize(kSelectedCameras) || !known_clock) {
      return ndk::ScopedAStatus::fromExceptionCode(EX_ILLEGAL_ARGUMENT);
    }
    const auto& [position, lens] = kSelectedCameras[selector];
    // The cast carries the number over, so ClockType must keep the same values as the interface's
    // enum. The braces build the list from a range, converting each int32_t to uint32_t.
    manager_->SetPreferredFrequencies(position, lens, static_cast<ClockType>(clockType),
                                      {frequencies.begin(), frequencies.end()});
    return ndk::ScopedAStatus::ok();
  }

 private:
  const std::shared_ptr<CameraInterferenceAvoidanceManager> manager_;
};

// For the DBR clock the link does not matter, so it is decided first. On a D-PHY link both sources
// use the same unit. On a C-PHY link they differ: the modem's numbers are kMipiCphy, those set
// through the service kMipiCphyHalf.
PreferredFrequencyUnit UnitOf(ClockType clock, LinkPhy phy, bool from_modem) {
  if (clock == ClockType::kDbr) return PreferredFrequencyUnit::kDbr;
  if (clock != ClockType::kMipi) return PreferredFrequencyUnit::kUnknown;
  if (phy == LinkPhy::kDphy) return PreferredFrequencyUnit::kMipiDphy;
  return from_modem ? PreferredFrequencyUnit::kMipiCphy : PreferredFrequencyUnit::kMipiCphyHalf;
}

// The index must not be negative; the caller checks that. With the rates {700, 800}, index 1 gives
// 800 and index 2 an error. An index that does not fit is an error rather than a fallback, so a
// mistyped property is noticed.
StatusOr<uint32_t> GetForcedFrequency(const CameraId& camera, int32_t index, Span<const uint32_t> supported) {
  if (supported.empty()) {
    return InternalErrorBuilder() << "Supported MIPI frequencies are empty for camera " << CameraIdToString(camera)
                                  << " but a force index was provided.";
  }
  if (index >= std::ssize(supported)) {
    return InternalErrorBuilder() << "Forced MIPI frequency index " << index
                                  << " is out of bounds for supported frequencies (size: " << supported.size()
                                  << ") for camera " << CameraIdToString(camera);
  }
  return supported[index];
}

}  // namespace

std::shared_ptr<CameraInterferenceAvoidanceManager> CameraInterferenceAvoidanceManager::Create(
    LinkPhys link_phys, std::shared_ptr<ModelSpecificDataController> model_data) {
  // The constructor is private, which rules out std::make_shared; the unique pointer is turned
  // into a shared one.
  const std::shared_ptr<CameraInterferenceAvoidanceManager> manager =
      absl::WrapUnique(new CameraInterferenceAvoidanceManager(std::move(link_phys), std::move(model_data)));
  const std::string instance = std::string(CameraInterferenceAvoidance::descriptor) + "/default";
  // A service that the device does not declare cannot be registered. The manager is still returned
  // and can answer from the modem or the property.
  if (!AServiceManager_isDeclared(instance.c_str())) {
    LOG(INFO) << instance << " VINTF is not declared; no need to start.";
    return manager;
  }
  LOG(INFO) << "Starting " << instance;
  // The manager is complete before this point, since calls can come in on other threads as soon as
  // the service is added.
  const auto service = ndk::SharedRefBase::make<CameraInterferenceAvoidance>(manager);
  if (AServiceManager_addService(service->asBinder().get(), instance.c_str()) != EX_NONE) {
    LOG(FATAL) << "Failed to start Camera HAL Interference Avoidance Service: "
               << FailedPreconditionError("Failed to add " + instance);
  }
  return manager;
}

// The initializer of radio_ext_client_ reads the member model_data_, because the parameter has
// been moved from by then. This relies on model_data_ being declared before radio_ext_client_ in
// the class.
CameraInterferenceAvoidanceManager::CameraInterferenceAvoidanceManager(
    LinkPhys link_phys, std::shared_ptr<ModelSpecificDataController> model_data)
    : link_phys_(std::move(link_phys)),
      model_data_(std::move(model_data)),
      radio_ext_client_(model_data_->IsRadioExtDisabled() ? nullptr : android::sp<RadioExtClient>::make()) {}

void CameraInterferenceAvoidanceManager::SetPreferredFrequencies(CameraPosition position, LensType lens,
                                                                 ClockType clock, std::vector<uint32_t> frequencies) {
  const MutexLock lock(mutex_);
  // Replaces the earlier list instead of adding to it. An empty list is stored as well and later
  // counts as an answer, not as NotFound.
  preferred_frequencies_[{position, lens, clock}] = std::move(frequencies);
}

StatusOr<PreferredFrequencies> CameraInterferenceAvoidanceManager::GetPreferredFrequencies(const CameraId& camera_id,
                                                                                           ClockType clock) {
  std::optional<uint32_t> forced;
  // Done before the link is looked up, so a bad index is reported as an internal error even for a
  // camera without a link.
  if (const int32_t index = kForcedFrequency.Get(); clock == ClockType::kMipi && index >= 0) {
    ASSIGN_OR_RETURN(forced, GetForcedFrequency(camera_id, index, model_data_->GetSupportedMipiFrequencies(camera_id)));
  }
  // Needed for a forced frequency too, because the unit depends on the link. The map never changes
  // after construction, so no lock is taken.
  const auto link = link_phys_.find(camera_id);
  if (link == link_phys_.end()) {
    return NotFoundErrorBuilder() << "No phy info found for " << Describe(camera_id);
  }
  PreferredFrequencies preferred = {.unit = UnitOf(clock, link->second, static_cast<bool>(radio_ext_client_))};
  if (forced) {
    preferred.frequencies = {*forced};
  } else {
    ASSIGN_OR_RETURN(preferred.frequencies, FindFrequencies(camera_id, clock));
  }
  return preferred;
}

StatusOr<std::vector<uint32_t>> CameraInterferenceAvoidanceManager::FindFrequencies(const CameraId& camera,
                                                                                    ClockType clock) {
  // The modem knows cameras by id, whereas the map below knows them by position and lens, so two
  // cameras alike in both share an entry there. The lock is not held during this call, so a slow
  // answer does not block the service.
  if (radio_ext_client_) {
    return radio_ext_client_->GetPreferredCameraFreq(CameraIdToString(camera),
                                                     clock == ClockType::kDbr ? RadioClock::kDbr : RadioClock::kMipi);
  }
  const ModuleSpec& module = camera.GetModuleSpec();
  const MutexLock lock(mutex_);
  const auto found = preferred_frequencies_.find({module.position, module.lens_type, clock});
  // The list is copied into the result while the lock is still held; a later call to the service
  // cannot change what the caller received.
  if (found != preferred_frequencies_.end()) return found->second;
  return NotFoundErrorBuilder() << "No preferred frequencies found for " << Describe(camera)
                                << " and clock type: " << ClockTypeToString(clock);
}

}  // namespace rezaz

#include "rezaz/api/algo/data_types/roi_tracking_types.h"

namespace rezaz_api {

std::ostream& operator<<(std::ostream& os, RoiTrackingRequest request) {
  switch (request) {
    case RoiTrackingRequest::kIdle: return os << "No tracking request";
    case RoiTrackingRequest::kStart: return os << "Start Tracking request";
    case RoiTrackingRequest::kStop: return os << "Stop Tracking request";
    case RoiTrackingRequest::kUpdate: return os << "Update Roi request";
    case RoiTrackingRequest::kHold: return os << "Hold Roi request";
  }
  return os << "Unknown roi tracking request " << static_cast<uint32_t>(request);
}

std::ostream& operator<<(std::ostream& os, RoiTrackingInitiator initiator) {
  switch (initiator) {
    case RoiTrackingInitiator::kUnknown: return os << "Unknown initiated tracking request";
    case RoiTrackingInitiator::kAf: return os << "AF initiated tracking request";
    case RoiTrackingInitiator::kAe: return os << "AE initiated tracking request";
    case RoiTrackingInitiator::kAiZoom: return os << "AiZoom initiated tracking request";
    case RoiTrackingInitiator::kZirAf: return os << "ZIR with AF region initiated tracking request";
    case RoiTrackingInitiator::kZirAe: return os << "ZIR with AE region initiated tracking request";
    case RoiTrackingInitiator::kZirAfAe: return os << "ZIR with AF + AE regions initiated tracking request";
    case RoiTrackingInitiator::kZirAwb: return os << "ZIR with AWB region initiated tracking request";
  }
  return os << "Unspecified roi tracking initiator " << static_cast<uint32_t>(initiator);
}

std::ostream& operator<<(std::ostream& os, const std::optional<RoiTrackingMode>& mode) {
  if (!mode) return os << "None";
  switch (*mode) {
    case RoiTrackingMode::kOpticalFlow: return os << "Optical Flow Tracker";
    case RoiTrackingMode::kGyro: return os << "Gyro Tracker";
    case RoiTrackingMode::kTemplate: return os << "Template Tracker";
    case RoiTrackingMode::kMachineLearning: return os << "Machine Learning Tracker";
    case RoiTrackingMode::kHybrid: return os << "Hybrid Tracker";
  }
  return os << "Unknown roi tracking mode " << static_cast<uint32_t>(*mode);
}

}  // namespace rezaz_api

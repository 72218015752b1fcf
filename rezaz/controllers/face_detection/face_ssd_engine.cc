#include "rezaz/controllers/face_detection/face_ssd_engine.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

using rezaz_api::DetectedFace;
using rezaz_api::FaceAttributeType;
using zova::face::driver::DetectorImage;
using zova::face::driver::DetectorOutput;
using zova::face::driver::DetectorStaticMetadata;
using zova::face::driver::Track;

constexpr Property<bool> kFullRate{"vendor.camera.debug.enable_30fps_facessd", true,
                                   "false: faces are detected 15 times a second instead of 30"};
constexpr Property<int32_t> kFramesToDump{"vendor.camera.debug.dump_last_n_face_detection_input_frame", 0,
                                          "images that the face detector keeps for a dump"};
constexpr Property<bool> kProfileRate{"vendor.camera.debug.enable_facessd_frame_rate_profiling", false,
                                      "the log says how often faces are detected"};
constexpr Property<int32_t> kProfileInterval{"vendor.camera.debug.set_facessd_frame_rate_profiling_interval_seconds", 1,
                                             "seconds between the lines of enable_facessd_frame_rate_profiling"};

constexpr int32_t kNominalPowerState = 2;  // of a detector at work

// The types of the library's attributes.
constexpr int32_t kAgeAttribute = 0;
constexpr int32_t kPetAttribute = 1;  // value 0: a cat, 1: a dog
constexpr int32_t kUnknownAttribute = -1;

FaceAttributeType ToAttributeType(int32_t type) {
  constexpr int32_t kLastKnown = 8;
  if (type == kAgeAttribute) return FaceAttributeType::kAge;
  const bool is_published = type > kPetAttribute && type <= kLastKnown;
  return FaceAttributeType{is_published ? type - 1 : kUnknownAttribute};
}

// The detector's boxes have a third of the face around it on each side.
RectF InnerBox(const Track& track) {
  const float margin_x = (track.x1 - track.x0) / 5;
  const float margin_y = (track.y1 - track.y0) / 5;
  const auto [left, right] = std::minmax({track.x0 + margin_x, track.x1 - margin_x});
  const auto [top, bottom] = std::minmax({track.y0 + margin_y, track.y1 - margin_y});
  return {left, top, right, bottom};
}

DetectedFace ToFace(const Track& track) {
  DetectedFace face = {.id = track.id + 1,  // 0 would read as "no face"
                       .rectangle = InnerBox(track),
                       .score = track.score / 10,
                       .tilt = track.tilt,
                       .pan = track.pan,
                       .roll = track.roll};
  for (size_t i = 0; i + 3 <= track.landmarks.size(); i += 3) {
    face.landmarks.push_back({track.landmarks[i], track.landmarks[i + 1], track.landmarks[i + 2]});
  }
  for (const auto& attribute : track.attributes) {
    face.attributes.push_back({ToAttributeType(attribute.type), attribute.confidence, attribute.value});
  }
  return face;
}

std::vector<DetectedFace> ToFaces(const std::vector<Track>& tracks) {
  std::vector<DetectedFace> faces;
  for (const Track& track : tracks) faces.push_back(ToFace(track));
  return faces;
}

// `uncovered` has the visible part of each face.
std::vector<DetectedFace> ToFaces(const std::vector<Track>& tracks, const std::vector<Track>& uncovered) {
  if (tracks.size() != uncovered.size()) {
    LOG(WARNING) << "Face Detection: Uncovered result size != frontal result size";
    return {};
  }
  std::vector<DetectedFace> faces = ToFaces(tracks);
  for (size_t i = 0; i < faces.size(); ++i) faces[i].uncovered_rectangle = InnerBox(uncovered[i]);
  return faces;
}

// Where the head of an uncovered face shows.
void AddUncovered(const std::vector<Track>& uncovered, std::vector<DetectedFace>& heads) {
  for (const Track& track : uncovered) {
    const auto head = std::ranges::find(heads, track.id + 1, &DetectedFace::id);
    if (head != heads.end()) head->uncovered_rectangle = InnerBox(track);
  }
}

FaceDetections ToDetections(const DetectorOutput& output) {
  FaceDetections found = {
      .reused = output.reused, .faces = ToFaces(output.faces, output.uncovered), .heads = ToFaces(output.heads)};
  AddUncovered(output.uncovered, found.heads);
  for (const Track& pet : output.pets) {
    const auto kind = std::ranges::find(pet.attributes, kPetAttribute, &zova::face::driver::FaceAttribute::type);
    if (kind == pet.attributes.end()) continue;
    const float value = std::trunc(kind->value);
    if (value == 0) found.cats.push_back(ToFace(pet));
    if (value == 1) found.dogs.push_back(ToFace(pet));
  }
  return found;
}

StatusOr<DetectorStaticMetadata> MakeStaticMetadata(const FaceDetectionSpecification& specification) {
  if (specification.position == CameraPosition::kRemote) {
    return InvalidArgumentError("Face Detection: Unrecognized camera position");
  }
  const double half_diagonal = std::hypot(specification.sensor_size.width, specification.sensor_size.height) / 2;
  const double field_of_view = std::atan(half_diagonal / specification.focal_length) * 360 / std::numbers::pi;
  if (specification.image_size.width < 1 || specification.image_size.height < 1 || !(field_of_view > 0)) {
    return InvalidArgumentErrorBuilder()
           << "Face Detection: Failed to create valid static metadata from specification: image "
           << specification.image_size << ", field of view " << field_of_view;
  }
  return DetectorStaticMetadata{
      .camera_position = specification.position == CameraPosition::kRear ? DetectorStaticMetadata::kRearCamera
                                                                         : DetectorStaticMetadata::kFrontCamera,
      .width = specification.image_size.width,
      .height = specification.image_size.height,
      .field_of_view = static_cast<float>(field_of_view),
      .frame_rate_cap = kFullRate.Get() ? 30.f : 15.f,
      .frames_to_dump = kFramesToDump.Get(),
      .cluster_id = 0,
      .power_state = kNominalPowerState,
      .engine_cache_size = specification.engine_cache_size,
      .reads_descriptors = specification.fd_inference,
  };
}

}  // namespace

StatusOr<std::unique_ptr<FaceDetectionEngineFaceSsd>> FaceDetectionEngineFaceSsd::Create(
    const FaceDetectionSpecification& specification, Detector* detector) {
  ASSIGN_OR_RETURN(const StaticMetadata metadata, MakeStaticMetadata(specification));
  std::unique_ptr<FaceDetectionEngineFaceSsd> engine(new FaceDetectionEngineFaceSsd(detector, metadata));
  if (detector != nullptr) RETURN_IF_ERROR(engine->Start());
  return engine;
}

FaceDetectionEngineFaceSsd::FaceDetectionEngineFaceSsd(Detector* detector, const StaticMetadata& metadata)
    : detector_(detector), highest_frame_rate_(metadata.frame_rate_cap), metadata_(metadata) {
  if (!kProfileRate.Get()) return;
  profiler_ = CommonProfilerAdapter::Create(vorivu::camera_common::Profiler::kLogFrameRate);
  profiler_->SetFrameRateInterval(kProfileInterval.Get());
}

Status FaceDetectionEngineFaceSsd::Start() {
  if (!detector_->UpdateStaticMetadata(metadata_) || !detector_->Reset()) {
    return InternalError("Face Detection: the detector could not be prepared for the session");
  }
  detector_->SetDebugLogging(kEnableFaceDetectionDebuggingLog.Get());
  return OkStatus();
}

FaceDetectionEngineFaceSsd::~FaceDetectionEngineFaceSsd() {
  if (detector_ != nullptr) detector_->ReleaseResources();
}

StatusOr<FaceDetections> FaceDetectionEngineFaceSsd::Process(const FaceDetectionContextInput& input) {
  const PerfTrace trace(0, "FaceDetectionEngineFaceSsd::Process");
  if (detector_ == nullptr) return FaceDetections{.reused = true};
  // A cool phone has a limit too, which must not lift that of the property.
  const float frame_rate_cap =
      std::min(input.throttle.frame_rate_limit().value_or(metadata_.frame_rate_cap), highest_frame_rate_);
  if (frame_rate_cap != metadata_.frame_rate_cap) {
    LOG(INFO) << "Face Detection: Face ssd module update the fps cap from " << metadata_.frame_rate_cap << " to "
              << frame_rate_cap;
    metadata_.frame_rate_cap = frame_rate_cap;
    if (!detector_->UpdateStaticMetadata(metadata_)) return InternalError("Face Detection: the fps cap was refused");
  }
  if (input.image == nullptr || input.image->buffers().empty()) {
    return FailedPreconditionError("Face Detection: input image is not valid.");
  }
  if (profiler_ != nullptr) profiler_->TickFrameRate("FaceSsd engine");

  DetectorImage image;
  std::unique_ptr<Image::MappedImage> mapping;  // until the detector is done
  if (metadata_.reads_descriptors) {
    image.descriptor = input.image->buffers().front()->GetFd();
  } else {
    ASSIGN_OR_RETURN(mapping, Image::MappedImage::Make(*input.image), "Face Detection: Failed to map the YUV buffer");
    ASSIGN_OR_RETURN(const MappedComponent luma, GetComponentFor(*mapping, ImageFormat::ComponentContent::kLuma));
    ASSIGN_OR_RETURN(const MappedComponent chroma, GetComponentFor(*mapping, ImageFormat::ComponentContent::kCb));
    image = {.width = input.image->GetWidth(),
             .height = input.image->GetHeight(),
             .luma = luma.address,
             .chroma = chroma.address,
             .luma_stride = luma.component.row_stride_bytes,
             .chroma_stride = chroma.component.row_stride_bytes};
  }
  return ToDetections(detector_->Detect(image, {.ae_values = input.ae_values}));
}

}  // namespace rezaz

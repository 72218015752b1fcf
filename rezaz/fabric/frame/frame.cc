/*
 * Implements what frames share whatever holds their payload: the checks before typed access, the
 * default answers about routing, and the text for logs. The templates in the header call the
 * checks here first and cast the untyped payload pointer only after an OK status. The casts are
 * therefore only as right as these checks.
 */
#include "rezaz/fabric/frame/frame.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {

Frame::~Frame() = default;

// Plain frames are asked on every hand-out of a request, so the two errors are made once.
StatusOr<const Frame::MulticamState*> Frame::GetMulticamState() const {
  static const Status kUnavailable = UnavailableError("MulticamState not available at Frame base class.");
  return kUnavailable;
}

StatusOr<const MulticamRoutingInfo*> Frame::GetMulticamRoutingInfo() const {
  static const Status kUnavailable = UnavailableError("MulticamRoutingInfo not available at Frame base class.");
  return kUnavailable;
}

StatusOr<const RelFrame*> Frame::GetMulticamPayload(MulticamRole role) const {
  ASSIGN_OR_RETURN(const MulticamFrameBundle* bundle, GetPayload<MulticamFrameBundle>());
  const bool known_role = role == MulticamRole::kLeader || role == MulticamRole::kFollower;
  const auto index = static_cast<size_t>(role);
  // The role is the index: a bundle of one frame answers kLeader (0), while kFollower (1) is not
  // below the size 1 and gives the error.
  if (!known_role || index >= bundle->size()) {
    return InternalErrorBuilder() << "Lead or follower frame for multicam_role=" << EnumToValue(role)
                                  << " is not bundled with multicam frame";
  }
  return &(*bundle)[index];
}

Status Frame::CheckPayload(PayloadTypeId wanted) const {
  // Comes before the type check, so a drop asked for a wrong type still reports that it is a drop.
  if (is_frame_drop_) return FailedPreconditionError("This Frame is a drop");
  if (GetPayloadTypeId() != wanted) return FailedPreconditionError("This Frame is not the right type");
  if (GetPayloadBase() == nullptr) return InternalError("Payload is nullptr");
  return OkStatus();
}

Status Frame::CheckMetadataSource(bool is_metadata_source) const {
  if (is_frame_drop_) return FailedPreconditionError("frame is drop, unable to convert to MetadataSource");
  if (!is_metadata_source) return FailedPreconditionError("Payload is not convertible to MetadataSource");
  return OkStatus();
}

// The field is_frame_drop is taken from IsUsable, so a frame whose payload failed prints true as
// well, while one still pending prints false.
std::string FrameToString(const Frame& frame) {
  const auto text_of = [](const Printable* object) { return object != nullptr ? object->DebugStr() : "nullptr"; };
  return BuildRezazDebugStr("Frame", {{"absolute_frame_number", StrCat(frame.GetAbsoluteFrameNumber())},
                                      {"original_frame_number", StrCat(frame.GetOriginalFrameNumber())},
                                      {"is_frame_drop", frame.IsUsable() ? "false" : "true"},
                                      {"time_domain", text_of(frame.GetTimeDomain().get())},
                                      {"frame_type", text_of(frame.GetFrameType())}});
}

}  // namespace rezaz

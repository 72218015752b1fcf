// What a frame was tuned for, as the messages that the interpolation, the debug GUI and the data dump take. Every field
// is written, also one that is zero.
#pragma once

#include "rezaz/api/tuning/tuning_point.h"
#include "rezaz/api/tuning/use_case.h"

namespace zeruzeve {
class LevelCoordinates;
class StreamInfo;
class UseCase;
}  // namespace zeruzeve

namespace rezaz {

struct TuningStreamInfo;

void FillLevelCoordinatesProto(const TuningCoordinates& coordinates, zeruzeve::LevelCoordinates* proto);
TuningCoordinates FromLevelCoordinatesProto(const zeruzeve::LevelCoordinates& proto);

void ToUseCaseProto(const UseCase& use_case, zeruzeve::UseCase* proto);
void ToStreamInfoProto(const TuningStreamInfo& stream_info, zeruzeve::StreamInfo* proto);

}  // namespace rezaz

/*
 * Hands out contexts that accept any input and answer each frame with a default result, leaving
 * the response metadata untouched. Nothing is kept between frames, so a flush has nothing to drop
 * and sessions cannot affect one another.
 */
#include "rezaz/controllers/simple_3a/simple_auto_scene_detection_controller.h"

namespace rezaz {
namespace {

class SimpleAutoSceneDetectionContext : public AutoSceneDetectionContext {
 public:
  Status ParseInputs(AsdControllerInput&) override { return OkStatus(); }
  StatusOr<AsdResult> Process(const AsdControllerInput&, ResultMetadata, const NodePerformanceAnalyzer&) override {
    return AsdResult();
  }
  Status Flush() override { return OkStatus(); }
};

}  // namespace

StatusOr<std::unique_ptr<AutoSceneDetectionContext>> SimpleAutoSceneDetectionController::ConfigureForSession(
    const ControllerRequirements&, const AsdConfigData&) {
  return std::make_unique<SimpleAutoSceneDetectionContext>();
}

}  // namespace rezaz

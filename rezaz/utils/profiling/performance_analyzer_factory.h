// Decides how much a session records about itself. CameraPerformanceAnalyzer::Create is defined beside it.
#pragma once

namespace rezaz {

enum class PerformanceAnalyzerKind {
  kNoOp,
  kLite,  // statistics for telemetry
  kFull,  // also every frame, and report files
};

// Lite on "user" builds; elsewhere full, unless an experiment flag or a property says otherwise. Logs the choice.
PerformanceAnalyzerKind SelectPerformanceAnalyzer();

}  // namespace rezaz

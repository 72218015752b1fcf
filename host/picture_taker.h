// Takes the pictures that a command line asks for, writes them and reports each on standard output.
#pragma once

#include "host/camera_service.h"
#include "host/options.h"

namespace host {

// Returns the exit status. When the camera stops answering, it ends the process itself.
int TakePictures(const CameraService& service, const Options& options);

}  // namespace host

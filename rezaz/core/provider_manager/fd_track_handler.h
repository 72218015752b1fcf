// An aid for finding leaks of file descriptors.
#pragma once

namespace rezaz {

// From now on signal 50 writes every open descriptor, and where it was opened, to /data/vendor/camera/fdtrack_dump.
// Failures are logged. A second call does nothing.
void InstallFdTrackHandler();

}  // namespace rezaz

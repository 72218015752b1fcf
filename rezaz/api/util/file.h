// Paths, directories and whole files. Errors name the path and carry the code of their errno.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "rezaz/api/status/status.h"

namespace google::protobuf {
class Message;
class MessageLite;
}  // namespace google::protobuf

namespace rezaz {

// Where a path of the device lies on this machine: under the root "ro.vendor.camera.root", which is unset
// on a phone. Goes once around each absolute path where it is opened, except under /dev and /proc. The
// other functions here take real paths.
std::string DevicePath(std::string_view path);

// Exactly one "/" between parts; empty parts are skipped.
std::string JoinPathParts(std::initializer_list<std::string_view> parts);
template <typename... Parts>
std::string JoinPath(const Parts&... parts) {
  return JoinPathParts({std::string_view(parts)...});
}

// What follows the last "/".
std::string_view Basename(std::string_view path);

// What follows the last "." of the file's name; empty without one.
std::string_view Extension(std::string_view name);

// Makes missing parents too. An existing directory is OK.
Status RecursivelyCreateDir(const std::string& path);

StatusOr<std::string> ReadFile(const std::string& path);

// DataLoss when the file does not parse.
Status ReadBinaryProto(const std::string& path, google::protobuf::MessageLite* message);

// The writers write a new file beside the old one and rename it: readers never see half a file, and a
// failure leaves the old one as it was. Without `overwrite`, an existing file is AlreadyExists.
Status WriteFileAtomically(const std::string& path, std::string_view content, bool overwrite = true);
Status WriteBinaryProto(const std::string& path, const google::protobuf::MessageLite& message);
Status WriteTextProto(const std::string& path, const google::protobuf::Message& message, bool overwrite);

}  // namespace rezaz

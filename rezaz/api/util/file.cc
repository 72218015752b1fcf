/*
 * Joins and splits paths, creates directories, and reads and writes whole files, with protobuf
 * messages layered on top. Both message writers serialize into memory first and then pass through
 * WriteFileAtomically, so a message that cannot be serialized touches no file. System call
 * failures become a Status through FileError, which depends on errno being still that of the
 * failed call.
 */
#include "rezaz/api/util/file.h"

#include <absl/cleanup/cleanup.h>
#include <fcntl.h>
#include <google/protobuf/message.h>
#include <google/protobuf/text_format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <system_error>

#include "platform/android/properties.h"
#include "platform/android/utils.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

constexpr mode_t kDirectoryMode = 0775;
constexpr mode_t kFileMode = 0666;

// The default argument reads errno at the moment of the call, so a caller must let no other system
// call come between the failure and this one, or pass a saved number.
Status FileError(std::string_view action, const std::string& path, int error_number = errno) {
  return StatusFromErrno(error_number,
                         StrCat("Failed to ", action, " ", path, ": ", std::generic_category().message(error_number)));
}

bool IsDirectory(const std::string& path) {
  struct stat info{};
  return stat(path.c_str(), &info) == 0 && S_ISDIR(info.st_mode);
}

}  // namespace

std::string DevicePath(std::string_view path) {
  return JoinPath(android::base::GetProperty("ro.vendor.camera.root", ""), path);
}

std::string JoinPathParts(std::initializer_list<std::string_view> parts) {
  std::string path;
  for (std::string_view part : parts) {
    if (part.empty()) continue;
    // The first part keeps its leading slash, or stays relative without one. For "/" and "a", the
    // path is stripped to nothing, gets its "/" back and ends as "/a".
    if (!path.empty()) {
      while (path.ends_with('/')) path.pop_back();
      while (part.starts_with('/')) part.remove_prefix(1);
      path += '/';
    }
    path += part;
  }
  return path;
}

std::string_view Basename(std::string_view path) {
  const size_t slash = path.rfind('/');
  return slash == std::string_view::npos ? path : path.substr(slash + 1);
}

std::string_view Extension(std::string_view name) {
  // Cuts the directories off first, else "/a.d/b" would yield "d/b".
  name = Basename(name);
  const size_t dot = name.rfind('.');
  return dot == std::string_view::npos ? std::string_view() : name.substr(dot + 1);
}

Status RecursivelyCreateDir(const std::string& path) {
  size_t end = 0;
  do {
    // Starting one past the last slash skips the leading one: "/a/b" gives "/a", then "/a/b" when
    // no slash is left.
    end = path.find('/', end + 1);
    const std::string directory = path.substr(0, end);
    if (mkdir(directory.c_str(), kDirectoryMode) == 0) continue;
    // Saved because the stat in IsDirectory may overwrite errno. Asking after the failed mkdir
    // also accepts a directory that someone else has just made.
    const int error_number = errno;
    if (!IsDirectory(directory)) return FileError("create", directory, error_number);
  } while (end != std::string::npos);
  return OkStatus();
}

StatusOr<std::string> ReadFile(const std::string& path) {
  if (access(path.c_str(), R_OK) != 0) return FileError("open", path);
  std::string content;
  if (!android::base::ReadFileToString(path, &content, /*follow_symlinks=*/true)) return FileError("read", path);
  return content;
}

Status ReadBinaryProto(const std::string& path, google::protobuf::MessageLite* message) {
  ASSIGN_OR_RETURN(const std::string content, ReadFile(path));
  return message->ParseFromString(content) ? OkStatus() : DataLossError("Failed to parse " + path);
}

Status WriteFileAtomically(const std::string& path, std::string_view content, bool overwrite) {
  // The thread's id keeps concurrent writers of one path apart.
  const std::string temporary = StrCat(path, ".tmp", gettid());
  const int fd = open(temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, kFileMode);
  if (fd < 0) return FileError("open", path);
  // Runs on each return below. After a rename the temporary name is gone and unlink does nothing;
  // after a link it removes the second name and the content stays under `path`.
  const absl::Cleanup clean_up = [&] {
    close(fd);
    unlink(temporary.c_str());
  };
  // The data is flushed before the file gets its final name, so that a crash does not leave that
  // name on missing content.
  if (!android::base::WriteFully(fd, content.data(), content.size()) || fdatasync(fd) != 0) {
    return FileError("write", path);
  }
  // Unlike rename, link refuses to replace a file.
  const int result = overwrite ? rename(temporary.c_str(), path.c_str()) : link(temporary.c_str(), path.c_str());
  // FileError reads errno before the clean-up's close and unlink can change it.
  return result == 0 ? OkStatus() : FileError("create", path);
}

Status WriteBinaryProto(const std::string& path, const google::protobuf::MessageLite& message) {
  std::string content;
  // A message that lacks required fields is refused here.
  if (!message.IsInitialized() || !message.SerializeToString(&content)) {
    return InvalidArgumentError("Failed to serialize the content of " + path);
  }
  return WriteFileAtomically(path, content);
}

Status WriteTextProto(const std::string& path, const google::protobuf::Message& message, bool overwrite) {
  std::string content;
  if (!google::protobuf::TextFormat::PrintToString(message, &content)) {
    return InvalidArgumentError("Failed to serialize the content of " + path);
  }
  return WriteFileAtomically(path, content, overwrite);
}

}  // namespace rezaz

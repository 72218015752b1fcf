// Binder within one process: the service manager, references, death notices, statuses and parcels. A call on an
// interface is a plain virtual call on the served object, on the caller's thread. Everything but a single status or
// parcel is thread-safe.
//
// Interface methods take inputs by value or const reference, hand their result out through a last pointer argument,
// which is never null, and return a ScopedAStatus.
#pragma once

#include <sys/types.h>

#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <variant>

struct AIBinder;
struct AIBinder_DeathRecipient;
struct AStatus;
struct AParcel;

using binder_status_t = int32_t;
enum : binder_status_t {
  STATUS_OK = 0,
  STATUS_UNKNOWN_ERROR = INT32_MIN,
  STATUS_FAILED_TRANSACTION = INT32_MIN + 2,
  STATUS_UNEXPECTED_NULL = INT32_MIN + 8,
  STATUS_NO_MEMORY = -ENOMEM,
  STATUS_INVALID_OPERATION = -ENOSYS,
  STATUS_BAD_VALUE = -EINVAL,
  STATUS_NAME_NOT_FOUND = -ENOENT,
  STATUS_DEAD_OBJECT = -EPIPE,
  STATUS_NOT_ENOUGH_DATA = -ENODATA,
};

using binder_exception_t = int32_t;
enum : binder_exception_t {
  EX_NONE = 0,
  EX_SECURITY = -1,
  EX_BAD_PARCELABLE = -2,
  EX_ILLEGAL_ARGUMENT = -3,
  EX_NULL_POINTER = -4,
  EX_ILLEGAL_STATE = -5,
  EX_UNSUPPORTED_OPERATION = -7,
  EX_SERVICE_SPECIFIC = -8,
  EX_TRANSACTION_FAILED = -129,
};

extern "C" {
// Service manager. Results are new references; names are instance names such as "android.x.IX/default".
binder_exception_t AServiceManager_addService(AIBinder* binder, const char* instance);  // 0: registered or replaced
AIBinder* AServiceManager_checkService(const char* instance);                           // null at once when absent
// Blocks while the instance is declared and not registered; null when it is neither.
AIBinder* AServiceManager_waitForService(const char* instance);
bool AServiceManager_isDeclared(const char* instance);

void AIBinder_incStrong(AIBinder* binder);
void AIBinder_decStrong(AIBinder* binder);
bool AIBinder_isAlive(const AIBinder* binder);
uid_t AIBinder_getCallingUid();
binder_status_t AIBinder_getExtension(AIBinder* binder, AIBinder** extension);  // a new reference, or null
binder_status_t AIBinder_setExtension(AIBinder* binder, AIBinder* extension);
void AIBinder_setMinSchedulerPolicy(AIBinder* binder, int policy, int priority);  // recorded only

// Callbacks run without any lock of the binder. Each link calls `on_unlinked` exactly once: when it is undone, after
// `on_died`, when the recipient is deleted, or when the object goes. Inside `on_died` the link no longer exists.
using AIBinder_DeathRecipient_onBinderDied = void (*)(void* cookie);
using AIBinder_DeathRecipient_onBinderUnlinked = void (*)(void* cookie);
AIBinder_DeathRecipient* AIBinder_DeathRecipient_new(AIBinder_DeathRecipient_onBinderDied on_died);
void AIBinder_DeathRecipient_setOnUnlinked(AIBinder_DeathRecipient* recipient,
                                           AIBinder_DeathRecipient_onBinderUnlinked on_unlinked);
// Waits for the recipient's running callback, except on the binder thread.
void AIBinder_DeathRecipient_delete(AIBinder_DeathRecipient* recipient);
// STATUS_DEAD_OBJECT for a dead binder.
binder_status_t AIBinder_linkToDeath(AIBinder* binder, AIBinder_DeathRecipient* recipient, void* cookie);
binder_status_t AIBinder_unlinkToDeath(AIBinder* binder, AIBinder_DeathRecipient* recipient, void* cookie);

void ABinderProcess_startThreadPool();
bool ABinderProcess_isThreadPoolStarted();
// Never returns.
[[noreturn]] void ABinderProcess_joinThreadPool();

AStatus* AStatus_newOk();
AStatus* AStatus_fromStatus(binder_status_t status);
AStatus* AStatus_fromExceptionCode(binder_exception_t exception);
AStatus* AStatus_fromExceptionCodeWithMessage(binder_exception_t exception, const char* message);
AStatus* AStatus_fromServiceSpecificErrorWithMessage(int32_t error, const char* message);
void AStatus_delete(AStatus* status);
bool AStatus_isOk(const AStatus* status);
binder_status_t AStatus_getStatus(const AStatus* status);
binder_exception_t AStatus_getExceptionCode(const AStatus* status);
int32_t AStatus_getServiceSpecificError(const AStatus* status);
const char* AStatus_getMessage(const AStatus* status);
const char* AStatus_getDescription(const AStatus* status);  // freed with AStatus_deleteDescription
void AStatus_deleteDescription(const char* description);

// An int32 is 4 little-endian bytes. A byte array is its length (-1 for null), then its bytes padded with zeros to a
// multiple of four. Positions outside the data are STATUS_BAD_VALUE, reads past its end STATUS_NOT_ENOUGH_DATA.
AParcel* AParcel_create();
void AParcel_delete(AParcel* parcel);
int32_t AParcel_getDataSize(const AParcel* parcel);
int32_t AParcel_getDataPosition(const AParcel* parcel);
binder_status_t AParcel_setDataPosition(const AParcel* parcel, int32_t position);
binder_status_t AParcel_writeInt32(AParcel* parcel, int32_t value);
binder_status_t AParcel_readInt32(const AParcel* parcel, int32_t* value);
binder_status_t AParcel_writeByteArray(AParcel* parcel, const int8_t* data, int32_t length);
using AParcel_byteArrayAllocator = bool (*)(void* array_data, int32_t length, int8_t** buffer);
binder_status_t AParcel_readByteArray(const AParcel* parcel, void* array_data, AParcel_byteArrayAllocator allocator);
binder_status_t AParcel_marshal(const AParcel* parcel, uint8_t* buffer, size_t start, size_t length);
binder_status_t AParcel_unmarshal(AParcel* parcel, const uint8_t* buffer, size_t length);
}  // extern "C"

namespace ndk {

class SpAIBinder {  // one strong reference
 public:
  SpAIBinder() = default;
  explicit SpAIBinder(AIBinder* binder) : binder_(binder) {}  // takes the reference over
  SpAIBinder(const SpAIBinder& other) : binder_(other.binder_) {
    if (binder_) AIBinder_incStrong(binder_);
  }
  SpAIBinder(SpAIBinder&& other) noexcept : binder_(std::exchange(other.binder_, nullptr)) {}
  ~SpAIBinder() {
    if (binder_) AIBinder_decStrong(binder_);
  }
  SpAIBinder& operator=(SpAIBinder other) noexcept {
    std::swap(binder_, other.binder_);
    return *this;
  }
  AIBinder* get() const { return binder_; }
  friend bool operator==(const SpAIBinder& a, const SpAIBinder& b) { return a.binder_ == b.binder_; }

 private:
  AIBinder* binder_ = nullptr;
};

// The outcome of a call.
class ScopedAStatus {
 public:
  explicit ScopedAStatus(AStatus* status = nullptr) : status_(status) {}
  static ScopedAStatus ok() { return ScopedAStatus(AStatus_newOk()); }
  static ScopedAStatus fromStatus(binder_status_t s) { return ScopedAStatus(AStatus_fromStatus(s)); }
  static ScopedAStatus fromExceptionCode(binder_exception_t e) { return ScopedAStatus(AStatus_fromExceptionCode(e)); }
  static ScopedAStatus fromExceptionCodeWithMessage(binder_exception_t e, const char* message) {
    return ScopedAStatus(AStatus_fromExceptionCodeWithMessage(e, message));
  }
  static ScopedAStatus fromServiceSpecificErrorWithMessage(int32_t error, const char* message) {
    return ScopedAStatus(AStatus_fromServiceSpecificErrorWithMessage(error, message));
  }
  AStatus* get() const { return status_.get(); }
  bool isOk() const { return status_ != nullptr && AStatus_isOk(get()); }
  binder_status_t getStatus() const { return AStatus_getStatus(get()); }
  binder_exception_t getExceptionCode() const { return AStatus_getExceptionCode(get()); }
  int32_t getServiceSpecificError() const { return AStatus_getServiceSpecificError(get()); }
  const char* getMessage() const { return AStatus_getMessage(get()); }
  std::string getDescription() const;  // "(null status)" without a status
 private:
  struct Deleter {
    void operator()(AStatus* status) const { AStatus_delete(status); }
  };
  std::unique_ptr<AStatus, Deleter> status_;
};

struct DeathRecipientDeleter {
  void operator()(AIBinder_DeathRecipient* recipient) const { AIBinder_DeathRecipient_delete(recipient); }
};

using ScopedAIBinder_DeathRecipient = std::unique_ptr<AIBinder_DeathRecipient, DeathRecipientDeleter>;

struct ParcelDeleter {
  void operator()(AParcel* parcel) const { AParcel_delete(parcel); }
};

using ScopedAParcel = std::unique_ptr<AParcel, ParcelDeleter>;

// Owns a descriptor.
class ScopedFileDescriptor {
 public:
  explicit ScopedFileDescriptor(int fd = -1) : fd_(fd) {}
  ScopedFileDescriptor(ScopedFileDescriptor&& other) noexcept : fd_(other.release()) {}
  ScopedFileDescriptor& operator=(ScopedFileDescriptor&& other) noexcept {
    set(other.release());
    return *this;
  }
  ~ScopedFileDescriptor() { set(-1); }
  int get() const { return fd_; }
  void set(int fd);  // closes the one it held
  [[nodiscard]] int release() { return std::exchange(fd_, -1); }
  ScopedFileDescriptor dup() const;

 private:
  int fd_;
};

class SharedRefBase : public std::enable_shared_from_this<SharedRefBase> {
 public:
  virtual ~SharedRefBase() = default;
  template <typename T, typename... Args>
  static std::shared_ptr<T> make(Args&&... args) {
    return std::make_shared<T>(std::forward<Args>(args)...);
  }
  template <typename T>
  std::shared_ptr<T> ref() {
    return std::static_pointer_cast<T>(shared_from_this());
  }
};

// Carries one binder for its whole life, whose address identifies it and whose strong references keep it alive.
class ICInterface : public SharedRefBase {
 public:
  ICInterface();
  ~ICInterface() override;
  SpAIBinder asBinder();  // fatal unless the object is owned by a shared pointer
  static std::shared_ptr<ICInterface> FromBinder(AIBinder* binder);  // the object behind a binder; null for null
 private:
  std::unique_ptr<AIBinder> binder_;
};

// Base of every interface class I, which also defines `static constexpr char descriptor[]`.
template <typename I>
class Interface : public ICInterface {
 public:
  static std::shared_ptr<I> fromBinder(const SpAIBinder& binder) {
    return std::dynamic_pointer_cast<I>(ICInterface::FromBinder(binder.get()));
  }
};

// A tagged union of AIDL; Tag value n selects alternative n, std::monostate where a tag is not in use.
template <typename TagType, typename... Alternatives>
class Union {
 public:
  using Tag = TagType;
  Tag getTag() const { return static_cast<Tag>(value_.index()); }
  template <Tag tag>
  const auto& get() const {
    return std::get<static_cast<size_t>(tag)>(value_);
  }
  template <Tag tag>
  auto& get() {
    return std::get<static_cast<size_t>(tag)>(value_);
  }
  template <Tag tag, typename... Args>
  void set(Args&&... args) {
    value_.template emplace<static_cast<size_t>(tag)>(std::forward<Args>(args)...);
  }

 private:
  std::variant<Alternatives...> value_;
};

}  // namespace ndk

namespace platform {
void DeclareService(const std::string& instance);  // adds the instance to the device manifest
void RemoveService(const std::string& instance);   // takes back the registration and the declaration
// Marks the binder and its extension dead, unregisters them and returns when their death recipients have run on the
// binder thread. Calls on the object still work.
void KillBinder(AIBinder* binder);
// Tasks run in order on one thread. Services call back there, since their callers hold locks during calls.
void RunOnBinderThread(std::function<void()> task);
void DrainBinderThread();                                  // returns when every task queued so far has run
std::pair<int, int> MinSchedulerPolicy(AIBinder* binder);  // policy, priority; 0, 0 when never set

class ScopedCallingUid {  // what AIBinder_getCallingUid answers on this thread
 public:
  explicit ScopedCallingUid(uid_t uid);
  ~ScopedCallingUid();
  ScopedCallingUid(const ScopedCallingUid&) = delete;
  ScopedCallingUid& operator=(const ScopedCallingUid&) = delete;

 private:
  uid_t old_uid_;
};

}  // namespace platform

// The mutex, its locks and the condition variable that the compiler checks. Their own header shows how to use them.
#pragma once

#include "platform/thread/mutex.h"
#include "rezaz/api/time/time.h"  // for the timeouts

namespace rezaz {

using platform::CondVar, platform::Mutex, platform::MutexLock, platform::ReaderLock, platform::SharedMutex;

}  // namespace rezaz

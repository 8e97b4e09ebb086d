#pragma once

#include <cerrno>
#include <csignal>

namespace platform {

// Lets writes to somebody who has just gone fail, for one scope of this thread, instead of ending the host. The XCB
// library needs it, for displays end, too.
class ScopedBrokenPipes {
public:
    ScopedBrokenPipes() {
        sigset_t pending;
        sigpending(&pending);
        wasPending_ = sigismember(&pending, SIGPIPE);
        sigemptyset(&signal_);
        sigaddset(&signal_, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &signal_, &before_);
    }
    ~ScopedBrokenPipes() {
        const timespec now = {};
        while (!wasPending_ && sigtimedwait(&signal_, nullptr, &now) < 0 && errno == EINTR) {
        }
        pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    }
    ScopedBrokenPipes(const ScopedBrokenPipes&) = delete;
    ScopedBrokenPipes& operator=(const ScopedBrokenPipes&) = delete;

private:
    sigset_t signal_, before_;
    bool wasPending_;
};

}  // namespace platform

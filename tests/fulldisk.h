#pragma once

#include <sys/resource.h>

#include <csignal>

// While it lives, no file of this process grows beyond a size: what is written then fails as on a full disk.
class FullDisk {
public:
    explicit FullDisk(rlim_t largestFile) : signal_(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &usual_);
        const rlimit small{largestFile, usual_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &usual_);
        std::signal(SIGXFSZ, signal_);
    }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    void (*signal_)(int);
    rlimit usual_;
};

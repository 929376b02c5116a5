#pragma once

#include <sys/resource.h>

#include <csignal>

namespace kq {

// Simulates a full disk: while this object exists, no file of this process can grow beyond `room` bytes.
class FullDisk {
  public:
    explicit FullDisk(rlim_t room = 0) {
        std::signal(SIGXFSZ, SIG_IGN);
        ::getrlimit(RLIMIT_FSIZE, &usual);
        const rlimit full{room, usual.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &full);
    }
    ~FullDisk() { ::setrlimit(RLIMIT_FSIZE, &usual); }
    FullDisk(const FullDisk&) = delete;

  private:
    rlimit usual{};
};

}  // namespace kq

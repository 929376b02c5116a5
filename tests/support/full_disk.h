#pragma once

#include <sys/resource.h>

#include <csignal>

namespace kq {

// As long as it is there no file of this process may grow beyond `room` bytes, as on a full disk.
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

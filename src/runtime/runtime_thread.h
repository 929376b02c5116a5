#pragma once

#include <pthread.h>

#include <thread>

#include "runtime/runtime.h"

namespace kq {

// A runtime in its own thread, for work that must never delay the voice, like large messages and pictures.
// Each object belongs to one of the two threads, and they communicate with `post`. The destructor also
// destroys unfinished tasks.
class RuntimeThread {
  public:
    // `name` is the thread's name, with at most 15 bytes
    explicit RuntimeThread(const char* name) : thread([this] { runtime.run(); }) {
        runtime.post([name] { pthread_setname_np(pthread_self(), name); });
    }
    ~RuntimeThread() { stop(); }
    // Stops the thread, so that nothing runs any more. The destructor destroys unfinished tasks.
    void stop() {
        runtime.stop();
        if (thread.joinable()) thread.join();
    }
    RuntimeThread(const RuntimeThread&) = delete;

    Runtime runtime;

  private:
    std::thread thread;
};

}  // namespace kq

#pragma once

#include <pthread.h>

#include <thread>

#include "runtime/runtime.h"

namespace kq {

// A runtime with a thread of its own, for what must never be before the voice: large messages, pictures.
// State belongs to one of the two threads; they talk by post(). Tasks under way end with the object.
class RuntimeThread {
  public:
    explicit RuntimeThread(const char* name) : thread([this] { runtime.run(); }) {  // at most 15 bytes
        runtime.post([name] { pthread_setname_np(pthread_self(), name); });
    }
    ~RuntimeThread() { stop(); }
    // Tasks under way end with the object, but nothing runs any more.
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

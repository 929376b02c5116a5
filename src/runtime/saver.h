#pragma once

#include <functional>

#include "runtime/semaphore.h"

namespace kq {

// Stores a value that changes often. There is only one write at a time, and it always stores the newest
// version. Runtime thread only.
template <class T>
class Saver {
  public:
    // `write` runs on the thread pool.
    Saver(Runtime& runtime, std::function<Result<>(const T&)> write)
        : runtime(runtime), write(std::move(write)) {}

    // Waits until this version or a newer one is stored.
    Task<> save(T version) {
        take(std::move(version));
        return save();
    }

    // These two functions together do the same as `save(version)`: `take` remembers a new version, and
    // `save()` stores the newest version that was remembered.
    void take(T version) {
        newest = std::move(version);
        ++number;
    }
    Task<> save() {
        const auto wanted = number;
        auto turn = co_await writing.take(runtime);
        if (stored >= wanted) co_return Result<>();
        const auto taken = number;
        CO_TRY(co_await runtime.on_pool([write = write, content = newest] { return write(content); }));
        stored = taken;
        co_return Result<>();
    }

  private:
    Runtime& runtime;
    const std::function<Result<>(const T&)> write;
    Semaphore writing{1};
    T newest;
    std::uint64_t number = 0, stored = 0;
};

}  // namespace kq

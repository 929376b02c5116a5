#pragma once

#include <vector>

#include "runtime/debouncer.h"
#include "runtime/saver.h"

namespace kq {

// Writes the user's choices to files in the background. The program applies a choice at once and does not
// wait for the disk. Only one file is written at a time, and only its newest version. So a slow disk blocks
// at most one thread of the thread pool. Runtime thread only.
class Keeper {
  public:
    explicit Keeper(Runtime& runtime) : runtime(runtime) {}
    Keeper(const Keeper&) = delete;

    // Adds a file. Call the returned function with each new version. `write` stores the version and runs on
    // the thread pool.
    template <class T>
    std::function<void(T)> file(std::function<Result<>(const T&)> write) {
        auto saver = std::make_shared<Saver<T>>(runtime, std::move(write));
        files.push_back([saver] { return saver->save(); });
        return [this, saver](T version) {
            saver->take(std::move(version));
            changes.act(runtime, [this] { return store(); });
        };
    }

    // Waits until everything is stored. Fails if a file cannot be stored.
    Task<> finish();

    // Reports why a file could not be stored. After that, the program tries again every few seconds, and
    // reports no other error until all files are stored.
    std::function<void(const Error&)> tell = [](auto&) {};

  private:
    Task<> store();

    Runtime& runtime;
    // each function stores a file's newest version if it has changed
    std::vector<std::function<Task<>()>> files;
    Semaphore turns{1};
    Debouncer changes, tries;
    bool is_stuck = false;
};

}  // namespace kq

#pragma once

#include <vector>

#include "runtime/debouncer.h"
#include "runtime/saver.h"

namespace kq {

// Stores the user's choices. A choice applies at once, and is written when the disk is ready. Only the newest
// version of a file is written, and only one file at a time. So a slow disk never blocks more than one thread
// of the pool. Runtime thread only.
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

    // Called with the reason if something cannot be stored. It is called again only after everything was
    // stored in between.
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

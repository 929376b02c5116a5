#pragma once

#include <vector>

#include "runtime/one_for_all.h"
#include "runtime/saver.h"

namespace kq {

// Stores what the user chooses. A choice counts at once, and is written as soon as the disk takes it. Only
// the newest version is written, one file after the other, so that a slow disk never holds more than one
// thread of the pool. Runtime thread only.
class Keeper {
  public:
    explicit Keeper(Runtime& runtime) : runtime(runtime) {}
    Keeper(const Keeper&) = delete;

    // Adds a file. The returned function takes each new version; `write` then stores it and runs on the pool.
    template <class T>
    std::function<void(T)> file(std::function<Result<>(const T&)> write) {
        auto saver = std::make_shared<Saver<T>>(runtime, std::move(write));
        files.push_back([saver] { return saver->save(); });
        return [this, saver](T version) {
            saver->take(std::move(version));
            changes.act(runtime, [this] { return store(); });
        };
    }

    // Done when everything is stored, or when a file could not be stored: then it gives the error.
    Task<> finish();

    // Called with the reason when something cannot be stored, but not again until everything is stored.
    std::function<void(const Error&)> tell = [](auto&) {};

  private:
    Task<> store();

    Runtime& runtime;
    std::vector<std::function<Task<>()>> files;  // each stores the newest version of a file if necessary
    Turns turns{1};
    OneForAll changes, tries;
    bool is_stuck = false;
};

}  // namespace kq

#pragma once

#include <vector>

#include "runtime/one_for_all.h"
#include "runtime/saver.h"

namespace kq {

// Whatever the user chooses counts at once, and is stored as soon as the disk takes it: the newest version
// alone, one file after the other, so that a slow disk never holds more than one thread of the pool. Runtime
// thread only.
class Keeper {
  public:
    explicit Keeper(Runtime& runtime) : runtime(runtime) {}
    Keeper(const Keeper&) = delete;

    // Gives the function that keeps a new version. `write` runs on the pool.
    template <class T>
    std::function<void(T)> file(std::function<Result<>(const T&)> write) {
        auto saver = std::make_shared<Saver<T>>(runtime, std::move(write));
        files.push_back([saver] { return saver->save(); });
        return [this, saver](T version) {
            saver->take(std::move(version));
            changes.act(runtime, [this] { return store(); });
        };
    }

    // Done when everything is stored, or could not be.
    Task<> finish();

    // Hears why something is not stored, once until everything is.
    std::function<void(const Error&)> tell = [](auto&) {};

  private:
    Task<> store();

    Runtime& runtime;
    std::vector<std::function<Task<>()>> files;  // each stores its newest version, unless that is done
    Turns turns{1};
    OneForAll changes, tries;
    bool is_stuck = false;
};

}  // namespace kq

#pragma once

#include <optional>
#include <string>

#include "base/files.h"
#include "runtime/runtime.h"

namespace kq {

// A cache of pictures on the disk, one file for each. When they take more space than the budget, the least
// recently used ones are deleted. A picture that cannot be written is not kept.
class PictureFolder {
  public:
    PictureFolder(Runtime& runtime, fs::path folder, std::uint64_t budget)
        : runtime(runtime), folder(std::move(folder)), budget(budget), written_since_cleanup(budget) {}
    PictureFolder(const PictureFolder&) = delete;

    // Reads a picture. nullopt = there is none, or its file is empty.
    boost::asio::awaitable<std::optional<std::string>> read(std::string name);
    boost::asio::awaitable<void> keep(std::string name, std::string bytes);
    boost::asio::awaitable<void> forget(std::string name);

  private:
    Runtime& runtime;
    const fs::path folder;
    const std::uint64_t budget;
    std::uint64_t written_since_cleanup;  // bytes written since the last check of the budget
};

}  // namespace kq

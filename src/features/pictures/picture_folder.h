#pragma once

#include <optional>
#include <string>

#include "base/files.h"
#include "runtime/runtime.h"

namespace kq {

// Pictures that stay from one run of the program to the next: one file each in a folder of their own. When
// they take more than the budget, those go that nobody has asked for longest. What cannot be written is not
// kept.
class PictureFolder {
  public:
    PictureFolder(Runtime& runtime, fs::path folder, std::uint64_t budget)
        : runtime(runtime), folder(std::move(folder)), budget(budget), not_weighed(budget) {}
    PictureFolder(const PictureFolder&) = delete;

    boost::asio::awaitable<std::optional<std::string>> read(std::string name);  // an empty file is none
    boost::asio::awaitable<void> keep(std::string name, std::string bytes);
    boost::asio::awaitable<void> forget(std::string name);

  private:
    Runtime& runtime;
    const fs::path folder;
    const std::uint64_t budget;
    std::uint64_t not_weighed;  // bytes written since the folder was last brought within its budget
};

}  // namespace kq

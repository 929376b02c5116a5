#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

namespace kq {

// An empty folder for one test. It is deleted afterwards.
struct TemporaryFolder {
    std::filesystem::path path;
    explicit TemporaryFolder(const std::filesystem::path& parent = std::filesystem::temp_directory_path()) {
        auto name = (parent / "kq-test-XXXXXX").string();
        path = ::mkdtemp(name.data());
    }
    ~TemporaryFolder() { std::filesystem::remove_all(path); }
    TemporaryFolder(const TemporaryFolder&) = delete;
};

}  // namespace kq

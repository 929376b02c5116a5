#pragma once

#include <mutex>

#include "base/files.h"

namespace kq {

// A JSON file of one owner that changes often: however many workers write it, the newest content is there in
// the end.
class NewestFile {
  public:
    NewestFile(fs::path folder_, std::string name_) : folder(std::move(folder_)), name(std::move(name_)) {}

    void set(Json newest) {
        std::lock_guard guard(content_lock);
        content = std::move(newest);
        ++version;
    }

    // On the pool. Succeeds when what was set before the call is on the disk.
    Result<> write() {
        std::lock_guard one_writer(writing);
        Json newest;
        unsigned number;
        {
            std::lock_guard guard(content_lock);
            if (version == written) return {};
            newest = content;
            number = version;
        }
        TRY(write_json_file(folder, name, newest));
        written = number;
        return {};
    }

  private:
    const fs::path folder;
    const std::string name;
    std::mutex writing, content_lock;
    Json content;
    unsigned version = 0, written = 0;
};

}  // namespace kq

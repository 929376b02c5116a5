#include "server/forwarding_unit.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>

namespace kq {

ForwardingUnit::ForwardingUnit(Runtime& runtime, const std::string& script, std::function<void(Json)> heard) {
    int to_it[2], from_it[2];
    if (::pipe2(to_it, O_CLOEXEC) != 0 || ::pipe2(from_it, O_CLOEXEC) != 0) return;
    process = ::fork();
    if (process == 0) {
        ::dup2(to_it[0], STDIN_FILENO);
        ::dup2(from_it[1], STDOUT_FILENO);
        ::execlp("node", "node", script.c_str(), nullptr);
        ::_exit(127);
    }
    ::close(to_it[0]);
    ::close(from_it[1]);
    orders = to_it[1];
    reader = std::thread([&runtime, heard = std::move(heard), file = ::fdopen(from_it[0], "r")] {
        char* line = nullptr;
        std::size_t room = 0;
        for (ssize_t size; (size = ::getline(&line, &room, file)) > 0;)
            if (auto said = parse_json({line, std::size_t(size)}))
                runtime.post([heard, said = std::move(*said)] { heard(said); });
        std::free(line);
        std::fclose(file);
    });
}

ForwardingUnit::~ForwardingUnit() {
    ::close(orders);  // the child process ends when its input is closed
    if (reader.joinable()) reader.join();
    if (process > 0) ::waitpid(process, nullptr, 0);
}

void ForwardingUnit::tell(const Json& order) {
    auto line = json_text(order) + "\n";
    for (std::size_t sent = 0; sent < line.size();) {
        auto size = ::write(orders, line.data() + sent, line.size() - sent);
        if (size <= 0) return;
        sent += std::size_t(size);
    }
}

}  // namespace kq

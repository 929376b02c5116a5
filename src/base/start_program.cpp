#include "base/start_program.h"

#include <fcntl.h>
#include <spawn.h>
#include <unistd.h>

#include <csignal>
#include <system_error>
#include <utility>

namespace kq {

Result<pid_t> start_program(std::vector<std::string> words, Streams streams) {
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    for (auto [stream, given] :
         {std::pair(STDIN_FILENO, streams.in), {STDOUT_FILENO, streams.out}, {STDERR_FILENO, streams.errors}})
        if (given >= 0)
            posix_spawn_file_actions_adddup2(&files, given, stream);
        else
            posix_spawn_file_actions_addopen(&files, stream, "/dev/null", O_RDWR, 0);
    // The new process would also inherit files that libraries have left open. So close all files except the
    // three standard streams.
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setflags(&attributes,
                             POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    pid_t process = 0;
    int error = ::posix_spawnp(&process, arguments[0], &files, &attributes, arguments.data(), environ);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
    if (error != 0) return fail(words[0] + ": " + std::generic_category().message(error));
    return process;
}

}  // namespace kq

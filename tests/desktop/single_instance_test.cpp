#include "desktop/single_instance.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <future>

#include "support/temporary_folder.h"

namespace kq {
namespace {

using Role = SingleInstance::Role;

TEST(SingleInstance, a_later_start_hands_its_arguments_over_and_the_place_is_free_again_at_the_end) {
    TemporaryFolder folder;
    {
        SingleInstance first(folder.path, folder.path / "x", {});
        ASSERT_EQ(first.role, Role::first);

        // The user starts the program a second time, in another desktop session. The first process does not
        // accept connections yet, so the second one must wait for it.
        auto second = std::async(std::launch::async, [&] {
            return SingleInstance(folder.path, folder.path / "y",
                                  {"tkqserver://host?password=ä", "--autostart"})
                .role;
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        std::promise<std::vector<std::string>> heard;
        first.listen([&](std::vector<std::string> arguments) {
            heard.set_value(std::move(arguments));
            return true;
        });
        EXPECT_EQ(heard.get_future().get(),
                  (std::vector<std::string>{"tkqserver://host?password=ä", "--autostart"}));
        EXPECT_EQ(second.get(), Role::handed_over);

        // The user has copied the data folder, and starts the program with the copy. The copied lock file
        // must not prevent the start.
        TemporaryFolder copy;
        fs::copy_file(folder.path / "talvori-kq.lock", copy.path / "talvori-kq.lock");
        EXPECT_EQ(SingleInstance(copy.path, copy.path / "x", {}).role, Role::first);
    }
    EXPECT_EQ(SingleInstance(folder.path, folder.path / "x", {}).role, Role::first);
}

TEST(SingleInstance, a_full_disk_hides_no_running_program) {
    TemporaryFolder folder;
    SingleInstance first(folder.path, folder.path / "x", {});
    fs::resize_file(folder.path / "talvori-kq.lock", 0);
    first.listen([](auto) { return true; });
    EXPECT_EQ(SingleInstance(folder.path, folder.path / "x", {}).role, Role::handed_over);
}

TEST(SingleInstance, a_replaced_or_removed_lock_file_hides_no_running_program) {
    TemporaryFolder folder;
    const auto file = folder.path / "talvori-kq.lock";
    SingleInstance first(folder.path, folder.path / "x", {});
    first.listen([](auto) { return true; });
    const auto name = read_file(file).value();
    auto is_back = [&] {
        for (int tries = 0; tries < 200 && read_file(file) != name; ++tries)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return SingleInstance(folder.path, folder.path / "y", {}).role == Role::handed_over;
    };
    for (int times : {1, 2}) {
        write_file(file, "the door of another computer").value();
        EXPECT_TRUE(is_back()) << times;
        fs::remove(file);
        EXPECT_TRUE(is_back()) << times;
    }
}

TEST(SingleInstance, a_start_that_comes_at_the_end_gets_the_place) {
    TemporaryFolder folder;
    std::optional<SingleInstance> first(std::in_place, folder.path, folder.path / "x",
                                        std::vector<std::string>());
    std::promise<void> refused;
    first->listen([&, is_first = true](auto) mutable {
        if (std::exchange(is_first, false)) refused.set_value();
        return false;
    });
    auto second = std::async(std::launch::async,
                             [&] { return SingleInstance(folder.path, folder.path / "x", {"a"}).role; });
    refused.get_future().wait();
    first.reset();
    EXPECT_EQ(second.get(), Role::first);
}

TEST(SingleInstance, the_door_opens_again_when_all_file_handles_were_in_use) {
    TemporaryFolder folder;
    SingleInstance first(folder.path, folder.path / "x", {});
    first.listen([](auto) { return true; });
    auto start = [&] { return SingleInstance(folder.path, folder.path / "x", {"a"}).role; };
    ASSERT_EQ(start(), Role::handed_over);
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    (folder.path / "x").string().copy(address.sun_path, sizeof address.sun_path - 1);
    int guest = ::socket(AF_UNIX, SOCK_STREAM, 0);
    rlimit full{3, usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &full);
    ASSERT_EQ(::connect(guest, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    // Send valid JSON. With invalid JSON the parser would throw an exception, and the sanitizer would report
    // this as a crash, because the process has no free file descriptor at this moment.
    EXPECT_EQ(::write(guest, "{}", 2), 2);
    ::close(guest);
    // For a moment the first process has no free file descriptor, so it cannot accept the next connection.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    ::setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_EQ(start(), Role::handed_over);
}

TEST(SingleInstance, one_that_hangs_can_be_ended_by_the_next_start) {
    TemporaryFolder folder;
    int ready[2];
    ASSERT_EQ(::pipe(ready), 0);
    const pid_t hangs = ::fork();
    if (hangs == 0) {
        std::signal(SIGTERM, SIG_IGN);
        SingleInstance first(folder.path, folder.path / "x", {});
        (void)!::write(ready[1], "!", 1);
        for (;;) ::pause();
    }
    char mark;
    ASSERT_EQ(::read(ready[0], &mark, 1), 1);
    SingleInstance next(folder.path, folder.path / "y", {});
    EXPECT_EQ(next.role, Role::no_answer);
    next.end_first();
    int status = 0;
    EXPECT_EQ(::waitpid(hangs, &status, 0), hangs);
    EXPECT_EQ(WTERMSIG(status), SIGKILL);
    EXPECT_EQ(SingleInstance(folder.path, folder.path / "y", {}).role, Role::first);
}

// Simulates a lock file that is locked by an unknown process. A child process locks the file and ends. The
// file stays locked, because this test still has it open. But Linux names only the child process, which no
// longer exists, as the owner of the lock.
TEST(SingleInstance, a_holder_of_the_lock_that_is_not_found_runs_elsewhere) {
    TemporaryFolder folder;
    const int lock = ::open((folder.path / "talvori-kq.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    const pid_t taker = ::fork();
    if (taker == 0) ::_exit(::flock(lock, LOCK_EX));
    ::waitpid(taker, nullptr, 0);
    EXPECT_EQ(SingleInstance(folder.path, folder.path / "x", {}).role, Role::elsewhere);
    ::close(lock);
    EXPECT_EQ(SingleInstance(folder.path, folder.path / "x", {}).role, Role::first);
}

}  // namespace
}  // namespace kq

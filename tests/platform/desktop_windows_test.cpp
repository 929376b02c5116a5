#include "platform/desktop_windows.h"

#include <gmock/gmock.h>

#include <fstream>

#include "platform/own_screen.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

// Starts another program. It is a copy of "sleep" with a different name.
struct OtherProgram {
    OtherProgram(const std::filesystem::path& file, const char* called) {
        std::filesystem::copy_file("/bin/sleep", file);
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0) return;
        process = ::fork();
        if (process == 0) {
            ::execl(file.c_str(), called, "60", nullptr);
            ::_exit(127);
        }
        ::close(ends[1]);
        char none;
        while (::read(ends[0], &none, 1) > 0);  // waits until `execl` has started the program
        ::close(ends[0]);
        auto arguments = "/proc/" + std::to_string(process) + "/cmdline";
        // waits until "/proc" also shows the arguments of the new process
        while (std::ifstream(arguments).get() == EOF);
    }
    ~OtherProgram() {
        ::kill(process, SIGKILL);
        ::waitpid(process, nullptr, 0);
    }
    pid_t process = 0;
};

TEST(DesktopWindows, AreThoseOfOtherProgramsFromTheTop) {
    OwnScreen screen;
    EXPECT_TRUE(read_desktop_windows().empty()) << "without a window manager";

    TemporaryFolder folder;
    constexpr auto windows_path = R"(Z:\Games\Half Life\hl.exe)";
    OtherProgram player(folder.path / "player", "anything.exe"),
        loader(folder.path / "wine64-preloader", windows_path);
    // simulates an update that replaces the running program's file
    std::filesystem::remove(folder.path / "player");

    ScreenClient client;
    std::vector<std::uint32_t> stack;
    auto open = [&](std::uint32_t process, const char* name_key, std::string_view title) {
        auto window = client.open_window();
        if (process) client.set(window, "_NET_WM_PID", XCB_ATOM_CARDINAL, {process});
        if (!title.empty()) client.set(window, name_key, XCB_ATOM_STRING, title);
        stack.push_back(window);
    };
    open(player.process, "WM_NAME", "B\xE4r");  // in Latin-1
    open(player.process, "_NET_WM_NAME", "");
    open(::getpid(), "_NET_WM_NAME", "Our own");
    open(0, "_NET_WM_NAME", "Nobody's");
    open(0x7fffffff, "_NET_WM_NAME", "Of a program that has ended");
    open(loader.process, "_NET_WM_NAME", "Über");
    stack.push_back(1);  // this window no longer exists: it has closed since the list was made
    client.set(client.root, "_NET_CLIENT_LIST_STACKING", XCB_ATOM_WINDOW, stack);

    EXPECT_THAT(read_desktop_windows(), testing::ElementsAre(DesktopWindow{windows_path, "Über"},
                                                             DesktopWindow{folder.path / "player", "Bär"}));
}

}  // namespace
}  // namespace kq

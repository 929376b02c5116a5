/*
 * Runs a private dbus-daemon as a child process and points DBUS_SESSION_BUS_ADDRESS at it, so code
 * that opens the session bus afterwards reaches this one. start waits on a pipe until the daemon
 * reports its address; stop ends the daemon and removes its socket. The path stays the same, so a
 * stop followed by a start acts like a restart of the bus.
 */
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <string>

namespace kq {

// A D-Bus session bus for one test. It starts no services, even if some are installed.
class OwnBus {
  public:
    OwnBus() { start(); }
    ~OwnBus() {
        stop();
        ::unsetenv("DBUS_SESSION_BUS_ADDRESS");
    }
    OwnBus(const OwnBus&) = delete;

    void start() {
        auto settings = place + ".conf";
        std::ofstream(settings)
            << "<busconfig><type>session</type><listen>unix:path=" << place << "</listen>"
            << R"(<policy context="default"><allow send_destination="*" eavesdrop="true"/>)"
            << R"(<allow eavesdrop="true"/><allow own="*"/></policy></busconfig>)";
        int ends[2];
        ASSERT_EQ(::pipe(ends), 0);
        daemon = ::fork();
        if (daemon == 0) {
            auto config = "--config-file=" + settings, print = "--print-address=" + std::to_string(ends[1]);
            ::execlp("dbus-daemon", "dbus-daemon", config.c_str(), "--nofork", print.c_str(), nullptr);
            ::_exit(127);
        }
        ::close(ends[1]);
        std::string address;
        // Blocks until the address line is there. If the daemon cannot run, its end of the pipe
        // closes and the address stays empty.
        for (char c; ::read(ends[0], &c, 1) == 1 && c != '\n';) address += c;
        ::close(ends[0]);
        std::remove(settings.c_str());
        ASSERT_NE(address, "") << "dbus-daemon does not start";
        ::setenv("DBUS_SESSION_BUS_ADDRESS", address.c_str(), 1);
    }
    void stop() {
        ::kill(daemon, SIGTERM);
        ::waitpid(daemon, nullptr, 0);
        std::remove(place.c_str());
    }
    void send(int signal) { ::kill(daemon, signal); }

  private:
    // The process number keeps test programs that run at the same time apart.
    const std::string place = testing::TempDir() + "kq-bus-" + std::to_string(::getpid());
    pid_t daemon = 0;
};

}  // namespace kq

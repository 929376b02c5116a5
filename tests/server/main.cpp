/*
 * Reads the command line, starts a test server with the chosen extras and runs it until SIGTERM or
 * SIGINT arrives. Control goes from `main` through `read_options` to `serve`, which prints the
 * port and then gives the main thread to the event loop. Errors come back as a `Result`, so `main`
 * is the one place that prints them and sets the exit code.
 */
#include <signal.h>
#include <unistd.h>

#include <cstdio>
#include <thread>

#include "base/files.h"
#include "base/numbers.h"
#include "server/broadcasts.h"
#include "server/made_up_people.h"
#include "server/music.h"
#include "server/permission_values.h"

namespace {

using namespace kq;

constexpr const char* usage =
    "usage: test-server [--port N] [--people N] [--still] [--talkers N] [--orders] [--echo] [--music] "
    "[--video] [--loss PERCENT] [--jitter MS] [--permissions N] [--key FILE] [FILE]\n";

// The server's key is stored in the program's folder by default. With the same key, clients recognize the
// server after a restart.
constexpr const char* key_file = "test-server.key";

// `loss` is in percent and `jitter` in milliseconds. An empty `key` selects the key file beside
// the program, and an empty `file` leaves the configuration empty.
struct Options {
    int port = 9987, people = 0, talkers = 0, loss = 0, jitter = 0, permissions = 0;
    bool still = false, orders = false, echo = false, music = false, video = false;
    std::string key, file;
};

Result<Options> read_options(std::vector<std::string_view> arguments) {
    Options options;
    const std::pair<std::string_view, int*> numbers[] = {
        {"--port", &options.port}, {"--people", &options.people}, {"--talkers", &options.talkers},
        {"--loss", &options.loss}, {"--jitter", &options.jitter}, {"--permissions", &options.permissions}};
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        auto number = std::ranges::find(numbers, arguments[i], &std::pair<std::string_view, int*>::first);
        if (number != std::end(numbers)) {
            // The increment moves on to the option's value, so the loop does not read it as an
            // option of its own. If the value is missing, the result is empty, as for text that is
            // not a number.
            auto value = ++i < arguments.size() ? parse_integer<int>(arguments[i]) : std::nullopt;
            // One range serves for all numbers. The upper limit matters for the port, which is
            // later cast to 16 bits: without it, 70000 would silently become 4464.
            if (!value || *value < 0 || *value > 65'535) return fail(usage);
            *number->second = *value;
        } else if (arguments[i] == "--key") {
            if (++i == arguments.size()) return fail(usage);
            options.key = arguments[i];
        } else if (arguments[i] == "--still") {
            options.still = true;
        } else if (arguments[i] == "--orders") {
            options.orders = true;
        } else if (arguments[i] == "--echo") {
            options.echo = true;
        } else if (arguments[i] == "--music") {
            options.music = true;
        } else if (arguments[i] == "--video") {
            options.video = true;
        } else if (arguments[i].starts_with("-") || !options.file.empty()) {
            return fail(usage);
        } else {
            options.file = arguments[i];
        }
    }
    return options;
}

// Reads the server's key. At the first start it creates the key. If several servers start at the same time,
// only one creates the key, and the others read it.
Result<PrivateKey> read_or_make_key(const fs::path& file) {
    if (!fs::exists(file)) {
        auto made = file;
        made += ".new-" + std::to_string(getpid());
        // Writes the whole key under a name with the process id first, so that no other server can
        // read a half-written key from `file`.
        TRY(write_file(made, PrivateKey::generate().text()));
        std::error_code taken;
        // A hard link cannot replace an existing file, so the first server wins. The error is
        // ignored, because a server that comes too late reads the winner's key below.
        fs::create_hard_link(made, file, taken);
        fs::remove(made);
    }
    return PrivateKey::from_text(TRY(read_file(file)));
}

Result<> serve(const Options& options) {
    Json config;
    if (!options.file.empty()) {
        auto text = TRY(read_file(options.file));
        config = TRY(parse_json(text));
    }

    sigset_t ends;
    sigemptyset(&ends);
    sigaddset(&ends, SIGTERM);
    sigaddset(&ends, SIGINT);
    // Blocks the signals before other threads start, because new threads inherit the signal mask.
    pthread_sigmask(SIG_BLOCK, &ends, nullptr);

    Runtime runtime;
    auto server = TestServer::start(runtime, config);
    server->lasting_key =
        TRY(read_or_make_key(options.key.empty() ? fs::read_symlink("/proc/self/exe").parent_path() / key_file
                                                 : fs::path(options.key)));
    server->restart();
    // Turns the percentage into a fraction: `--loss 5` gives 0.05.
    server->weather = {options.loss / 100.0, milliseconds(0), milliseconds(options.jitter)};
    auto port = TRY(server->listen(std::uint16_t(options.port)));
    make_up_permissions(*server, options.permissions);
    add_people(runtime, server, options.people, options.still);
    add_talkers(runtime, server, options.talkers);
    if (options.orders) take_orders(runtime, server);
    if (options.music) add_jukebox(*server);
    if (options.video) forward_media(*server, KQ_FORWARDING);
    auto echo = options.echo ? add_echo(runtime, *server) : nullptr;
    // Prints the port that `listen` returned, not the option. The flush is needed when the output
    // goes to a pipe: the line would otherwise stay in the buffer, and a program waiting for it
    // would hang.
    std::printf("listening on 127.0.0.1:%d\n", int(port));
    std::fflush(stdout);

    // `sigwait` blocks, and the main thread is busy in `runtime.run()`, so the signals get a
    // thread of their own. It does not touch the server itself but spawns a task on the runtime.
    // The references it captures stay valid because `serve` joins the thread before it returns.
    std::thread watcher([&] {
        int signal = 0;
        sigwait(&ends, &signal);
        runtime.spawn([&]() -> Task<> {
            server->shut_down();
            co_await runtime.sleep_for(milliseconds(200));  // gives clients time to receive the good-bye
            runtime.stop();
            co_return Result<>();
        });
    });
    runtime.run();
    watcher.join();
    return {};
}

}  // namespace

int main(int count, char** arguments) {
    auto options = read_options({arguments + 1, arguments + count});
    auto served = options ? serve(*options) : std::unexpected(options.error());
    if (served) return 0;
    std::fprintf(stderr, "%s\n", served.error().text.c_str());
    return 1;
}

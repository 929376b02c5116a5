#include "features/pictures/painter.h"

#include <fmt/format.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <QBuffer>
#include <QCryptographicHash>
#include <QImageWriter>
#include <csignal>
#include <mutex>
#include <set>

#include "base/descriptor.h"
#include "base/log.h"
#include "base/start_program.h"
#include "base/system_error.h"
#include "features/pictures/picture_bytes.h"
#include "features/program.h"
#include "painter/request.h"

namespace kq {
namespace {

constexpr int start_patience = 10;  // seconds; loading the painter program from a slow disk may take long

struct Painted {
    QImage image;
    DrawingSize drawing;
};

struct Pipe {
    Descriptor near, far;
};
Result<Pipe> make_pipe() {
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return system_error();
    return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

// Sets a timeout for reading from the pipe and writing to it, because the process at the other end may hang
// forever.
void wait_at_most(const Descriptor& pipe, int seconds) {
    const timeval patience{.tv_sec = seconds, .tv_usec = 0};
    for (int way : {SO_RCVTIMEO, SO_SNDTIMEO})
        ::setsockopt(pipe.number, SOL_SOCKET, way, &patience, sizeof patience);
}

// Sends the file descriptor `pipe` through the socket `through`, to the process at its other end.
bool hand_over(const Descriptor& pipe, const Descriptor& through) {
    char byte = 0;
    iovec content{&byte, 1};
    alignas(cmsghdr) char room[CMSG_SPACE(sizeof(int))] = {};
    msghdr message{.msg_iov = &content, .msg_iovlen = 1, .msg_control = room, .msg_controllen = sizeof room};
    auto* head = CMSG_FIRSTHDR(&message);
    head->cmsg_level = SOL_SOCKET;
    head->cmsg_type = SCM_RIGHTS;
    head->cmsg_len = CMSG_LEN(sizeof(int));
    *reinterpret_cast<int*>(CMSG_DATA(head)) = pipe.number;
    return ::sendmsg(through.number, &message, MSG_NOSIGNAL) == 1;
}

bool send_all(const Descriptor& pipe, const void* source, std::size_t size) {
    for (auto* rest = static_cast<const char*>(source); size > 0;) {
        auto count = ::send(pipe.number, rest, size, MSG_NOSIGNAL);
        if (count <= 0) return false;
        rest += count;
        size -= std::size_t(count);
    }
    return true;
}
bool receive_all(const Descriptor& pipe, void* target, std::size_t size) {
    for (auto* place = static_cast<char*>(target); size > 0;) {
        auto count = ::recv(pipe.number, place, size, MSG_WAITALL);
        if (count <= 0) return false;
        place += count;
        size -= std::size_t(count);
    }
    return true;
}

std::optional<Painted> exchange(const Descriptor& pipe, const PaintRequest& request,
                                const std::string& file) {
    PaintAnswer answer;
    if (!send_all(pipe, &request, sizeof request) || !send_all(pipe, file.data(), file.size()) ||
        !receive_all(pipe, &answer, sizeof answer))
        return {};
    Painted painted{{answer.width, answer.height, QImage::Format(answer.format)}, answer.drawing};
    bool is_whole = !painted.image.isNull() &&
                    receive_all(pipe, painted.image.bits(), std::size_t(painted.image.sizeInBytes()));
    return is_whole ? std::optional(std::move(painted)) : std::nullopt;
}

std::string file_of(const QImage& image, const char* kind) {
    QByteArray bytes;
    QBuffer buffer(&bytes);
    QImageWriter writer(&buffer, kind);
    if (kind == std::string_view("jpeg")) writer.setQuality(88);
    return writer.write(image) ? bytes.toStdString() : "";
}

// Returns an SVG that contains only the painted pixels, in the size of the drawing. The size is written from
// parsed numbers. No text is copied from the drawing, because it could be malicious.
Result<std::string> framed(const Painted& painted) {
    constexpr std::size_t longest_address = 9'000'000;  // with a longer data URL, a page hangs for seconds
    const auto address = data_url("image/png", file_of(painted.image, "png"));
    if (address.size() > longest_address) return fail("it is too large for a page");
    auto length = [](double number, int unit) {
        return fmt::format("{}{}", number,
                           length_units[std::clamp(unit, 0, int(std::size(length_units)) - 1)]);
    };
    const DrawingSize& size = painted.drawing;
    return fmt::format(
        R"(<svg xmlns="http://www.w3.org/2000/svg" width="{}" height="{}" viewBox="0 0 {} {}">)"
        R"(<image width="{}" height="{}" preserveAspectRatio="none" href="{}"/></svg>)",
        length(size.width, size.width_unit), length(size.height, size.height_unit), size.across, size.down,
        size.across, size.down, address);
}

PaintRequest request_for(PictureSizeClass kind, std::string_view type, QSize most = {0, 0}) {
    PaintRequest request{.width = most.width(), .height = most.height(), .seconds = 2, .megabytes = 250};
    if (kind == PictureSizeClass::large) request.seconds = 10, request.megabytes = 700;
    type.copy(request.kind, sizeof request.kind - 1);
    return request;
}

}  // namespace

// Starts the painter program, a separate process that decodes pictures, and sends pictures to it. Several
// threads may call `paint` at the same time.
struct Painter::Process {
    explicit Process(fs::path program) : program(std::move(program)) {}
    ~Process() { stop(); }

    const fs::path program;
    std::mutex guard;
    // The connection to the painter program. For each picture, the program gets a new pipe through this
    // connection. The program ends when the connection is closed.
    Descriptor door;
    pid_t number = 0;
    std::set<QByteArray> failed;  // hashes of the files that could not be decoded

    // Ends the painter program. Its child processes that are still painting a picture continue.
    void stop() {
        door.close();
        if (number <= 0) return;
        ::kill(number, SIGKILL);
        ::waitpid(std::exchange(number, 0), nullptr, 0);
    }
    Result<> start() {
        if (door.number >= 0) return {};
        auto [near, far] = TRY(make_pipe());
        number = TRY(start_program({program}, {.in = far.number}));
        door = std::move(near);
        return {};
    }
    // Returns a pipe to a new process that paints one picture.
    Result<Descriptor> begin() {
        const std::lock_guard lock(guard);
        for (int tries = 0; tries < 2; ++tries) {
            TRY(start());
            auto [near, far] = TRY(make_pipe());
            char word = 0;
            bool is_given = hand_over(far, door);
            far.close();
            wait_at_most(near, start_patience);
            if (is_given && receive_all(near, &word, 1)) return std::move(near);
            stop();  // the painter program has ended or hangs
        }
        return fail("it does not answer");
    }
    Result<Painted> paint(PaintRequest request, const std::string& file) {
        if (request.kind[0] == '\0') return fail("no such picture is read");
        request.size = file.size();
        QCryptographicHash hash(QCryptographicHash::Sha1);
        hash.addData({file.data(), qsizetype(file.size())});
        // `failed` has the hash of each file that could not be decoded, together with the time limit. If this
        // file has already failed with the same time limit, do not try again. With more time it may succeed.
        const QByteArray key = hash.result() + char(request.seconds);
        if (const std::lock_guard lock(guard); failed.contains(key)) return fail("it has failed before");
        auto pipe = begin();
        if (!pipe) {
            log_warning("[pictures] " + program.string() + ": " + pipe.error().text);
            return std::unexpected(pipe.error());
        }
        const int most = request.seconds + paint_patience;
        const auto end = Clock::now() + seconds(most);
        wait_at_most(*pipe, most + 1);  // the timeout is a second longer than the painting process may take
        if (auto painted = exchange(*pipe, request, file)) return std::move(*painted);
        log_warning(
            fmt::format("[pictures] one of {} bytes cannot be shown ({})", file.size(), request.kind));
        if (const std::lock_guard lock(guard); Clock::now() < end) failed.insert(key);
        return fail("it cannot be read");
    }
};

Painter::Painter(Runtime& runtime, fs::path program)
    : runtime(runtime), process(std::make_shared<Process>(std::move(program))) {}

template <class Function>
auto Painter::in_turn(PictureSizeClass kind, Priority priority, Function function) {
    using Outcome = std::invoke_result_t<Function, Process&>;
    return [](Painter& painter, PictureSizeClass kind_, Priority haste_,
              Function work) -> boost::asio::awaitable<Outcome> {
        std::shared_ptr<void> one_of_large;
        if (kind_ == PictureSizeClass::large)
            one_of_large = co_await painter.large.take(painter.runtime, haste_);
        auto turn = co_await painter.all.take(painter.runtime, haste_);
        co_return co_await painter.runtime.on_thread(
            [process = painter.process, work = std::move(work)]() mutable { return work(*process); });
    }(*this, kind, priority, std::move(function));
}

Task<QImage> Painter::pixels(const std::string& file, PictureSizeClass kind, QSize most) {
    // Here, `PictureSizeClass::large` always means a picture that the user has chosen, for example as their
    // avatar. Such a picture is decoded before all others.
    auto priority = kind == PictureSizeClass::large ? Priority::first : Priority::none;
    co_return co_await in_turn(kind, priority, [&](Process& program) -> Result<QImage> {
        return TRY(program.paint(request_for(kind, picture_format(file), most), file)).image;
    });
}

Task<std::string> Painter::copy(const std::string& file, QSize most, PictureSizeClass kind,
                                Priority priority) {
    co_return co_await in_turn(kind, priority, [&](Process& program) -> Result<std::string> {
        auto image = TRY(program.paint(request_for(kind, picture_format(file), most), file)).image;
        bool is_tiny = image.width() * image.height() <= 128 * 128;
        return file_of(image, is_tiny || image.hasAlphaChannel() ? "png" : "jpeg");
    });
}

Task<QImage> Painter::drawing(const std::string& svg) {
    co_return co_await in_turn(
        PictureSizeClass::small, Priority::none, [&](Process& program) -> Result<QImage> {
            return TRY(program.paint(request_for(PictureSizeClass::small, "svg"), svg)).image;
        });
}

Task<PageFile> Painter::for_page(PageFile file) {
    if (!file.type.contains("svg")) co_return file;  // the type may have an addition, like "; charset=utf-8"
    co_return co_await in_turn(
        PictureSizeClass::small, Priority::none, [&](Process& program) -> Result<PageFile> {
            file.content =
                TRY(framed(TRY(program.paint(request_for(PictureSizeClass::small, "svg"), file.content))));
            return std::move(file);
        });
}

Painter& painter_of(Program& program) {
    if (program.parts.contains(typeid(Painter))) return program.get<Painter>();
    // In a build folder, the program that decodes pictures lies beside this one. After an installation it
    // lies in a folder for internal programs, because users do not start it themselves.
    std::error_code error;
    const auto folder = fs::read_symlink("/proc/self/exe", error).parent_path();
    auto file = folder / "paint-pictures";
    if (!fs::exists(file, error)) file = folder.parent_path() / "libexec/talvori-kq/paint-pictures";
    return program.keep<Painter>(program.runtime, file);
}

}  // namespace kq

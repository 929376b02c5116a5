// `paint-pictures` converts pictures from other people to pixels. A hostile picture can crash the process
// that reads it, or use up all its time and memory. So each picture gets its own process with limits.

#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <string>

#include "painter/paint.h"

using namespace kq;

namespace {

// Waits until the main program wants to convert another picture. Returns the socket for that picture, or -1
// if the main program has ended.
int next_pipe() {
    char byte = 0;
    iovec content{&byte, 1};
    alignas(cmsghdr) char room[CMSG_SPACE(sizeof(int))];
    msghdr message{.msg_iov = &content, .msg_iovlen = 1, .msg_control = room, .msg_controllen = sizeof room};
    if (::recvmsg(STDIN_FILENO, &message, MSG_CMSG_CLOEXEC) <= 0) return -1;
    auto* head = CMSG_FIRSTHDR(&message);
    return head ? *reinterpret_cast<int*>(CMSG_DATA(head)) : -1;
}

// Reads exactly `size` bytes. If `size` is 0, `recv` must not be called, because it would still wait for
// data.
bool read_all(int pipe, void* target, std::size_t size) {
    return size == 0 || ::recv(pipe, target, size, MSG_WAITALL) == ssize_t(size);
}
void write_all(int pipe, const void* source, std::size_t size) {
    for (auto* rest = static_cast<const char*>(source); size > 0;) {
        auto count = ::write(pipe, rest, size);
        if (count <= 0) ::_exit(1);
        rest += count;
        size -= std::size_t(count);
    }
}

void limit(int resource, rlim_t most) {
    const rlimit both{most, most};
    if (::setrlimit(__rlimit_resource(resource), &both) != 0) ::_exit(1);
}

void paint_one(int pipe) {
    ::close(STDIN_FILENO);  // closed, because only the parent process receives further pictures
    write_all(pipe, &paint_begins, 1);
    PaintRequest wanted;
    if (!read_all(pipe, &wanted, sizeof wanted)) return;
    ::alarm(unsigned(wanted.seconds + paint_patience));
    limit(RLIMIT_CPU, rlim_t(wanted.seconds));
    // Do not limit RLIMIT_AS, because it also counts font files that are only mapped into memory.
    limit(RLIMIT_DATA, rlim_t(wanted.megabytes) << 20);
    ::prctl(PR_SET_DUMPABLE, 0);  // a crash writes no core file

    std::string file(wanted.size, '\0');
    if (!read_all(pipe, file.data(), file.size())) return;
    auto painted = paint(wanted, file);
    write_all(pipe, &painted.head, sizeof painted.head);
    write_all(pipe, painted.image.constBits(), std::size_t(painted.image.sizeInBytes()));
}

}  // namespace

int main() {
    load_libraries();
    std::signal(SIGCHLD, SIG_IGN);  // the system cleans up child processes without a call of `wait`
    for (int pipe; (pipe = next_pipe()) >= 0; ::close(pipe))
        if (::fork() == 0) {
            paint_one(pipe);
            ::_exit(0);
        }
}

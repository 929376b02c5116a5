// `paint-pictures` turns files that other people have made into pixels. A picture can use up all time and
// memory of the process that reads it, or crash it: so each one gets a process of its own, with limits.

#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <string>

#include "painter/paint.h"

using namespace kq;

namespace {

// Receives the pipe for the next picture from the main program; -1 when that has ended.
int next_pipe() {
    char byte = 0;
    iovec content{&byte, 1};
    alignas(cmsghdr) char room[CMSG_SPACE(sizeof(int))];
    msghdr message{.msg_iov = &content, .msg_iovlen = 1, .msg_control = room, .msg_controllen = sizeof room};
    if (::recvmsg(STDIN_FILENO, &message, MSG_CMSG_CLOEXEC) <= 0) return -1;
    auto* head = CMSG_FIRSTHDR(&message);
    return head ? *reinterpret_cast<int*>(CMSG_DATA(head)) : -1;
}

// For 0 bytes `recv` must not be called: it would wait for data all the same.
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
    ::close(STDIN_FILENO);  // only the parent process receives the next pictures
    write_all(pipe, &paint_begins, 1);
    PaintRequest wanted;
    if (!read_all(pipe, &wanted, sizeof wanted)) return;
    ::alarm(unsigned(wanted.seconds + paint_patience));
    limit(RLIMIT_CPU, rlim_t(wanted.seconds));
    // Not RLIMIT_AS: it would count font files that are only mapped into memory.
    limit(RLIMIT_DATA, rlim_t(wanted.megabytes) << 20);
    ::prctl(PR_SET_DUMPABLE, 0);  // no core file

    std::string file(wanted.size, '\0');
    if (!read_all(pipe, file.data(), file.size())) return;
    auto painted = paint(wanted, file);
    write_all(pipe, &painted.head, sizeof painted.head);
    write_all(pipe, painted.image.constBits(), std::size_t(painted.image.sizeInBytes()));
}

}  // namespace

int main() {
    load_libraries();
    std::signal(SIGCHLD, SIG_IGN);  // children need no `wait`, and leave no zombies
    for (int pipe; (pipe = next_pipe()) >= 0; ::close(pipe))
        if (::fork() == 0) {
            paint_one(pipe);
            ::_exit(0);
        }
}

// Simulates network shares that stop answering. This library is loaded before the C library (LD_PRELOAD) and
// replaces its functions for files. The folder's name selects what happens:
// "silent-share": opening a file or looking it up never returns, as if the server were gone.
// "dying-share": files can be opened, but reading and writing never return, as if the server had just failed.
// "resting-share": file access waits while the file $SHARE_RESTS exists.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <fcntl.h>
#include <stdarg.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

// For each file descriptor: `is_dying` tells whether its file is on "dying-share", and `may_rest` whether it
// is on "resting-share".
static char is_dying[65536], may_rest[65536];

static void wait_for_share(void) {
    const char* sign = getenv("SHARE_RESTS");
    while (sign && access(sign, F_OK) == 0) usleep(10000);
}

// Whether a file descriptor still belongs to a file. The C library can close a file without calling our
// `close` below. The system may then have given the same descriptor to a socket.
static int is_file(int number) {
    struct stat found;
    return fstat(number, &found) == 0 && S_ISREG(found.st_mode);
}

static void reach(const char* path) {
    while (strstr(path, "/silent-share/")) pause();
    if (strstr(path, "/resting-share")) wait_for_share();
}

#define OPEN(name)                                                                               \
    int name(const char* path, int flags, ...) {                                                 \
        va_list rest;                                                                            \
        va_start(rest, flags);                                                                   \
        int mode = flags & (O_CREAT | O_TMPFILE) ? va_arg(rest, int) : 0;                        \
        va_end(rest);                                                                            \
        reach(path);                                                                             \
        int file = ((int (*)(const char*, int, ...))dlsym(RTLD_NEXT, #name))(path, flags, mode); \
        if (file < 0 || file >= 65536) return file;                                              \
        is_dying[file] = strstr(path, "/dying-share") != NULL;                                   \
        may_rest[file] = strstr(path, "/resting-share") != NULL;                                 \
        return file;                                                                             \
    }
OPEN(open)
OPEN(open64)

int stat(const char* path, struct stat* found) {
    reach(path);
    return ((int (*)(const char*, struct stat*))dlsym(RTLD_NEXT, "stat"))(path, found);
}

#define MOVE(name, bytes)                                                                   \
    ssize_t name(int file, bytes data, size_t size) {                                       \
        while (file >= 0 && file < 65536 && is_dying[file]) pause();                        \
        if (file >= 0 && file < 65536 && may_rest[file] && is_file(file)) wait_for_share(); \
        return syscall(SYS_##name, file, data, size);                                       \
    }
MOVE(read, void*)
MOVE(write, const void*)

int close(int file) {
    // The system may give this descriptor to a socket next, so forget that it belonged to a network share.
    if (file >= 0 && file < 65536) is_dying[file] = may_rest[file] = 0;
    return syscall(SYS_close, file);
}

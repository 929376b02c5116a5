// Loaded before the C library: what lies in a folder "silent-share" is never opened nor looked at, as on a
// network share whose server has gone. What lies in "dying-share" can be opened, but not be read nor written:
// its server goes at that moment.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <fcntl.h>
#include <stdarg.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

static char is_dying[65536];  // by the file's number

#define OPEN(name)                                                                               \
    int name(const char* path, int flags, ...) {                                                 \
        va_list rest;                                                                            \
        va_start(rest, flags);                                                                   \
        int mode = flags & (O_CREAT | O_TMPFILE) ? va_arg(rest, int) : 0;                        \
        va_end(rest);                                                                            \
        while (strstr(path, "/silent-share/")) pause();                                          \
        int file = ((int (*)(const char*, int, ...))dlsym(RTLD_NEXT, #name))(path, flags, mode); \
        if (file >= 0 && file < 65536) is_dying[file] = strstr(path, "/dying-share") != NULL;    \
        return file;                                                                             \
    }
OPEN(open)
OPEN(open64)

int stat(const char* path, struct stat* found) {
    while (strstr(path, "/silent-share/")) pause();
    return ((int (*)(const char*, struct stat*))dlsym(RTLD_NEXT, "stat"))(path, found);
}

#define MOVE(name, bytes)                                            \
    ssize_t name(int file, bytes data, size_t size) {                \
        while (file >= 0 && file < 65536 && is_dying[file]) pause(); \
        return syscall(SYS_##name, file, data, size);                \
    }
MOVE(read, void*)
MOVE(write, const void*)

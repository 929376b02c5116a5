// Loaded before the C library: what lies in a folder "silent-share" is never opened nor looked at, as on a
// network share whose server has gone.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <fcntl.h>
#include <stdarg.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#define OPEN(name)                                                                           \
    int name(const char* path, int flags, ...) {                                             \
        va_list rest;                                                                        \
        va_start(rest, flags);                                                               \
        int mode = flags & (O_CREAT | O_TMPFILE) ? va_arg(rest, int) : 0;                    \
        va_end(rest);                                                                        \
        while (strstr(path, "/silent-share/")) pause();                                      \
        return ((int (*)(const char*, int, ...))dlsym(RTLD_NEXT, #name))(path, flags, mode); \
    }
OPEN(open)
OPEN(open64)

int stat(const char* path, struct stat* found) {
    while (strstr(path, "/silent-share/")) pause();
    return ((int (*)(const char*, struct stat*))dlsym(RTLD_NEXT, "stat"))(path, found);
}

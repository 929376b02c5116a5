# Stops one thread of a process for some seconds, while the other threads go on: hold-thread.py THREAD SECONDS
import ctypes
import os
import sys
import time

attach, detach, any_thread = 16, 17, 0x40000000
libc = ctypes.CDLL(None, use_errno=True)
libc.ptrace.argtypes = [ctypes.c_long, ctypes.c_long, ctypes.c_void_p, ctypes.c_void_p]
thread, seconds = int(sys.argv[1]), float(sys.argv[2])
if libc.ptrace(attach, thread, None, None) != 0:
    sys.exit(os.strerror(ctypes.get_errno()))
os.waitpid(thread, any_thread)
time.sleep(seconds)
libc.ptrace(detach, thread, None, None)

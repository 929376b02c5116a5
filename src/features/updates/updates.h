#pragma once

#include <atomic>

#include "ipc/events.h"
#include "ipc/router.h"
#include "runtime/http.h"
#include "session/settings.h"

namespace kq {

// Newer versions of the program: whether there is one, and its installation.
struct Updates {
    Runtime& runtime;
    Events& events;
    Http http;
    std::string service;    // empty = there is no update service
    std::string signed_by;  // an Ed25519 key in Base64; empty = updates need no signature
    Settings& settings;
    std::function<void()> leave;  // ends the program, to make room for the new one
    bool is_installing = false;   // also true until an installed update is started
    int attempts = 0;             // increases when an installation begins or ends
    Words installation;           // a text for pages: the progress or the result of the installation
    std::atomic<bool> is_unwanted = false;  // the user has cancelled the download
};

// The request handlers refer to `updates`, so it must stay at its address as long as the router is used.
void add_update_requests(Router& router, Updates& updates);

}  // namespace kq

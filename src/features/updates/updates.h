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
    std::string service;    // empty = nobody offers any
    std::string signed_by;  // an Ed25519 key in Base64; empty = nobody has to sign them
    Settings& settings;
    std::function<void()> leave;  // ends the program, to make room for the new one
    bool is_installing = false;   // or it is installed, and waits for the next start
    int attempts = 0;             // to install something: how often one has begun or ended
    Words installation;           // how far it is, or why it failed, when the program goes on meanwhile
    std::atomic<bool> is_unwanted = false;  // the user no longer wants what is being downloaded
};

// `updates` stays where it is for as long as the router is used.
void add_update_requests(Router& router, Updates& updates);

}  // namespace kq

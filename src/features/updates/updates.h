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
    std::function<void()> leave;  // ends the program, so that the updated one can start
    bool is_installing = false;   // also true after the installation, until the new version is started
    // changes when an installation begins or ends, so that an older result is no longer shown
    int attempts = 0;
    Words installation;  // a text for pages: the progress or the result of the installation
    std::atomic<bool> is_unwanted = false;  // the user has cancelled the download
};

// The request handlers keep a reference to `updates`. So do not move or destroy `updates` while the router is
// in use.
void add_update_requests(Router& router, Updates& updates);

}  // namespace kq

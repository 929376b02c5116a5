#pragma once

#include <functional>
#include <string>
#include <vector>

#include "desktop/desktop.h"
#include "features/windows/routes.h"

namespace kq {

struct IpcRequest;
struct WindowRequest;

// A parameter in the route of a window's page. Its value is the member `key` of the request that opens the
// window.
struct WindowParameter {
    using Read = std::string (*)(const Json& payload, std::string_view key);
    WindowParameter(const char* key_, Read read_ = parameter_text) : key(key_), read(read_) {}

    std::string key;
    Read read;
};

// The fixed properties of a kind of secondary window, like its size. Only one window of each kind is open at
// a time.
//
// Pages open a window with the request "app:open-LABEL-window". If its label is "dialog-NAME", the request is
// "app:open-dialog-window", and all members of its "params" go into the route.
struct WindowKind {
    std::string label;
    Size size;
    Size minimum;
    std::string title;  // the key of a translated text; empty = the title is set later
    std::vector<WindowParameter> parameters = {};
    // true = each window of this kind belongs to the tab of a server, and its route contains the tab's id
    bool for_server = false;
    std::string background = "#0d1016";
    // Called when a page requests a window of this kind. The function can change `opening` to fit the
    // request.
    std::function<void(WindowRequest& opening, const IpcRequest& request)> adapt = {};
    bool opened_by_feature = false;  // pages cannot request it: a feature opens it
    bool from_outside = false;       // it shows a page that is not ours
};

}  // namespace kq

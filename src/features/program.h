#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <typeindex>
#include <unordered_map>
#include <vector>

#include "base/services.h"
#include "runtime/http.h"

namespace kq {

class AudioSystem;
class CaptureSystem;
struct Connections;
class Desktop;
struct DesktopCallbacks;
class Events;
class Keyboard;
class Router;
class SecretStore;
class Settings;
struct TabRegistry;
struct Windows;

// What every feature gets when the program starts. Each feature has a function `add_NAME(Program&)`, which is
// called once. This function takes what the feature needs from here, and registers the feature's callbacks
// and requests, see docs/house.md.
struct Program {
    Runtime& runtime;
    Events& events;
    Settings& settings;
    Router& router;
    TabRegistry& tabs;
    Connections& connections;
    Desktop& desktop;
    DesktopCallbacks& callbacks;  // the desktop calls these functions to report events
    Windows& windows;
    AudioSystem& audio;
    Keyboard& keyboard;
    CaptureSystem& screens;
    SecretStore& secrets;

    fs::path data;    // the folder of the user's files
    fs::path folder;  // the folder that the program is in
    Http http;
    Services services = {};
    // Reads a file of the frontend, such as "/sprite.svg".
    std::function<std::optional<std::string>(const std::string& path)> read_asset = [](auto&) {
        return std::nullopt;
    };
    // path of this run's log file; thread-safe
    std::function<fs::path()> log_file = [] { return fs::path(); };
    std::string browser_version = {};  // of the browser that shows the pages

    // Called with the command-line arguments of this start, and of later starts, which pass theirs to the
    // running program.
    std::vector<std::function<void(const std::vector<std::string>& arguments)>> on_start = {};

    // Tasks that run before the program ends, one after the other. The first one leaves all servers.
    std::vector<std::function<Task<>()>> last_tasks = {};

    // `keep` creates an object that a feature needs until the program ends. There is only one object of each
    // type. Features that are added later can use this object, too: `get` returns it.
    template <class Part, class... Arguments>
    Part& keep(Arguments&&... arguments) {
        auto part = std::make_shared<Part>(std::forward<Arguments>(arguments)...);
        parts[typeid(Part)] = part;
        return *part;
    }
    template <class Part>
    Part& get() const {
        return *static_cast<Part*>(parts.at(typeid(Part)).get());
    }
    std::unordered_map<std::type_index, std::shared_ptr<void>> parts = {};
};

}  // namespace kq

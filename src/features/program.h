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

// What features are given. Each has a function add_NAME(Program&), called once at the start, which takes from
// here what it needs and registers at the doors that docs/house.md lists.
struct Program {
    Runtime& runtime;
    Events& events;
    Settings& settings;
    Router& router;
    TabRegistry& tabs;
    Connections& connections;
    Desktop& desktop;
    DesktopCallbacks& callbacks;  // what the desktop reports
    Windows& windows;
    AudioSystem& audio;
    Keyboard& keyboard;
    CaptureSystem& screens;
    SecretStore& secrets;

    fs::path data;    // the folder of the user's files
    fs::path folder;  // the one that the program lies in
    Http http;
    Services services = {};
    // A file of the frontend: "/sprite.svg".
    std::function<std::optional<std::string>(const std::string& path)> read_asset = [](auto&) {
        return std::nullopt;
    };
    std::function<fs::path()> log_file = [] { return fs::path(); };  // of this run; any thread
    std::string browser_version = {};                                // of the browser that shows the pages

    // Told what this start was called with, and later ones that hand over to it.
    std::vector<std::function<void(const std::vector<std::string>& arguments)>> on_start = {};

    // What must be done before the program ends, one after the other. It leaves all servers first.
    std::vector<std::function<Task<>()>> last_tasks = {};

    // What a feature keeps as long as the program runs. There is one of each type, and features that are
    // added later may use it, too.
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
